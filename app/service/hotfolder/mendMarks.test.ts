import { existsSync, mkdirSync, mkdtempSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it } from 'vitest';
import { runtime } from '../../node/runtime.ts';
import type { JobRow } from '../../shared/jobs.ts';
import { ServiceMediator } from '../base/ServiceMediator.ts';
import { mendMarks } from './mendMarks.ts';

const row = (verify_status: JobRow['verify_status'], options_json = '', is_svg: 0 | 1 = 1) => ({
  verify_status,
  options_json,
  is_svg,
});
const OLD_FAILURE = 'PDF変換失敗: [Daemon] process exited (code=null)';

it.each([
  [
    'takes the end of an engine back',
    { marker: '[Daemon] process exited (code=null)', before: row('fail', OLD_FAILURE) },
    row(''),
  ],
  [
    'finds the mark again that such a failure hid',
    { image: true, before: row('fail', OLD_FAILURE) },
    row('auto_cutline', 'CUTLINE_FROM_IMAGE_AREA'),
  ],
  [
    'keeps a fault of the file',
    { marker: 'ERR_PDF_DAMAGED', before: row('fail', 'ERR_PDF_DAMAGED') },
    row('fail', 'ERR_PDF_DAMAGED'),
  ],
  [
    'records a cut line that was drawn just before a crash',
    { image: true, before: row('', '', 0) },
    row('auto_cutline', 'CUTLINE_FROM_IMAGE_AREA'),
  ],
  ['leaves what is in order', { image: false, before: row('dpi_warning', '72 dpi') }, row('dpi_warning', '72 dpi')],
])('%s', async (_, { marker, image, before }: { marker?: string; image?: boolean; before: Partial<JobRow> }, after) => {
  const workPath = mkdtempSync(join(runtime().userDataDir, 'work-'));
  const folder = join(workPath, 'queued', 'part');
  for (const made of ['thumbs', 'svg']) mkdirSync(join(folder, 'derived', made), { recursive: true });
  writeFileSync(join(folder, 'original.pdf'), '');
  const markerFile = join(folder, 'derived/thumbs/part.failed');
  if (marker) writeFileSync(markerFile, marker);
  if (image !== undefined)
    writeFileSync(join(folder, 'derived/svg/part.svg'), `<svg data-names="${image ? '' : 'Cut'}">`);

  const job = { ...before };
  const bus = new ServiceMediator();
  bus.addObserver('GetJobData', null, () => job as JobRow);
  bus.addObserver('UpdateJobVerifyStatus', null, ({ job_id: _id, ...mark }) => void Object.assign(job, mark));
  bus.addObserver('CompletePdfToSvg', null, () => void Object.assign(job, { is_svg: 1 }));
  await mendMarks(workPath, bus);
  await expect.poll(() => job).toEqual(after);
  expect(existsSync(markerFile)).toBe(marker === 'ERR_PDF_DAMAGED');
});
