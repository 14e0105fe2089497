import type { PDFDocumentProxy } from 'pdfjs-dist';
import type { Area } from '../../../../../../shared/impose/imposeCommand.ts';
import { TimeLimitExceeded } from '../../../../../../shared/timeLimit.ts';
import type { BuiltFace } from '../../preview/buildFace.ts';
import { releasePage, renderPage, renderRegion } from '../../preview/drawPage.ts';
import { pdfCache } from '../../preview/PdfCache.ts';

/** Enough for the sheet just seen, the one on the stage and the one drawn ahead, each with its parts. */
const MAX_PICTURES = 12;

/** An imposed PDF. Written anew it is another one, under the same path. */
export interface Output {
  path: string;
  /** When it was written. */
  at: string;
}

/** A picture that can be drawn of an output. */
export interface Motif {
  output: Output;
  /** In the PDF, from 1. */
  page: number;
  /** All that makes it differ from other pictures of this page. */
  look: string;
  draw(pdf: PDFDocumentProxy): Promise<HTMLCanvasElement>;
}

/** A face by its place in the layout, and its paper as large as it is on the stage. */
type Face = Pick<BuiltFace, 'index' | 'paper'>;

export function wholeFace(output: Output, { index, paper }: Face): Motif {
  const page = index + 1;
  const look = `${Math.round(paper.w)}x${Math.round(paper.h)} @${devicePixelRatio}`;
  return { output, page, look, draw: (pdf) => renderPage(pdf, page, paper.w) };
}

/** A region of the paper, as sharp as the zoom asks for. */
export function partOfFace(output: Output, face: Face, region: Area, zoom: number): Motif {
  const { page, look } = wholeFace(output, face);
  const { x, y, w, h } = region;
  return {
    output,
    page,
    look: [look, zoom.toFixed(4), ...[x, y, w, h].map((value) => value.toFixed(1))].join(),
    draw: (pdf) => renderRegion(pdf, page, face.paper.w, region, zoom),
  };
}

/** Null: it could not be drawn. The next time it is tried again. */
export type Picture = Promise<HTMLCanvasElement | null>;

/** The latest pictures, and those being drawn. */
export class OutputPictures {
  readonly #pictures = new Map<string, Picture>();
  /** How to free what is still decoded of a page: decoding takes far longer than drawing. */
  readonly #decoded = new Map<string, () => void>();

  /** On the stage. */
  #shown: Output | null = null;
  /** Outputs whose drawing never came to an end. */
  readonly #endless = new Set<string>();

  isEndless({ path, at }: Output): boolean {
    return this.#endless.has([path, at].join('|'));
  }

  known(motif: Motif): Picture | undefined {
    return this.#pictures.get(nameOf(motif));
  }

  /** Drawn now unless it is known. */
  take(motif: Motif): Picture {
    const name = nameOf(motif);
    const known = this.#pictures.get(name);
    if (known) return known;
    const picture = this.#draw(motif).catch((error: unknown) => {
      console.warn('[Impose] A sheet could not be drawn:', error);
      this.#pictures.delete(name);
      return null;
    });
    this.#pictures.set(name, picture);
    if (this.#pictures.size > MAX_PICTURES) this.#pictures.delete(this.#pictures.keys().next().value!);
    return picture;
  }

  /** These faces are on the stage now. Of all other pages only the pictures stay. */
  keepDecoded(output: Output, faces: readonly Face[]): void {
    this.#shown = output;
    const kept = new Set(faces.map(({ index }) => pageName(output, index + 1)));
    for (const [name, release] of this.#decoded) {
      if (kept.has(name)) continue;
      release();
      this.#decoded.delete(name);
    }
  }

  async #draw({ output, page, draw }: Motif): Promise<HTMLCanvasElement | null> {
    // Drawn ahead before it was written anew: opened once more, it would close the new one.
    const isOutdated = this.#shown?.path === output.path && this.#shown.at !== output.at;
    if (isOutdated || this.isEndless(output)) return null;
    const pdf = await pdfCache.load(output.path, output.at);
    this.#decoded.set(pageName(output, page), () => void releasePage(pdf, page));
    try {
      return await draw(pdf);
    } catch (error) {
      if (error instanceof TimeLimitExceeded) this.#endless.add([output.path, output.at].join('|'));
      throw error;
    }
  }
}

const pageName = ({ path, at }: Output, page: number) => [path, at, page].join('|');
const nameOf = ({ output, page, look }: Motif) => [pageName(output, page), look].join('|');
