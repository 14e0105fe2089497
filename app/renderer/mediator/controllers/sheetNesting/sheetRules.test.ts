import { expect, it } from 'vitest';
import type { SheetJobRow } from '../../../../shared/jobs.ts';
import { jobIdOf } from '../../../../shared/nest/sheetNesting.ts';
import { boxesOf } from './SheetNestMediator.ts';
import { formOf, MARK_POSITIONS, type SheetForm, sheetRecordOf } from './sheetForm.ts';
import { packingOptionsOf, registerMarkOf, whiteUnderOf } from './sheetSettings.ts';

const form: SheetForm = {
  hotFolderPath: '/in',
  outputPath: ' /out ',
  sheetWidth: '1250.7',
  sheetHeight: '',
  boxGap: '0',
  sheetMargin: 'x',
  autoDownloadPdf: false,
  registerMarkEnabled: false,
  registerMark: '0',
  registerMarkMargin: '',
  whiteUnderEnabled: true,
  whiteUnderSize: '0',
  whiteUnderSpotName: ' ',
  whiteUnderOverprint: true,
  ...(Object.fromEntries(MARK_POSITIONS.map((position) => [position, position === 'tc'])) as Record<
    (typeof MARK_POSITIONS)[number],
    boolean
  >),
};

it('stores what the user entered, and a sound value where that makes no sense', () => {
  const record = sheetRecordOf(form);
  expect(record).toMatchObject({
    outputPath: '/out',
    sheetWidth: 1250,
    sheetHeight: 2400,
    boxGap: 0,
    sheetMargin: 0,
    registerMark: 0,
    registerMarkMargin: 2.5,
    whiteUnderEnabled: false, // there is no white under marks that are not there
    whiteUnderSize: 7,
    whiteUnderSpotName: 'Spot1',
  });
  expect(formOf(null, record)).toMatchObject({ sheetWidth: '1250', boxGap: '0', tc: true, tl: false });
  expect(formOf(null, null)).toMatchObject({ registerMarkEnabled: true, tl: true, br: true, tc: false });
  expect(formOf(null, null)).not.toHaveProperty('sheetWidth');
});

it('packs and produces with defaults for what was never saved', () => {
  expect(packingOptionsOf(null)).toEqual({ sheetW: 1250, sheetH: 2400, padding: 3, margin: 0 });
  expect(packingOptionsOf({ boxGap: 0, sheetMargin: 4 })).toMatchObject({ padding: 3, margin: 4 });
  expect(registerMarkOf({})).toMatchObject({ enabled: true, diameter: 5, margin: 2.5, positions: { tl: true } });
  expect(registerMarkOf({ registerMarkEnabled: false })).toEqual({ enabled: false });
  expect(whiteUnderOf({ whiteUnderEnabled: true, whiteUnderSize: 0 })).toEqual({
    enabled: true,
    size: 7,
    spotName: 'Spot1',
    overprint: true,
  });
});

it('makes a box of every measured job, and finds the job of a copy', () => {
  const job = { file_name: 'a.pdf', folder_path: '/jobs/1', width_mm: 90, height_mm: 50, quantity: 1 } as SheetJobRow;
  const boxes = boxesOf([
    { ...job, job_id: 'one' },
    { ...job, job_id: 'two_parts', quantity: 2 },
    { ...job, job_id: 'unsized', height_mm: 0 },
  ]);
  expect(boxes.map(({ id, copies }) => [id, copies])).toEqual([
    ['one', 1],
    ['two_parts', 2],
  ]);
  expect(boxes[0]).toMatchObject({ file: 'original.pdf', folder: '/jobs/1', w: 90, h: 50 });
  expect(['one', 'two_parts_2'].map((id) => jobIdOf({ id, w: 90, h: 50 }))).toEqual(['one', 'two_parts']);
});
