/*
 * Checks the pairing of Illustrator files with PDFs by name, and the count of what is still
 * unknown of a submission.
 */
import { expect, test } from 'vitest';
import { findPdfSibling, submissionKnown } from './pdfSibling.ts';

test.each([
  ['Card.ai', 'card.PDF', true],
  ['폴더/명함.v2.ai', '명함.v2.pdf'.normalize('NFD'), true],
  ['Card.ai', 'Card (1).pdf', false],
  ['Card.pdf', 'Card.pdf', false],
  ['.ai', '.pdf', false],
])('%s and %s are the same design: %s', (aiName, orig, isSibling) => {
  expect(findPdfSibling(aiName, [{ orig: '' }, { orig: 'Card.ai' }, { orig }])).toEqual(isSibling ? { orig } : null);
});

test('all of a submission is known when every file is here and every other archive is unpacked', () => {
  const file = (code: string, settled = true) => ({ orig: `${code}.zip`, code, zip: true, settled });
  const files = [file('a'), file('b', false), file('c', false)];
  expect(submissionKnown(['a', ''], files)).toMatchObject({ known: true });
  // 'd' has no file, so one is missing; 'b' is the archive just looked into and is passed over,
  // which leaves 'c' as the one unsettled.
  expect(submissionKnown(['a', 'b', 'c', 'd'], files, 'b')).toEqual({ known: false, missing: 1, unsettled: 1 });
});
