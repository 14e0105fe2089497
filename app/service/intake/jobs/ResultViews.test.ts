/*
 * Drives ResultViews through both places it can learn from. The first test runs jobs through the
 * tracker, so the answer comes from the record and the live jobs; the second makes no jobs and
 * leaves only a report line and a fixed copy in a customer's folder. Both share one core and one
 * base folder, so their submit ids and folders differ, or the first one's results could answer for
 * the second.
 */
import { rmSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { intakeFolderRef } from '../../../shared/intake/orderInfo.ts';
import { intakeRow } from '../../../shared/intake/orderRow.ts';
import { CustomerFolders } from '../folders/CustomerFolders.ts';
import { intakeStage } from '../intakeStage.ts';
import { changeFolderLines, updateIntakeInspectReport } from '../records/folderLines.ts';
import { ResultViews } from './ResultViews.ts';

const { core, base, put, set } = intakeStage();
await set({});
const views = new ResultViews(core, new CustomerFolders(core, async () => null));
const submitted_at = '2026-05-10 03:00:00';

test('a submission is summed up and told in full, with marks where files have gone', async () => {
  const folder = join(base, 'customer');
  put({ 'customer/a_보정.pdf': '', 'customer/_검사결과.txt': '', 'customer/b_보정.pdf': '' });
  const row = intakeRow({ submit_id: '7', client_label: '김', submitted_at });
  const intake = { ...intakeFolderRef('김', submitted_at, null, '7'), reaccept_notice_id: '12' };
  const { jobs } = core;
  // The download's own id becomes the file key of the inspection, which ties both jobs to one
  // file. Without it they would not be counted as one.
  const receive = (file: string) => {
    const download = jobs.add('download', { file, folder, path: join(folder, file), intake });
    jobs.finish(download, 'done', { placement: { ok: true, action: 'move_to_originals' } });
    return jobs.add('inspect', { fileKey: download, file, folder, intake });
  };
  // The report path leads nowhere on purpose: the detail has to fall back on the report that lies
  // in the customer's folder.
  const final = (name: string) => ({ level: 'danger', reportPath: '/gone.txt', final: { path: join(folder, name) } });
  jobs.finish(receive('a.pdf'), 'done', final('a_보정.pdf'));
  jobs.finish(receive('b.pdf'), 'done', final('b_보정.pdf'));
  jobs.start(receive('c.pdf'), 'pages');
  // Deleted only after its inspection has finished, so the results still name a copy that the disk
  // no longer has.
  rmSync(join(folder, 'b_보정.pdf'));

  const unknown = intakeRow({ client_label: '이', submitted_at });
  // Two fixed copies although one was just deleted: summaries go by what the jobs reported and
  // don't look at the disk. The third file is still being inspected, hence 3 files and 2 finished.
  const numbers = { files: 3, finished: 2, danger: 2, caution: 0, failed: 0, fixed: 2, doubira: null, outline: null };
  expect(await views.getIntakeResultSummaries([row, unknown])).toEqual([
    { submit_id: '7', key: '7', status: 'running', ...numbers },
    { submit_id: '', key: null, status: 'none', ...numbers, files: 0, finished: 0, danger: 0, fixed: 0 },
  ]);

  const detail = await views.getIntakeResultDetail(row);
  // The row has no notice id of its own, so the 12 can only come from the intake that the jobs
  // carried.
  expect(detail).toMatchObject({ source: 'record', folder, reaccept: { notice_id: 12, requested_at: null } });
  const [download, inspect, , second] = detail.jobs;
  // The file a.pdf was never put on the disk, so a download said to have been moved counts as
  // missing.
  expect(download).toMatchObject({
    ...{ id: 'r:7:0:download', batchId: 'r:7', file: 'a.pdf', intake: { submit_id: '7', reaccept_notice_id: '12' } },
    summary: { placement: { missing: true } },
  });
  expect(inspect).toMatchObject({ intake: null, summary: { reportPath: join(folder, '_검사결과.txt') } });
  expect(inspect?.summary?.final).not.toHaveProperty('missing');
  expect(second?.summary?.final).toHaveProperty('missing', true);
  expect(detail.jobs.at(-1)).toMatchObject({ kind: 'inspect', state: 'running', phase: 'pages' });
  // The marks belong to the answer alone. They are assigned into the jobs' summaries, so this
  // fails as soon as those are shared with the record.
  expect((await core.results.load('7'))?.files['b.pdf']?.jobs.inspect?.summary?.final).not.toHaveProperty('missing');
});

test('without a record the lines of the customer’s folder tell, but not those of the files sent before', async () => {
  const order = { submitted_at, order_name: '박', order_tel4: '5678', order_product_label: '책' };
  const folder = join(base, '2026', '05', '10', '책', '박 (010-1234-5678)');
  put({ [`2026/05/10/책/박 (010-1234-5678)/a_보정.pdf`]: '' });
  await updateIntakeInspectReport(core, folder, 'a.pdf', { level: 'caution', lines: [], detail: [] });

  const row = intakeRow({ submit_id: '8', ...order });
  const detail = await views.getIntakeResultDetail(row);
  expect(detail).toMatchObject({
    source: 'folder-index',
    folder,
    jobs: [{ id: 'r:8:0:download' }, { kind: 'inspect' }],
  });
  expect(detail.jobs[1]?.summary).toMatchObject({ level: 'caution', final: { name: 'a_보정.pdf' } });
  expect(await views.getIntakeResultSummaries([row])).toMatchObject([
    { status: 'done', files: 1, caution: 1, fixed: 1 },
  ]);

  // Of a submission that never came they tell nothing: another customer's number may end alike, and this one may send again.
  const never = [
    { ...order, order_name: '최' },
    { ...order, submitted_at: '2026-05-10 03:00:02' },
  ];
  // Sets the line one second after the row's submission and one second before that of the last row
  // in the list, which must therefore not claim it.
  await changeFolderLines(core, folder, ({ files }) => {
    files['a.pdf']!.at = '2026-05-10T03:00:01.000Z';
    return true;
  });
  const summaries = await views.getIntakeResultSummaries([row, ...never.map(intakeRow)]);
  expect(summaries.map(({ status }) => status)).toEqual(['done', 'none', 'none']);

  // Same customer and time, but sent again: the lines of the ordinary folder are not taken for it,
  // and the notice id comes from the row itself.
  const sentAgain = intakeRow({ ...order, submit_id: '9', reaccept_notice_id: '3' });
  expect(await views.getIntakeResultDetail(sentAgain)).toMatchObject({
    source: 'none',
    jobs: [],
    reaccept: { notice_id: 3 },
  });
});
