/*
 * Picks out the annotations of each page that are printed, merges what their appearances use into
 * the page's Usage, and keeps tallies across pages. The tallies grow with every read, so findings
 * gives the whole picture only after the last page. White boxes are recognised by running an
 * appearance through a GraphicsState whose inks are plain booleans: white or not.
 */
import type { Finding } from '../../app/shared/intake/inspectCommand.ts';
import { type Operation, readOperations } from '../pdf/contentStream.ts';
import { GraphicsState, type Inks, START } from '../pdf/GraphicsState.ts';
import type * as mupdf from '../pdf/mupdf.ts';
import { entriesOf } from '../pdf/objects.ts';
import { appearanceOf, isPrinted } from '../pdf/printedPage.ts';
import type { ContentReader } from './ContentReader.ts';
import { pageList } from './findings.ts';
import type { Usage } from './Usage.ts';
import { unpack } from './unpack.ts';

/** Readers draw these by themselves where the file does not say how they look. */
const DRAWN_BY_READERS = /^(Square|Circle|Line|Polygon|PolyLine|Ink|FreeText|Highlight|Underline|Squiggly|StrikeOut)$/;

/** Comments, stamps and filled fields that are printed. Some presses leave them out. */
export class PrintedAnnotations {
  readonly #subtypes = new Set<string>();
  /**
   * One entry for each annotation, not for each page: three on page 5 give 5, 5, 5, hence a count
   * of 3 and a page_count of 1.
   */
  readonly #pages: number[] = [];
  readonly #widgetPages: number[] = [];
  #whiteBoxes = 0;

  /** Adds to `usage` what they use on a page. */
  read(page: mupdf.PDFObject, number: number, reader: ContentReader, usage: Usage): void {
    for (const annotation of entriesOf(page.get('Annots'))) {
      if (!annotation.isDictionary() || !isPrinted(annotation)) continue;
      if (reader.layers.find(annotation.get('OC'))?.isHidden) continue;
      const subtype = annotation.get('Subtype').asName();
      const appearance = appearanceOf(annotation);
      if (appearance) {
        const drawn = reader.readForm(appearance);
        // Comes before the check for paint, so that fonts, damage and unseen text of an appearance
        // that paints nothing still count for the page.
        usage.add(drawn);
        if (!drawn.paints) continue;
      } else if (!DRAWN_BY_READERS.test(subtype) && !isFilledText(annotation)) {
        continue;
      }
      // Form fields are tallied apart and leave the loop here, so they never add to the subtypes
      // or the white boxes.
      if (subtype === 'Widget') {
        this.#widgetPages.push(number);
        continue;
      }
      this.#pages.push(number);
      this.#subtypes.add(subtype);
      if (
        appearance
          ? paintsOnlyWhite(unpack(appearance).bytes, appearance.get('Resources'))
          : isWhite(annotation.get('IC'))
      )
        this.#whiteBoxes++;
    }
  }

  findings(): Finding[] {
    if (!this.#pages.length && !this.#widgetPages.length) return [];
    // Renamed because the list of the other annotations is spread into the same finding under the
    // plain names.
    const { pages: widget_pages, pages_truncated } = pageList(this.#widgetPages);
    return [
      {
        code: 'print_annots',
        level: 'caution',
        count: this.#pages.length,
        page_count: new Set(this.#pages).size,
        ...pageList(this.#pages),
        subtypes: [...this.#subtypes],
        white_boxes: this.#whiteBoxes,
        widgets: this.#widgetPages.length,
        widget_page_count: new Set(this.#widgetPages).size,
        widget_pages,
        ...(pages_truncated && { widget_pages_truncated: true }),
      },
    ];
  }
}

function isFilledText(annotation: mupdf.PDFObject): boolean {
  const value = annotation.get('V');
  return annotation.get('FT').asName() === 'Tx' && value.isString() && value.asString().trim() !== '';
}

/**
 * Four amounts are taken as inks, where white is 0 0 0 0; any other number of them as light, where
 * white is 1 1 1. An empty or absent colour is not white.
 */
function isWhite(color: mupdf.PDFObject): boolean {
  const amounts = entriesOf(color).map((amount) => amount.asNumber());
  return amounts.length > 0 && amounts.every((amount) => amount === (amounts.length === 4 ? 0 : 1));
}

/** A white shape has only one use in print: it covers what lies below. */
export function paintsOnlyWhite(content: Uint8Array, resources: mupdf.PDFObject): boolean {
  // Both colours start as not white, since PDF paints in black until a colour is set: a shape
  // filled before that ends the check with false.
  const state = new GraphicsState(resources, { ...START, fill: false, stroke: false }, { inks: IS_WHITE });
  let paints = false;
  for (const operation of readOperations(content)) {
    const { operator } = operation;
    state.apply(operation);
    // Text, images, shadings and forms are not looked into; one of them is enough to say no.
    if (/^(Do|sh|BI|Tj|TJ|'|")$/.test(operator)) return false;
    if (/^(f|F|f\*|b|B|b\*|B\*)$/.test(operator)) {
      if (!state.now.fill) return false;
      paints = true;
    }
    // Operators such as B fill and stroke, so they must pass both checks. A white stroke alone is
    // tolerated but does not set paints, so content with nothing but strokes yields false.
    if (/^(S|s|b|B|b\*|B\*)$/.test(operator) && !state.now.stroke) return false;
  }
  return paints;
}

/**
 * Works on the operands of a colour operator: "1 g" and "0 0 0 0 k" are white, "0 g" is not.
 * Without numbers the answer is false.
 */
function isWhiteInk({ numbers }: Operation): boolean {
  if (numbers.length === 4) return numbers.every((amount) => amount === 0);
  return numbers.length > 0 && numbers.every((amount) => amount >= 1);
}

const IS_WHITE: Inks<boolean> = { of: isWhiteInk, in: () => false, mixed: (_, operation) => isWhiteInk(operation) };
