/*
 * Hands the content of each page, and of what that content names, to a callback, and writes back
 * the new content that it answers. A page leads to forms, patterns, soft masks, glyphs and
 * annotation appearances, and each of these is searched in the same way. One table of stream
 * numbers, shared by all pages, keeps a stream from being edited twice and carries the news of an
 * edit up to the pages that draw it.
 */
import { replaceContent, replaceStream } from '../pdf/changeStreams.ts';
import { readOperations } from '../pdf/contentStream.ts';
import type * as mupdf from '../pdf/mupdf.ts';
import { entriesOf, isForm } from '../pdf/objects.ts';
import { readContent } from '../pdf/pageContent.ts';
import type { PdfValue } from '../pdf/values.ts';

/** What draws: a page, or what pages draw with. */
export type PieceKind = 'page' | 'form' | 'pattern' | 'softmask' | 'glyph' | 'annotation';

export interface Piece {
  kind: PieceKind;
  /** The page or the stream. */
  object: mupdf.PDFObject;
  content: Uint8Array;
  /** What the content may name. */
  resources: mupdf.PDFObject;
}

/** The new content, or nothing where it stays. */
type EditPiece = (piece: Piece) => Uint8Array | undefined;

/**
 * Goes through all that pages draw, each piece once, and through what the edited content still names. Answers the pages,
 * counted from 1, that show something edited.
 */
export function editContents(
  pdf: mupdf.PDFDocument,
  edit: EditPiece,
  onPage?: (done: number, total: number) => void,
): number[] {
  const editor = new Editor(pdf, edit);
  const total = pdf.countPages();
  const edited: number[] = [];
  for (let index = 0; index < total; index++) {
    onPage?.(index, total);
    if (editor.editPage(pdf.findPage(index))) edited.push(index + 1);
  }
  return edited;
}

/**
 * Serves a single document, since the object numbers that it remembers mean nothing in another.
 */
class Editor {
  readonly #pdf: mupdf.PDFDocument;
  readonly #edit: EditPiece;
  /** Whether a stream or something that it draws was edited. */
  readonly #streams = new Map<number, boolean>();

  constructor(pdf: mupdf.PDFDocument, edit: EditPiece) {
    this.#pdf = pdf;
    this.#edit = edit;
  }

  editPage(page: mupdf.PDFObject): boolean {
    const resources = page.getInheritable('Resources');
    const content = readContent(page.get('Contents'));
    const edited = this.#edit({ kind: 'page', object: page, content, resources });
    if (edited) replaceContent(this.#pdf, page, edited);
    const named = page.getInheritable('Resources'); // The edit may have given the page names of its own.
    // The search stands before the `||`: the other way round, an edited page would skip it, and
    // its forms and patterns would stay as they were.
    let isEdited = this.#follow(edited ?? content, named) || edited !== undefined;
    for (const annotation of entriesOf(page.get('Annots'))) {
      const looks = annotation.isDictionary() ? annotation.get('AP', 'N') : annotation;
      // An appearance is either one stream or a dictionary with a stream for each state, such as
      // on and off. All states are edited, not just the one that shows.
      for (const look of looks.isStream() ? [looks] : entriesOf(looks)) {
        if (look.isStream() && this.#editStream('annotation', look, resources)) isEdited = true;
      }
    }
    return isEdited;
  }

  /**
   * Edits a stream at its first use and answers from memory afterwards. If page 1 and page 3 draw
   * form 12 and it was edited for page 1, page 3 finds `true` here and is listed too. The first
   * use also decides which kind and outer resources the callback sees.
   */
  #editStream(kind: PieceKind, stream: mupdf.PDFObject, outer: mupdf.PDFObject): boolean {
    const number = stream.asIndirect();
    const known = this.#streams.get(number);
    if (known !== undefined) return known;
    this.#streams.set(number, false); // It may draw itself.
    // Asked before and after the edit, which may give the stream resources of its own.
    const resources = () => {
      const own = stream.get('Resources');
      return own.isDictionary() ? own : outer;
    };
    const content = readContent(stream);
    const edited = this.#edit({ kind, object: stream, content, resources: resources() });
    if (edited) replaceStream(stream, edited);
    const isEdited = this.#follow(edited ?? content, resources()) || edited !== undefined;
    this.#streams.set(number, isEdited);
    return isEdited;
  }

  /** Whether anything that the content draws was edited. */
  #follow(content: Uint8Array, resources: mupdf.PDFObject): boolean {
    if (!resources.isDictionary()) return false;
    let isEdited = false;
    // Holds kind and name together, so that a font /A does not hide a form /A. A name used again
    // in this content is not looked up again.
    const seen = new Set<string>();
    const named = (kind: string, name: PdfValue | undefined) => {
      if (typeof name !== 'string' || seen.has(kind + name)) return undefined;
      seen.add(kind + name);
      return resources.get(kind, name.slice(1));
    };
    const follow = (kind: PieceKind, stream: mupdf.PDFObject | undefined, outer = resources) => {
      if (stream?.isStream() && this.#editStream(kind, stream, outer)) isEdited = true;
    };
    for (const operation of readOperations(content)) {
      switch (operation.operator) {
        case 'Do': {
          const object = named('XObject', operation.operands[0]);
          if (object && isForm(object)) follow('form', object);
          break;
        }
        case 'scn':
        case 'SCN':
          // A pattern's name comes last, after the tints of an uncoloured one. For a plain colour
          // the last operand is a number, which `named` turns away.
          follow('pattern', named('Pattern', operation.operands.at(-1)));
          break;
        case 'gs': {
          const state = named('ExtGState', operation.operands[0]);
          if (state?.isDictionary()) follow('softmask', state.get('SMask', 'G'));
          break;
        }
        case 'Tf': {
          const font = named('Font', operation.operands[0]);
          if (!font?.isDictionary()) break;
          const own = font.get('Resources');
          // Follows all glyphs of the font, whether or not the text shows them, so an edited glyph
          // marks each page that selects the font.
          for (const glyph of entriesOf(font.get('CharProcs')))
            follow('glyph', glyph, own.isDictionary() ? own : resources);
          break;
        }
      }
    }
    return isEdited;
  }
}
