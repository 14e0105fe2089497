import { layLattice } from './latticeSheet.ts';
import { randomFrom } from './random.ts';
import type { PackingRequest } from './records.ts';
import { Separation } from './Separation.ts';
import type { SharedSheet } from './SharedSheet.ts';
import { SheetModel } from './SheetModel.ts';
import { within } from './within.ts';

/** Positions tried for a copy that comes onto the sheet. */
const FIRST_LOOKS = 300;
/** Of the copies that were too many, this share leaves at a time. */
const DROPPED = 0.5;
/** Up to so many different parts can each lie in a pattern of its own; of more patterns little would be left. */
const FEW_PARTS = 6;
/** First only parts with so many copies get one, then all that have more than a single one. */
const MANY_COPIES = [8, 2];
const ROUNDING = 1e-6;

/**
 * Makes a sheet fuller: puts copies that are left over onto it although they overlap others, and then moves all copies
 * until none overlaps. Where that fails, the copies that are most in the way leave again.
 */
export class SheetSearch {
  private readonly sheet: SheetModel;
  private readonly separation: Separation;
  private readonly random: () => number;
  /** Of each kind: the copies on the first sheet. They all stay on it, whatever else could be there. */
  private readonly fewest: Int32Array;
  /** With few different parts, the first of the searches that run side by side does. */
  private readonly triesLattices: boolean;
  /** How many copies come onto the sheet at once: twice as many after a success. */
  private atOnce: number;

  constructor(
    request: PackingRequest,
    private readonly best: SharedSheet,
    seed = 0,
    private readonly isOver = () => best.hasEnded,
    /** Where searches that run side by side, with the same request, find what the others have computed. */
    tables?: SharedArrayBuffer,
  ) {
    this.sheet = new SheetModel(request, tables);
    this.random = randomFrom(seed);
    this.separation = new Separation(this.sheet.layout, this.sheet.importance, this.random);
    this.atOnce = [8, 4, 8, 16][seed % 4]!;
    this.triesLattices = request.parts.length <= FEW_PARTS && seed === 0;
    this.sheet.load(request.placed);
    this.fewest = this.sheet.counts();
    best.offer(this.sheet.coveredArea(), request.placed);
  }

  run(): void {
    const { best, sheet, isOver } = this;
    if (this.triesLattices) for (const copies of MANY_COPIES) this.tryLattices(copies);
    while (!isOver()) {
      sheet.load(best.read());
      const waiting = sheet.waiting();
      if (!sheet.hasRoomFor(waiting)) best.end();
      else if (this.atOnce > 1 || this.random() < 0.6) this.tryMore();
      else this.tryLarger(this.oneOf(waiting));
    }
  }

  /** Copies of one part lie closest in a regular pattern, which moving them about would hardly ever find. */
  private tryLattices(copies: number): void {
    const { best, sheet, separation, isOver, fewest } = this;
    const { layout, wanted } = sheet;
    const kinds = [...wanted.keys()].filter((kind) => wanted[kind]! >= copies);
    // First those that must come onto the sheet as a whole.
    kinds.sort((a, b) => fewest[b]! / wanted[b]! - fewest[a]! / wanted[a]!);
    // All others stay where they are, and the patterns lie around them: a full one would have no room for them later.
    sheet.load(best.read().filter(({ part }) => !kinds.includes(layout.fixed + part)));
    for (const kind of kinds) {
      if (isOver()) return;
      layLattice(sheet, kind, wanted[kind]!);
    }
    const counts = sheet.counts();
    for (const kind of kinds) {
      for (let i = counts[kind]!; i < fewest[kind]!; i++) {
        if (layout.count === layout.capacity) this.dropWorst();
        this.insert(kind);
      }
    }
    if (separation.run(25, 1, isOver)) this.offer();
  }

  private tryMore(): void {
    const { sheet } = this;
    const before = sheet.placed;
    const area = sheet.coveredArea();
    for (let i = 0; i < this.atOnce && sheet.layout.count < sheet.layout.capacity; i++) {
      const waiting = sheet.waiting();
      if (waiting.length > 0) this.insert(this.oneOf(waiting));
    }
    const all = sheet.placed;
    const succeeded = this.separateFuller(area, before) && sheet.placed === all;
    this.atOnce = succeeded ? this.atOnce * 2 : Math.max(1, this.atOnce >> 1);
  }

