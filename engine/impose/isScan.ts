import { readOperations } from '../pdf/contentStream.ts';
import { GraphicsState, operatorsFor, START } from '../pdf/GraphicsState.ts';
import * as mupdf from '../pdf/mupdf.ts';
import { entriesOf, resourceNamed } from '../pdf/objects.ts';
import { contentStreams, readContent } from '../pdf/pageContent.ts';
import { INVISIBLE, SHOWS_TEXT } from '../pdf/textModes.ts';

const OPERATORS = operatorsFor(['matrix', 'textMode'], ['Do', ...SHOWS_TEXT]);

/** Packed, in bytes: even with all the words that were found on it, a scan takes far less. */
const LONGEST_CONTENT = 300_000;

/** Of the visible page. Scanners and their programs don't agree on the last millimetre. */
const COVERED = 0.95;

/** Whether one picture covers the page, and all text lies unseen under it. */
export function isScan(page: mupdf.PDFPage): boolean {
  const object = page.getObject();
  const resources = object.getInheritable('Resources');
  if (!resources.isDictionary() || !entriesOf(resources.get('XObject')).some(isPicture)) return false;
  const contents = object.get('Contents');
  const length = contentStreams(contents).reduce((sum, stream) => sum + stream.get('Length').asNumber(), 0);
  if (length > LONGEST_CONTENT) return false;

  const visible = page.getBounds();
  const state = new GraphicsState(resources, { ...START, matrix: page.getTransform() });
  let isCovered = false;
  for (const operation of readOperations(readContent(contents), OPERATORS)) {
    if (SHOWS_TEXT.has(operation.operator)) {
      if (state.now.textMode !== INVISIBLE) return false;
    } else if (operation.operator !== 'Do') {
      state.apply(operation);
    } else if (isPicture(resourceNamed(resources, 'XObject', operation.operands[0]))) {
      isCovered ||= shareOf(mupdf.Rect.transform([0, 0, 1, 1], state.now.matrix), visible) >= COVERED;
    }
  }
  return isCovered;
}

const isPicture = (object: mupdf.PDFObject) => object.isStream() && object.get('Subtype').toString() === '/Image';

function shareOf(one: mupdf.Rect, whole: mupdf.Rect): number {
  const covered = (at: 0 | 1) => Math.max(0, Math.min(one[at + 2]!, whole[at + 2]!) - Math.max(one[at]!, whole[at]!));
  return (covered(0) * covered(1)) / ((whole[2] - whole[0]) * (whole[3] - whole[1]));
}
