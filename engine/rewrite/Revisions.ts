import { removeWhenFree, renameWhenFree } from '../../app/node/filesNow.ts';
import type { Send } from '../messages.ts';
import type * as mupdf from '../pdf/mupdf.ts';
import { type Deflated, ObjectCopier } from '../pdf/ObjectCopier.ts';
import { withPdf } from '../pdf/openPdf.ts';
import { dateString, PdfWriter } from '../pdf/PdfWriter.ts';
import { textString } from '../pdf/values.ts';
import { FixFailure } from './FixFailure.ts';

/** The contents of streams by their object numbers, each made when it is written. */
export type LaterContents = Map<number, () => Uint8Array | Deflated>;

/** Answers what it changed; nothing where there was nothing to change. */
export type Change<Found> = (pdf: mupdf.PDFDocument, later: LaterContents) => Found | undefined;

/** Throws where the change must not stay. */
type Proof<Found> = (files: Revised, found: Found) => void;

export interface Revised {
  former: string;
  revised: string;
}

interface Work {
  input: string;
  output: string;
  producer?: string | undefined;
  /** By the clock of `performance`. */
  beginsAt: number;
  endsAt: number;
  send: Send;
}

/** In milliseconds; more often, nobody could read them. */
const BETWEEN_MESSAGES = 200;

/** One PDF on its way through its fixes. */
export class Revisions {
  readonly #work: Work;
  #latest: string;
  #count = 0;
  #told = { phase: '', at: 0 };

  constructor(work: Work) {
    this.#work = work;
    this.#latest = work.input;
  }

  /** Tells how far the work is, and ends it when its time is over. */
  progress(phase: string, done = 0, total = 0): void {
    const now = performance.now();
    if (now > this.#work.endsAt) throw new FixFailure('timeout', '시간 초과');
    if (phase === this.#told.phase && now - this.#told.at < BETWEEN_MESSAGES) return;
    this.#told = { phase, at: now };
    this.#work.send({ progress: true, phase, done, total });
  }

  /** From 0 to 1, when it is over. */
  get usedTime(): number {
    const { beginsAt, endsAt } = this.#work;
    return (performance.now() - beginsAt) / (endsAt - beginsAt);
  }

  /** Looks into the document as it stands. */
  read<Result>(use: (pdf: mupdf.PDFDocument) => Result): Result {
    return withPdf(this.#latest, use);
  }

  /**
   * Writes the document anew with what `change` changes in it, unless that answers nothing. It stays when `prove` does
   * not throw.
   */
  revise<Found>(change: Change<Found>, prove: Proof<Found>): Found | undefined {
    const former = this.#latest;
    const found = this.#draft(change, prove);
    if (found === undefined) return undefined;
    this.#latest = found.file;
    if (former !== this.#work.input) removeWhenFree(former);
    return found.found;
  }

  /** The same only to look at it: the document stays as it was. */
  tryOut<Found>(change: Change<Found>, look: Proof<Found>): void {
    const draft = this.#draft(change, look);
    if (draft) removeWhenFree(draft.file);
  }

  /** The latest revision becomes the output. */
  publish(): void {
    if (this.#latest === this.#work.input) throw new Error('Nothing has been revised');
    renameWhenFree(this.#latest, this.#work.output);
  }

  /** Leaves nothing but what was published. */
  discard(): void {
    if (this.#latest !== this.#work.input) removeWhenFree(this.#latest);
  }

  #draft<Found>(change: Change<Found>, prove: Proof<Found>): { file: string; found: Found } | undefined {
    const former = this.#latest;
    const revised = `${this.#work.output}.${++this.#count}.tmp`;
    const found = withPdf(former, (pdf) => {
      const later: LaterContents = new Map();
      const found = change(pdf, later);
      if (found !== undefined) this.#write(pdf, later, revised);
      return found;
    });
    if (found === undefined) return undefined;
    try {
      prove({ former, revised }, found);
      return { file: revised, found };
    } catch (error) {
      removeWhenFree(revised);
      throw error;
    }
  }

  #write(pdf: mupdf.PDFDocument, later: LaterContents, path: string): void {
    const { producer } = this.#work;
    const trailer = pdf.getTrailer();
    const root = trailer.get('Root');
    root.delete('Perms'); // A signature covers the file's bytes, and the rights that it grants end with it.
    // The library garbles the only stream that is not encrypted among others that are.
    if (trailer.get('Encrypt', 'EncryptMetadata').toString() === 'false') root.delete('Metadata');
    const version = (pdf.getVersion() / 10).toFixed(1);
    const writer = new PdfWriter(path, { version, isPacked: trailer.get('Type').toString() === '/XRef' });
    try {
      const copier = new ObjectCopier(writer, pdf, { contentOf: (stream) => later.get(stream)?.() });
      const [catalog, information, origin] = copier.copyDocument();
      const changed = { ModDate: dateString(new Date()), ...(producer && { Producer: textString(producer) }) };
      writer.finish(catalog, { ...information, ...changed }, origin);
    } catch (error) {
      writer.discard();
      throw error;
    }
  }
}
