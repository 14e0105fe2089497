import type { Path64, Paths64 } from 'clipper2-wasm/dist/clipper2z.d.ts';
import load from 'clipper2-wasm/dist/es/clipper2z.js';
import type { Path } from './path.ts';

/**
 * Clipping and offsetting on whole numbers. This is the only module that knows the clipping library: it frees
 * every native object, moves points in bulk, and keeps them within what a number holds exactly.
 */

export type FillRule = 'NonZero' | 'EvenOdd' | 'Positive' | 'Negative';

const clipper = await load();

export function unite(paths: readonly Path[], fill: FillRule = 'NonZero'): Path[] {
  return run([paths], ([subjects]) => clipper.UnionSelf64(subjects!, clipper.FillRule[fill]));
}

export function subtract(subjects: readonly Path[], clips: readonly Path[], fill: FillRule = 'NonZero'): Path[] {
  return run([subjects, clips], ([from, what]) => clipper.Difference64(from!, what!, clipper.FillRule[fill]));
}

export function intersect(subjects: readonly Path[], clips: readonly Path[], fill: FillRule = 'NonZero'): Path[] {
  return run([subjects, clips], ([one, other]) => clipper.Intersect64(one!, other!, clipper.FillRule[fill]));
}

/** Grows closed outlines, or shrinks them when `distance` is negative; corners stay sharp up to twice the distance. */
export function offset(paths: readonly Path[], distance: number): Path[] {
  const { JoinType, EndType } = clipper;
  return run([paths], ([all]) => clipper.InflatePaths64(all!, distance, JoinType.Miter, EndType.Polygon, 2, 0));
}

/** The same with round corners, whose arcs are true to `tolerance`. */
export function offsetRound(paths: readonly Path[], distance: number, tolerance: number): Path[] {
  const { JoinType, EndType } = clipper;
  return run([paths], ([all]) => clipper.InflatePaths64(all!, distance, JoinType.Round, EndType.Polygon, 2, tolerance));
}

/** Drops the points that stand out by less than `distance` from the line through their neighbours. */
export function simplify(paths: readonly Path[], distance: number): Path[] {
  return run([paths], ([all]) => clipper.SimplifyPaths64(all!, distance, true));
}

/** The area that `pattern` sweeps while its origin travels along the closed `path`: outer outlines and holes. */
export function minkowskiSum(pattern: Path, path: Path): Path[] {
  return run([[pattern], [path]], ([patterns, paths]) => {
    const native = [patterns!.get(0), paths!.get(0)] as const;
    try {
      return clipper.MinkowskiSum64(...native, true);
    } finally {
      for (const object of native) object.delete();
    }
  });
}

function run(inputs: readonly (readonly Path[])[], operation: (natives: Paths64[]) => Paths64): Path[] {
  const natives: Paths64[] = [];
  let answer: Paths64 | undefined;
  try {
    for (const paths of inputs) natives.push(toNative(paths));
    answer = operation(natives);
    return fromNative(answer);
  } finally {
    for (const native of natives) native.delete();
    answer?.delete();
  }
}

const HALF = 2 ** 32;

function toNative(paths: readonly Path[]): Paths64 {
  const native = new clipper.Paths64();
  try {
    for (const path of paths) {
      const one = new clipper.Path64();
      try {
        one.assign(toWords(path));
        native.push_back(one);
      } finally {
        one.delete();
      }
    }
    return native;
  } catch (error) {
    native.delete();
    throw error;
  }
}

/** The library's points are three 64-bit integers, x, y and one that we leave 0; halves spare a BigInt for each. */
function toWords(path: Path): BigInt64Array {
  const words = new Int32Array(path.length * 3);
  for (let at = 0, to = 0; at < path.length; at += 2, to += 6) {
    const x = path[at]!;
    const y = path[at + 1]!;
    if (!Number.isSafeInteger(x) || !Number.isSafeInteger(y)) {
      throw new RangeError(`Point ${x}, ${y} is outside the range of clipping`);
    }
    words[to] = x | 0;
    words[to + 1] = Math.floor(x / HALF);
    words[to + 2] = y | 0;
    words[to + 3] = Math.floor(y / HALF);
  }
  return new BigInt64Array(words.buffer);
}

function fromNative(native: Paths64): Path[] {
  const paths: Path[] = [];
  const count = native.size();
  for (let index = 0; index < count; index++) {
    const one = native.get(index);
    paths.push(fromWords(one));
    one.delete();
  }
  return paths;
}

function fromWords(native: Path64): Path {
  const view = native.view();
  const words = new Int32Array(view.buffer, view.byteOffset, view.length * 2);
  const path = new Float64Array((view.length / 3) * 2);
  for (let at = 0, from = 0; at < path.length; at += 2, from += 6) {
    path[at] = words[from + 1]! * HALF + (words[from]! >>> 0);
    path[at + 1] = words[from + 3]! * HALF + (words[from + 2]! >>> 0);
  }
  return path;
}
