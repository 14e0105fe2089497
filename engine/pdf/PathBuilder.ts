import type { Operation } from './contentStream.ts';
import { type Curve, endOf, type Piece } from './curves.ts';

/** Collects the path that a content stream describes until it is painted. */
export class PathBuilder {
  /** Where it begins in the content. */
  start = -1;
  /** What is drawn next is cut off at its edge. */
  clips = false;
  #curves: Curve[] = [];

  add(operation: Operation): void {
    switch (operation.operator) {
      case 'm': {
        const [x = 0, y = 0] = operation.numbers;
        this.#begin(x, y);
        break;
      }
      case 're': {
        const [x = 0, y = 0, width = 0, height = 0] = operation.numbers;
        this.#begin(x, y);
        this.#draw([x + width, y], [x + width, y + height], [x, y + height]);
        this.close();
        break;
      }
      case 'l':
      case 'c':
        this.#draw(operation.numbers as Piece);
        break;
      case 'v':
        this.#draw([...this.#position(), ...(operation.numbers as [number, number, number, number])]);
        break;
      case 'y': {
        const [x1 = 0, y1 = 0, x = 0, y = 0] = operation.numbers;
        this.#draw([x1, y1, x, y, x, y]);
        break;
      }
      case 'h':
        this.close();
        break;
      case 'W':
      case 'W*':
        this.clips = true;
        break;
      default:
        return;
    }
    if (this.start < 0) this.start = operation.start;
  }

  close(): void {
    const curve = this.#curves.at(-1);
    if (curve) curve.closed = true;
  }

  /** Areas are closed whether or not their outline is. */
  finish(isFilled: boolean): Curve[] {
    const drawn = this.#curves.filter(({ pieces }) => pieces.length);
    return isFilled ? drawn.map((curve) => ({ ...curve, closed: true })) : drawn;
  }

  clear(): void {
    this.#curves = [];
    this.start = -1;
    this.clips = false;
  }

  #begin(x: number, y: number): void {
    this.#curves.push({ start: [x, y], pieces: [], closed: false });
  }

  #draw(...pieces: Piece[]): void {
    const curve = this.#curves.at(-1);
    // A line after a closed one starts where that one did.
    if (curve?.closed) this.#begin(...curve.start);
    this.#curves.at(-1)?.pieces.push(...pieces);
  }

  #position(): [x: number, y: number] {
    const curve = this.#curves.at(-1);
    const last = curve?.closed ? undefined : curve?.pieces.at(-1);
    return last ? endOf(last) : (curve?.start ?? [0, 0]);
  }
}
