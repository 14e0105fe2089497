import type { ContentDamage } from '../../app/shared/intake/inspectCommand.ts';
import type { Layer } from './Layers.ts';
import type { PageFont } from './PageFont.ts';

interface FontUse {
  /** How often its text leaves ink, and how often none. */
  seen: number;
  unseen: number;
  /** The page itself names it, not a form on the page. */
  isDirect: boolean;
}

/** What a piece of content uses when it is printed. */
export class Usage {
  paints = false;
  /** Of the content itself, and how much of it is text, in bytes. */
  length = 0;
  textLength = 0;
  readonly fonts = new Map<PageFont, FontUse>();
  /** Object numbers. */
  readonly pictures = new Set<number>();
  readonly spots = new Set<string>();
  /** RGB colours of letters that are drawings themselves, as text, with the number of places. */
  readonly glyphColors = new Map<string, number>();
  /** With the number of pieces that are not printed. */
  readonly hiddenLayers = new Map<Layer, number>();
  hasPrinterMarks = false;
  /** Something is painted so that it mixes with what lies below. */
  hasEffects = false;
  /** What is wrong with the data of the content and of all that it draws. */
  readonly damage = new Set<ContentDamage>();
  isTailCut = false;
  /** Some of it could not be read, though it may be sound: more may be used than is known. */
  isIncomplete = false;

  font(font: PageFont): FontUse {
    let use = this.fonts.get(font);
    if (!use) this.fonts.set(font, (use = { seen: 0, unseen: 0, isDirect: false }));
    return use;
  }

  /** Takes over what a form uses that is drawn here. */
  add(form: Usage): void {
    this.paints ||= form.paints;
    this.hasPrinterMarks ||= form.hasPrinterMarks;
    this.hasEffects ||= form.hasEffects;
    this.isTailCut ||= form.isTailCut;
    this.isIncomplete ||= form.isIncomplete;
    for (const damage of form.damage) this.damage.add(damage);
    for (const [font, { seen, unseen }] of form.fonts) {
      const use = this.font(font);
      use.seen += seen;
      use.unseen += unseen;
    }
    for (const picture of form.pictures) this.pictures.add(picture);
    for (const spot of form.spots) this.spots.add(spot);
    for (const [color, uses] of form.glyphColors) count(this.glyphColors, color, uses);
    for (const [layer, uses] of form.hiddenLayers) count(this.hiddenLayers, layer, uses);
  }
}

export function count<Key>(counts: Map<Key, number>, key: Key, more = 1): void {
  counts.set(key, (counts.get(key) ?? 0) + more);
}
