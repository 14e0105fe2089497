/*
 * Follows the operations of a drawing and widens one box by every point that is painted, after the
 * current matrix has moved it. Points wait in a path until an operator paints or drops them. An
 * operation whose reach isn't worked out here ends the search without a box, and the caller has to
 * find another.
 */
import { readOperations } from '../../pdf/contentStream.ts';
import { GraphicsState, START } from '../../pdf/GraphicsState.ts';
import type * as mupdf from '../../pdf/mupdf.ts';
import { resourceNamed } from '../../pdf/objects.ts';

const FARTHEST_MITER = 10;

/**
 * The box around all that a simple drawing can paint; nothing where it draws with forms or texts. What fonts say about
 * the boxes of their letters is often wrong.
 */
export function boundsOf(content: Uint8Array, resources: mupdf.PDFObject): mupdf.Rect | undefined {
  // Inside out, so that the first point sets all sides; if none comes, left stays beyond right.
  let [left, bottom, right, top] = [Infinity, Infinity, -Infinity, -Infinity];
  const state = new GraphicsState(resources, START);
  const reach = (x: number, y: number, room = 0) => {
    const [a, b, c, d, e, f] = state.now.matrix;
    const [pageX, pageY] = [a * x + c * y + e, b * x + d * y + f];
    // The longer axis counts, so that the room suffices under uneven scaling.
    const margin = room * Math.max(Math.hypot(a, b), Math.hypot(c, d));
    left = Math.min(left, pageX - margin);
    bottom = Math.min(bottom, pageY - margin);
    right = Math.max(right, pageX + margin);
    top = Math.max(top, pageY + margin);
  };
  let path: number[] = [];
  for (const operation of readOperations(content)) {
    switch (operation.operator) {
      case 'm':
      case 'l':
      case 'c':
      case 'v':
      case 'y':
        // Control points count as well: a curve never leaves the hull of its points, so the box
        // may be too large, but not too small.
        path.push(...operation.numbers);
        break;
      case 're': {
        const [x = 0, y = 0, width = 0, height = 0] = operation.numbers;
        path.push(x, y, x + width, y, x, y + height, x + width, y + height);
        break;
      }
      case 'f':
      case 'F':
      case 'f*':
        for (let at = 0; at + 1 < path.length; at += 2) reach(path[at]!, path[at + 1]!);
        path = [];
        break;
      case 'S':
      case 's':
      case 'B':
      case 'B*':
      case 'b':
      case 'b*':
        for (let at = 0; at + 1 < path.length; at += 2)
          reach(path[at]!, path[at + 1]!, state.now.lineWidth * FARTHEST_MITER);
        path = [];
        break;
      case 'n':
        path = [];
        break;
      case 'BI':
      case 'Do':
        if (operation.operator === 'Do' && !isPicture(resourceNamed(resources, 'XObject', operation.operands[0]))) {
          return undefined;
        }
        // A picture fills the unit square, which the matrix puts in its place.
        for (const x of [0, 1]) for (const y of [0, 1]) reach(x, y);
        break;
      case 'sh':
      case 'gs':
      case 'Tj':
      case 'TJ':
      case "'":
      case '"':
        return undefined;
      default:
        state.apply(operation);
    }
  }
  return left <= right ? [left, bottom, right, top] : undefined;
}

const isPicture = (object: mupdf.PDFObject) => object.get('Subtype').toString() === '/Image';
