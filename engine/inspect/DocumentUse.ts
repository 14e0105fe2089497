/*
 * Folds the Usage of single pages into one record for the whole document. For each page, addPage
 * appends its number to the list of every condition that holds, then merges the page's sets,
 * counts, pictures and fonts into the shared ones. Numbers stand in the order of the calls and are
 * not checked for repeats, so a page passed twice is listed and counted twice.
 */
import type { ContentDamage } from '../../app/shared/intake/inspectCommand.ts';
import type { Layer } from './Layers.ts';
import type { PageFont } from './PageFont.ts';
import { count, type Usage } from './Usage.ts';

export interface FontPages {
  /** Where the page itself writes with it. */
  direct: number[];
  /** Where only a form on the page does. */
  inForms: number[];
  /**
   * Can be true together with isUnseen, when some of its text leaves ink and some does not.
   */
  isSeen: boolean;
  isUnseen: boolean;
}

/** What all pages of a document use, with the numbers of the pages. */
export class DocumentUse {
  readonly damage = new Set<ContentDamage>();
  readonly damaged: number[] = [];
  readonly tailCut: number[] = [];
  readonly incomplete: number[] = [];
  readonly fonts = new Map<PageFont, FontPages>();
  /** By object number. */
  readonly pictures = new Map<number, number[]>();
  readonly spots = new Set<string>();
  /** Pages where spot colours and effects may meet. */
  readonly withSpotsAndEffects: number[] = [];
  readonly glyphColors = new Map<string, number>();
  readonly withGlyphColors: number[] = [];
  readonly hiddenLayers = new Map<Layer, number>();
  readonly withHiddenLayers: number[] = [];
  readonly withPrinterMarks: number[] = [];
  readonly withUnseenText: number[] = [];
  /** Pages that show a few lines and hardly anything else. */
  readonly withShortText: number[] = [];

  addPage(page: number, usage: Usage): void {
    const noteIf = (isSo: boolean, pages: number[]) => {
      if (isSo) pages.push(page);
    };
    noteIf(usage.damage.size > 0, this.damaged);
    // A page with damage is listed under damaged alone, even if its tail is cut too.
    noteIf(usage.isTailCut && !usage.damage.size, this.tailCut);
    noteIf(usage.isIncomplete, this.incomplete);
    noteIf(usage.spots.size > 0 && usage.hasEffects, this.withSpotsAndEffects);
    noteIf(usage.glyphColors.size > 0, this.withGlyphColors);
    noteIf(usage.hiddenLayers.size > 0, this.withHiddenLayers);
    noteIf(usage.hasPrinterMarks, this.withPrinterMarks);
    noteIf(
      [...usage.fonts.values()].some(({ unseen }) => unseen > 0),
      this.withUnseenText,
    );
    const { length, textLength, pictures } = usage;
    // Lengths are in bytes: 500 of text in 3,000 of content qualifies, but a single picture rules
    // the page out. Usage.add takes over a form's pictures but not its lengths.
    noteIf(textLength > 60 && textLength < 4000 && length < 20_000 && !pictures.size, this.withShortText);
    for (const damage of usage.damage) this.damage.add(damage);
    for (const spot of usage.spots) this.spots.add(spot);
    for (const [color, uses] of usage.glyphColors) count(this.glyphColors, color, uses);
    for (const [layer, uses] of usage.hiddenLayers) count(this.hiddenLayers, layer, uses);
    for (const picture of usage.pictures) {
      const pages = this.pictures.get(picture);
      if (pages) pages.push(page);
      else this.pictures.set(picture, [page]);
    }
    for (const [font, { seen, unseen, isDirect }] of usage.fonts) {
      let pages = this.fonts.get(font);
      if (!pages) this.fonts.set(font, (pages = { direct: [], inForms: [], isSeen: false, isUnseen: false }));
      pages.isSeen ||= seen > 0;
      pages.isUnseen ||= unseen > 0;
      // A font that leaves no ink here sets isUnseen but adds no page number, so both lists can
      // stay empty. One used directly and in a form goes to direct only.
      if (seen) (isDirect ? pages.direct : pages.inForms).push(page);
    }
  }
}
