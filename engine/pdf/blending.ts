import { type Operation, readOperations } from './contentStream.ts';
import type * as mupdf from './mupdf.ts';
import { drawnWithin, entriesOf } from './objects.ts';
import { readContent } from './pageContent.ts';
import { INVISIBLE } from './textModes.ts';

/** How a page is blended by itself. Without a `space`, that is done in the inks of the sheet. */
export interface Blending {
  space?: mupdf.PDFObject;
  /** What lies on top takes the place of what lies below instead of mixing with it. */
  isKnockout: boolean;
}

/** What a page can draw with its resources. */
export interface Drawable {
  modes: readonly string[];
  forms: readonly mupdf.PDFObject[];
  hasBlackForms?: boolean;
}

/**
 * Nothing for a page where all covers what lies below. Office programs call every page a group of RGB: taken at their
 * word, black text would be printed in all four inks. Where something is transparent, black stays one ink as well, as
 * long as the inks blend like the colours do. `known` holds, by their numbers, the resources that pages of one document
 * share: each page may name the pictures of all.
 */
export function blendingOf(page: mupdf.PDFObject, known: Map<number, Drawable>): Blending | undefined {
  const group = page.get('Group');
  if (!group.isDictionary()) return undefined;
  const number = page.getInheritable('Resources').asIndirect();
  const drawable = known.get(number) ?? drawableOn(page);
  if (number) known.set(number, drawable);
  const { modes, forms } = drawable;
  if (!modes.length) return undefined;

  const space = group.get('CS');
  const hasBlack = () => hasBlackInk(page.get('Contents')) || (drawable.hasBlackForms ??= forms.some(hasBlackInk));
  const inInks = space.toString() !== '/DeviceCMYK' && modes.every((mode) => LIKE_COLORS.has(mode)) && hasBlack();
  return { isKnockout: group.get('K').asBoolean(), ...(isColorSpace(space) && !inInks && { space }) };
}

/** With the others black ink, which has no cyan, magenta and yellow, would take those of its surroundings away. */
const LIKE_COLORS = new Set(['Normal', 'Multiply', 'Darken']);

/** The modes are those by which something lets through what lies below: `Normal` where it is only partly there. */
function drawableOn(page: mupdf.PDFObject): Drawable {
  const modes = new Set<string>();
  const drawn = [...drawnWithin(page)];
  for (const { resources } of drawn) {
    if (!resources.isDictionary()) continue;
    const ofPatterns = entriesOf(resources.get('Pattern')).map((pattern) => pattern.get('ExtGState'));
    for (const state of [...entriesOf(resources.get('ExtGState')), ...ofPatterns]) {
      if (!state.isDictionary()) continue;
      const mode = state.get('BM');
      const name = (mode.isArray() ? mode.get(0) : mode).asName();
      if (name && name !== 'Normal' && name !== 'Compatible') modes.add(name);
      if (isPartlyThere(state)) modes.add('Normal');
    }
    if (entriesOf(resources.get('XObject')).some(hasSoftEdges)) modes.add('Normal');
  }
  return { modes: [...modes], forms: drawn.slice(1).map(({ content }) => content) };
}

const isPartlyThere = (state: mupdf.PDFObject) =>
  state.get('SMask').isDictionary() ||
  [state.get('ca'), state.get('CA')].some((opacity) => opacity.isNumber() && opacity.asNumber() < 1);

const hasSoftEdges = (picture: mupdf.PDFObject) =>
  picture.get('SMask').isStream() || picture.get('SMaskInData').asNumber() > 0;

/** Some presses leave out all that is to be blended in a space that they don't find. */
function isColorSpace(space: mupdf.PDFObject): boolean {
  if (!space.isArray()) return /^\/Device(Gray|RGB|CMYK)$/.test(space.toString());
  const kind = space.get(0).toString();
  return kind === '/ICCBased' ? space.get(1).isStream() : /^\/(Cal|Device)(Gray|RGB|CMYK)$/.test(kind);
}

const OPERATORS = new Set('q Q g k rg cs G K RG CS Tr Tj TJ \' " f F f* S s B B* b b*'.split(' '));

/** Whether something is drawn in black ink alone, or in a tint of it: all is black until it gets a colour. */
function hasBlackInk(contents: mupdf.PDFObject): boolean {
  let now = { areas: true, lines: true, textMode: 0 };
  const saved: (typeof now)[] = [];
  for (const operation of readOperations(readContent(contents), OPERATORS)) {
    const { operator } = operation;
    if (operator === 'q') saved.push({ ...now });
    else if (operator === 'Q') now = saved.pop() ?? now;
    else if (operator === 'Tr') now.textMode = operation.numbers[0] ?? 0;
    else if (/^(g|k|rg|cs)$/.test(operator)) now.areas = isBlack(operation);
    else if (/^(G|K|RG|CS)$/.test(operator)) now.lines = isBlack(operation);
    else if (/^[Ss]$/.test(operator) ? now.lines : now.areas && !(isText(operator) && now.textMode === INVISIBLE)) {
      return true;
    }
  }
  return false;
}

const isText = (operator: string) => /^(Tj|TJ|'|")$/.test(operator);

function isBlack({ operator, numbers }: Operation): boolean {
  const [black = 0, ...others] = numbers.reverse();
  return /^k$/i.test(operator) ? black > 0 && others.every((ink) => ink === 0) : /^g$/i.test(operator) && black < 1;
}
