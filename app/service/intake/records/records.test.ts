/*
 * Runs the folder report, the stored lines of a folder, the record of an inspection and the Python
 * run against real files below the user data directory. The folder tests send blocks through one
 * shared core and read back the report or the stored lines. A further test saves a record and then
 * changes it at its path. Steps within a test build on what earlier calls stored, so their order
 * matters.
 */
import { mkdir, readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { writeRecord } from '../../../node/recordFile.ts';
import { runtime } from '../../../node/runtime.ts';
import { ServiceMediator } from '../../base/ServiceMediator.ts';
import { IntakeCore } from '../IntakeCore.ts';
import type { InspectReportBlock } from '../report/fileBlock.ts';
import { renderInspectReport } from '../report/inspectReport.ts';
import { runPythonConvert } from '../runPythonConvert.ts';
import {
  changeFolderLines,
  readFolderLines,
  recordIntakeDoubiraLine,
  updateIntakeInspectReport,
} from './folderLines.ts';
import { changeInspectRecord, intakeRecordPath, saveIntakeInspectRecord } from './inspectRecord.ts';
import { inspectFolderIndexPath } from './keys.ts';

const core = new IntakeCore({ serviceMediator: new ServiceMediator() });
const folderOf = async (name: string) => {
  const folder = join(runtime().userDataDir, name);
  // Without the recursive option mkdir fails on a folder that exists, so each test needs a folder
  // name of its own.
  await mkdir(folder);
  return folder;
};
const block = (level: InspectReportBlock['level']) => ({ level, lines: [level], detail: [] });

test('a folder gets its report with the first file that needs one, and then with everything known', async () => {
  const folder = await folderOf('in');
  const report = join(folder, '_검사결과.txt');
  await updateIntakeInspectReport(core, folder, 'a.pdf', block('ok'));
  await recordIntakeDoubiraLine(core, folder, 'A4');
  // Ok and note alone need no report, so null comes back, but both blocks are kept for later.
  expect(await updateIntakeInspectReport(core, folder, 'b.pdf', block('note'))).toBeNull();
  expect(await updateIntakeInspectReport(core, folder, 'c.zip', { ...block('ok'), force: true })).toBe(report);
  expect(await updateIntakeInspectReport(core, folder, 'd.pdf', block('caution'))).toBe(report);
  // Dropping the first two filled lines leaves the folder's own line, then the blocks from worst
  // to mildest: d, b and the two ok files, although d came last.
  expect((await readFile(report, 'utf8')).split('\r\n').filter(Boolean).slice(2)).toEqual([
    'A4',
    ...['caution', 'note', 'ok', 'ok'],
  ]);
});

test('a file that an earlier version reported in one line keeps that line', async () => {
  const folder = await folderOf('earlier');
  await writeRecord(inspectFolderIndexPath(folder), {
    folder,
    files: { 'a.pdf': { level: 'caution', line: 'old line' } },
  });
  const report = await updateIntakeInspectReport(core, folder, 'b.pdf', block('danger'));
  expect((await readFile(report!, 'utf8')).split('\r\n').filter(Boolean).slice(2)).toEqual(['danger', 'old line']);
});

test('a customer’s own file keeps its place, and lines of outline copies last as long as their copies', async () => {
  const folder = await folderOf('sent again');
  const report = join(folder, '_검사결과.txt');
  await writeFile(report, 'Test results\nQK PDF 검사 결과');
  const askAgain = () =>
    changeFolderLines(core, folder, (lines) => {
      // False says that nothing changed: a second request finds the first one already stored.
      if (lines.reaccept) return false;
      lines.reaccept = { notice_id: 1, requested_at: null };
      return true;
    });
  // The request is stored all the same, but the file there is not one of our reports, so nothing
  // is written and null comes back.
  expect(await askAgain()).toBeNull();
  expect(await readFile(report, 'utf8')).toMatch(/^Test results/);

  await writeFile(report, renderInspectReport({}, new Date(), { reaccept: {} }));
  await updateIntakeInspectReport(core, folder, 'a.pdf', { ...block('ok'), outline: 'made' });
  // An ok block alone needs no report; the path comes back here because the stored request still
  // asks for one.
  expect(await updateIntakeInspectReport(core, folder, 'a.pdf', block('ok'), { keepOutline: true })).toBe(report);
  expect((await readFolderLines(folder)).files['a.pdf']?.outline).toBe('made');
  await updateIntakeInspectReport(core, folder, 'a.pdf', block('ok'));
  expect((await readFolderLines(folder)).files['a.pdf']).not.toHaveProperty('outline');
  expect(await askAgain()).toBeNull();
});

test('the record of an inspection names the file as it is now, and is changed in turn', async () => {
  const at = new Date(2026, 4, 1);
  const path = intakeRecordPath('c/1', '/in/a.pdf', at);
  // Months count from 0 in Date, so 4 is May, and the slash of the code becomes an underscore.
  expect(path).toMatch(/records[\\/]2026-05[\\/]c_1\.json$/);
  expect(intakeRecordPath(null, '/in/a.pdf', at, 'zip~2')).toMatch(/zip~2\.json$/);
  expect(intakeRecordPath(null, '/in/a.pdf', at)).toMatch(/[\\/][0-9a-f]{16}\.json$/);

  const file = { pdfPath: '/in/a.pdf', fileName: 'a.pdf', targetDir: '/in', contentCode: 'c/1', submitId: '7' };
  await saveIntakeInspectRecord(core, {
    ...{ ...file, isOrder: true, productLabel: '', result: { ok: true }, at, recordPath: path },
    struct: { status: 'created', output: '/tmp/s.pdf' },
    placement: { mode: 'discard', action: 'discard', ok: true, deleted: true, path: '/in/a.pdf' },
  });
  // Both changes start at once on the same record; if they did not take turns, the later write
  // could lose the other's field.
  await Promise.all([
    changeInspectRecord(core, path, (record) => Object.assign(record, { server: { attempts: 1 } })),
    changeInspectRecord(core, path, (record) => Object.assign(record, { outline: {} })),
  ]);
  expect(JSON.parse(await readFile(path, 'utf8'))).toMatchObject({
    inspected_at: at.toISOString(),
    source: { channel: 'order', content_code: 'c/1' },
    local: { file_path: null, received_path: '/in/a.pdf', placement: { deleted: true } },
    structurefix: { status: 'created' },
    print_copy: 'off',
    server: { attempts: 1 },
    outline: {},
  });
  // No record stands at this path, so the callback must not run; if it did, unreachable would
  // throw.
  await changeInspectRecord(core, `${path}.none`, () => expect.unreachable());
});

test('what the engine says of a failure is an answer, and so is a run that takes too long', async () => {
  const payload = { type: 'extract_pdf_dims', pdf_path: join(runtime().userDataDir, 'none.pdf') } as const;
  expect(await runPythonConvert(payload, 'Test', 30_000)).toMatchObject({ ok: false, error: 'ERR_PDF_NOT_FOUND' });
  // One millisecond is too short for the run, and the time limit must come back as an answer, not
  // as a rejection.
  expect(await runPythonConvert(payload, 'Test', 1)).toMatchObject({
    ok: false,
    error: expect.stringContaining('timeout'),
  });
});
