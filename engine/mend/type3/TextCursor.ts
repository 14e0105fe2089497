import * as mupdf from '../../pdf/mupdf.ts';

/** Where text goes, in the coordinates of the content that writes it. */
export class TextCursor {
  /** What moves to other places start from. */
  line: mupdf.Matrix = mupdf.Matrix.identity;
  /** Where the next letter comes; unknown behind letters whose widths are. */
  pen: mupdf.Matrix | undefined = mupdf.Matrix.identity;

  set(matrix: mupdf.Matrix): void {
    this.line = matrix;
    this.pen = matrix;
  }

  moveLine(x: number, y: number): void {
    this.set(mupdf.Matrix.concat([1, 0, 0, 1, x, y], this.line));
  }

  advance(width: number | undefined): void {
    this.pen = this.pen && width !== undefined ? mupdf.Matrix.concat([1, 0, 0, 1, width, 0], this.pen) : undefined;
  }
}