  /** Puts a larger part in the place of a smaller one. */
  private tryLarger(kind: number): void {
    const { layout, shapes } = this.sheet;
    const areaOf = (copy: number) => shapes.area[this.sheet.kindOf(copy)]!;
    const smaller = this.removable().filter((copy) => areaOf(copy) < shapes.area[kind]! * 0.98);
    if (smaller.length === 0) return;
    smaller.sort((a, b) => areaOf(b) - areaOf(a));
    const copy = smaller[Math.floor(this.random() ** 2 * smaller.length)]!;
    const area = this.sheet.coveredArea();
    const shape = this.anyTurnOf(kind);
    const across = layout.room.width - shapes.width[shape]!;
    const down = layout.room.height - shapes.height[shape]!;
    if (across < 0 || down < 0) return;
    layout.place(copy, shape, within(layout.x[copy]!, across), within(layout.y[copy]!, down));
    this.separateFuller(area, this.sheet.placed);
  }

  /** Copies leave until the others have room, as long as the sheet stays fuller than `area`. */
  private separateFuller(area: number, before: number): boolean {
    const { sheet, separation, best, isOver } = this;
    const isBeaten = () => isOver() || best.area >= sheet.coveredArea() - ROUNDING;
    for (let isFirst = true; sheet.coveredArea() > area + ROUNDING; isFirst = false) {
      if (separation.run(isFirst ? 25 : 12, isFirst ? 2 : 1, isBeaten)) {
        return this.offer();
      }
      if (isBeaten()) return false;
      for (let out = Math.max(1, Math.round((sheet.placed - before) * DROPPED)); out > 0; out--) this.dropWorst();
    }
    return false;
  }

  private offer(): boolean {
    return this.best.offer(this.sheet.coveredArea(), this.sheet.copies());
  }

  /** The copies that may leave the sheet. */
  private removable(): number[] {
    const { sheet, fewest } = this;
    const counts = sheet.counts();
    const copies: number[] = [];
    for (let copy = sheet.layout.fixed; copy < sheet.layout.count; copy++) {
      const kind = sheet.kindOf(copy);
      if (counts[kind]! > fewest[kind]!) copies.push(copy);
    }
    return copies;
  }

  /** Where it overlaps least, of some places anywhere on the sheet. */
  private insert(kind: number): void {
    const { layout, shapes } = this.sheet;
    const { random } = this;
    const copy = layout.count;
    layout.add(shapes.first[kind]!, 0, 0);
    layout.weight.fill(1);
    let least = Infinity;
    let place = { shape: -1, x: 0, y: 0 };
    for (let look = 0; look < FIRST_LOOKS; look++) {
      const shape = this.anyTurnOf(kind);
      const x = random() * (layout.room.width - shapes.width[shape]!);
      const y = random() * (layout.room.height - shapes.height[shape]!);
      if (x < 0 || y < 0) continue;
      const overlap = layout.overlap(copy, shape, x, y, least, true);
      if (overlap >= least) continue;
      least = overlap;
      place = { shape, x, y };
    }
    layout.remove(copy);
    if (place.shape >= 0) layout.add(place.shape, place.x, place.y);
  }

  private dropWorst(): void {
    const { layout, importance } = this.sheet;
    layout.measure();
    let worst = -1;
    let most = -1;
    for (const copy of this.removable()) {
      let overlap = 0;
      for (let other = 0; other < layout.count; other++) overlap += layout.depth[copy * layout.capacity + other]!;
      overlap /= importance[this.sheet.kindOf(copy)]!;
      if (overlap <= most) continue;
      most = overlap;
      worst = copy;
    }
    if (worst >= 0) layout.remove(worst);
  }

  private oneOf(kinds: readonly number[]): number {
    return kinds[Math.floor(this.random() * kinds.length)]!;
  }

  private anyTurnOf(kind: number): number {
    const { first, end } = this.sheet.shapes;
    return first[kind]! + Math.floor(this.random() * (end[kind]! - first[kind]!));
  }
}
