/*
 * Checks the geometry behind a face with plain numbers in millimetres and without a DOM: how far
 * its bounds reach, and which spine lines its cells give.
 */
import { expect, it } from 'vitest';
import type { ImposeCell, ImposeLayout } from '../../../../../shared/impose/imposeCommand.ts';
import { faceBounds } from './buildFace.ts';
import { spineLines } from './faceMarks.ts';

const cell = (more: Partial<ImposeCell>): ImposeCell => ({ x: 0, y: 10, w: 100, h: 200, page: 1, ...more });

it('makes room for pages that would stand out of the sheet, and not for bleed that is cut off there', () => {
  const layout = { sheet: { w: 200, h: 220 } } as ImposeLayout;
  const place = { x: -30, y: 5, w: 160, h: 230 };
  const boundsOf = (problem: boolean) =>
    faceBounds(layout, { index: 1, side: 'front', cells: [cell({ place, problem })] });
  expect(boundsOf(false)).toEqual({ x: 0, y: 0, w: 200, h: 220 });
  // The place spans -30 to 130 across and 5 to 235 down; joined with the sheet, that is 200 + 30
  // wide and 235 high.
  expect(boundsOf(true)).toEqual({ x: -30, y: 0, w: 230, h: 235 });
});

it('draws one line where two pages are bound back to back', () => {
  // The first two round to the same 100.00, so the line met first stays, with its length of 200.
  const cells = [
    cell({ spine: 'r' }),
    cell({ x: 100.001, spine: 'l', h: 150 }),
    cell({ spine: 'b' }),
    cell({ spine: 't' }),
    cell({}),
  ];
  expect(spineLines({ cells })).toEqual([
    { v: true, x: 100, y: 10, len: 200 },
    { v: false, x: 0, y: 210, len: 100 },
    { v: false, x: 0, y: 10, len: 100 },
  ]);
});
