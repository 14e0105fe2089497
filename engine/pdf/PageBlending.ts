import { type Operation, readOperations } from './contentStream.ts';
import { GraphicsState, type Inks, operatorsFor, START, type State } from './GraphicsState.ts';
import type * as mupdf from './mupdf.ts';
import { entriesOf, isForm, resourceNamed, resourcesWithin } from './objects.ts';
import { readContent } from './pageContent.ts';
import { INVISIBLE, SHOWS_TEXT } from './textModes.ts';

/** How a page is blended by itself. Without a `space`, that is done in the inks of the sheet. */
export interface Blending {
  space?: mupdf.PDFObject;
  /** What lies on top takes the place of what lies below instead of mixing with it. */
  isKnockout: boolean;
}

/** Finds out how the pages of one document are blended. What several of them share is looked at once. */
export class PageBlending {
  /** By the numbers of resources: each page may name the pictures of all. */
  readonly #modes = new Map<number, readonly string[]>();
  /** Whether forms hold black text, by their numbers and the state that they begin in. */
  readonly #forms = new Map<string, boolean>();

  /**
   * Nothing for a page where all covers what lies below. Office programs call every page a group of RGB: taken at their
   * word, black text would be printed in all four inks. Where something is transparent, it stays black ink as well, as
   * long as inks blend like colours do.
   */
  of(page: mupdf.PDFObject): Blending | undefined {
    const group = page.get('Group');
    const modes = group.isDictionary() ? this.#modesOn(page) : [];
    if (!modes.length) return undefined;
    const space = group.get('CS');
    const inInks =
      space.toString() !== '/DeviceCMYK' &&
      modes.every((mode) => LIKE_COLORS.has(mode)) &&
      this.#hasBlackText(page.get('Contents'), page.getInheritable('Resources'));
    return { isKnockout: group.get('K').asBoolean(), ...(isColorSpace(space) && !inInks && { space }) };
  }

  #modesOn(page: mupdf.PDFObject): readonly string[] {
    const number = page.getInheritable('Resources').asIndirect();
    const modes = this.#modes.get(number) ?? blendModes(page);
    if (number) this.#modes.set(number, modes);
    return modes;
  }

  /** All is black until it gets a colour. */
  #hasBlackText(contents: mupdf.PDFObject, resources: mupdf.PDFObject, start = BLACK): boolean {
    const state = new GraphicsState(resources, start, { inks: IS_BLACK });
    for (const operation of readOperations(readContent(contents), OPERATORS)) {
      const { operator } = operation;
      if (operator === 'Do') {
        const form = resourceNamed(resources, 'XObject', operation.operands[0]);
        if (isForm(form) && this.#isWithBlackText(form, resources, state.now)) return true;
      } else if (SHOWS_TEXT.has(operator)) {
        if (state.now.fill && state.now.textMode !== INVISIBLE) return true;
      } else state.apply(operation);
    }
    return false;
  }

  #isWithBlackText(form: mupdf.PDFObject, outerResources: mupdf.PDFObject, start: State<boolean>): boolean {
    const key = `${form.asIndirect()} ${start.fill} ${start.textMode}`;
    const known = this.#forms.get(key);
    if (known !== undefined) return known;
    this.#forms.set(key, false); // It may draw itself.
    const own = form.get('Resources');
    const isWith = this.#hasBlackText(form, own.isDictionary() ? own : outerResources, start);
    this.#forms.set(key, isWith);
    return isWith;
  }
}

const OPERATORS = operatorsFor(['fill', 'textMode'], ['Do', ...SHOWS_TEXT]);
const BLACK: State<boolean> = { ...START, fill: true, stroke: true };

/** Black ink alone, or a tint of it. */
function isBlack({ operator, numbers }: Operation): boolean {
  const [black = 0, ...others] = numbers.reverse();
  return operator === 'k' ? black > 0 && others.every((ink) => ink === 0) : operator === 'g' && black < 1;
}

const IS_BLACK: Inks<boolean> = { of: isBlack, in: () => false, mixed: () => false };

/** With the others black ink, which has no cyan, magenta and yellow, would take those of its surroundings away. */
const LIKE_COLORS = new Set(['Normal', 'Multiply', 'Darken']);

/** Those by which something lets through what lies below; `Normal` where it is only partly there. */
function blendModes(page: mupdf.PDFObject): string[] {
  const modes = new Set<string>();
  for (const resources of resourcesWithin(page)) {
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
  return [...modes];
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
