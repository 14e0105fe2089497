/*
 * Runs the job database against a real file in the user data folder, through the service's
 * operations and through the bus. A second connection to the same file sets times, priorities and
 * older table layouts, and looks at what the operations do not return. Each test starts the
 * service on an empty folder; some stop it and start it again on the same file to see how an old
 * or damaged one is taken up.
 */
import { closeSync, openSync, readdirSync, readFileSync, rmSync, writeSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { Database } from '../../node/Database.ts';
import { runtime } from '../../node/runtime.ts';
import type { WatcherJobEvent } from '../../shared/jobs.ts';
import { ServiceMediator } from '../base/ServiceMediator.ts';
import { DBService } from './DBService.ts';

const { userDataDir } = runtime();
const file = join(userDataDir, 'moxtrel_qk.db');
const logger = { log: vi.fn(), info: vi.fn(), warn: vi.fn(), error: vi.fn() };
/**
 * Only messages at info level count here; marks, warnings and errors go to other functions of the
 * logger.
 */
const logged = () => logger.info.mock.calls.flat();

let bus: ServiceMediator;
let db: DBService;
/** A second look at the same file, to set up and check what the service has no operation for. */
let file2: Database;

async function startService() {
  bus = new ServiceMediator();
  db = new DBService({ serviceMediator: bus, logger });
  bus.setServices({ db });
  await db.start();
  file2 = new Database(file);
}

/**
 * The service must let go of the file before a new one opens it. The second connection is not
 * closed here: callers do that first, because startService puts a new one in its place.
 */
async function startAgain() {
  await db.stop();
  await startService();
}

beforeEach(startService);
// Both connections close before the files go, since Windows deletes no open database. The whole
// folder is emptied, so that side files and files set aside do not reach the next test; a
// subfolder would make rmSync throw.
afterEach(async () => {
  file2.close();
  await db.stop();
  for (const name of readdirSync(userDataDir)) rmSync(join(userDataDir, name));
  vi.clearAllMocks();
});

/**
 * A complete report of a new job; a test overrides just the fields it is about.
 */
const arrival = (job_id: string, more: Partial<WatcherJobEvent['payload']> = {}): WatcherJobEvent => ({
  event: 'queued',
  payload: { job_id, original_name: 'cat.pdf', source_type: 'pdf', ticket: '/t', queued_dir: '/q', ...more },
});

describe('jobs', () => {
  it('keeps the finished steps of a job that is reported again', async () => {
    db.respondToInsertAddJobToDB(arrival('a'));
    db.respondToCompletePdfToPng({ job_id: 'a' });
    db.respondToCompletePdfToSvg({ job_id: 'a' });
    db.respondToUpdateJobOutputPath({ job_id: 'a', output_path: '/out/a.pdf' });
    db.respondToUpdateJobVerifyStatus({ job_id: 'a', verify_status: 'fail', options_json: 'ERR_CUTLINE_MISMATCH' });
    file2.exec("UPDATE jobs SET created_at = '2026-01-01 00:00:00', updated_at = created_at");
    // Picking takes the job out of the queue, so the state queued expected below comes from the
    // second report.
    expect(db.pickQueued()).toEqual({ job_id: 'a', folder_path: '/q' });

    // The second report carries zeros for all steps, yet finished steps, output path and time of
    // creation must stay. The file name is replaced, and the failure mark is cleared.
    db.respondToInsertAddJobToDB(arrival('a', { original_name: 'dog.pdf' }));
    const job = await bus.request('DB.GET_JOB_DATA', { job_id: 'a' });
    expect(job).toMatchObject({
      file_name: 'dog.pdf',
      state: 'queued',
      is_png: 1,
      is_svg: 1,
      is_flatten: 0,
      is_rembg: 0,
      verify_status: '',
      options_json: '',
      output_path: '/out/a.pdf',
      created_at: '2026-01-01 00:00:00',
    });
    expect(job?.updated_at).not.toBe(job?.created_at);
    // The short event name reaches the same operation as the dotted one above, and an unknown job
    // gives null.
    expect(await bus.request('GetJobData', { job_id: 'b' })).toBeNull();
  });

  it('hands out waiting jobs by urgency, then age', () => {
    for (const id of ['new', 'old', 'urgent']) db.respondToInsertAddJobToDB(arrival(id));
    file2.exec("UPDATE jobs SET created_at = '2026-01-01 00:00:00' WHERE job_id = 'old'");
    // A lower number is more urgent: jobs are registered with 5, so 1 goes first although this job
    // is not the oldest.
    file2.exec("UPDATE jobs SET priority = 1 WHERE job_id = 'urgent'");
    expect([1, 2, 3].map(() => db.pickQueued()?.job_id)).toEqual(['urgent', 'old', 'new']);
    // Each job is handed out once, so a fourth call finds nothing.
    expect(db.pickQueued()).toBeNull();
  });

  it('marks jobs and clears their marks', () => {
    db.respondToInsertAddJobToDB(arrival('a'));
    const markOf = (id: string) => [
      db.respondToGetJobData({ job_id: id })?.verify_status,
      db.respondToGetJobData({ job_id: id })?.options_json,
    ];
    expect(
      db.respondToUpdateJobVerifyStatus({ job_id: 'a', verify_status: 'dpi_warning', options_json: '72' }),
    ).toEqual({ ok: true });
    expect(markOf('a')).toEqual(['dpi_warning', '72']);
    // Without a status and a text both fields become empty, which clears the mark.
    db.respondToUpdateJobVerifyStatus({ job_id: 'a' });
    expect(markOf('a')).toEqual(['', '']);
    expect(db.respondToUpdateJobVerifyStatus({ job_id: '' })).toEqual({ ok: false, error: 'job_id required' });
  });

  it('lists image jobs by their background removal', () => {
    db.respondToInsertAddJobToDB(arrival('done', { source_type: 'image' }));
    db.respondToInsertAddJobToDB(arrival('waiting', { source_type: 'image' }));
    db.respondToInsertAddJobToDB(arrival('pdf'));
    db.respondToCompleteImageRembg({ job_id: 'done' });
    expect(db.respondToGetRembgDoneJobIds()).toEqual(['done']);
    expect(db.respondToGetImageJobsForRembg().map((job) => job.job_id)).toEqual(['waiting']);
  });

  it('refuses a job that lacks a field', () => {
    // The error must come out of the operation and leave no row behind.
    expect(() => db.respondToInsertAddJobToDB(arrival('a', { ticket: undefined }))).toThrow();
    expect(db.respondToGetJobData({ job_id: 'a' })).toBeNull();
  });
});

describe('nesting history', () => {
  const place = (uuid: string, count: number, requestedCount: number) =>
    db.respondToSaveNestingRecord({ processId: 'p', sheetNumber: '001', parts: [{ uuid, count, requestedCount }] });

  it('knows the parts of which every copy was placed', () => {
    place('split', 3, 5);
    place('partly', 3, 5);
    place('whole', 2, 0); // Nobody said how many: as many as were placed.
    expect(db.respondToGetNestedUuids()).toEqual(['whole']);
    // Copies add up over records: 3 and 2 make the 5 that were requested.
    place('split', 2, 5);
    // A row without a requested count, as an older layout leaves it, counts as completely placed.
    file2.exec(
      "INSERT INTO nesting_records (process_id, sheet_number, part_uuid, part_count) VALUES ('p', '1', 'old', 1)",
    );
    expect(db.respondToGetNestedUuids().sort()).toEqual(['old', 'split', 'whole']);
    // Of the parts asked for, partly has 3 of 5 and new was never placed, so one remains. The part
    // split is complete too, but nobody asked for it.
    expect(db.respondToGetNestedUuids({ among: ['whole', 'partly', 'new'] })).toEqual(['whole']);
    // Only partly has copies left, 5 less 3. Complete and unknown parts get no key, not a zero.
    expect(db.respondToGetRemainingCopies({ among: ['split', 'partly', 'whole', 'old', 'new'] })).toEqual({
      partly: 2,
    });

    logger.info.mockClear();
    db.respondToSaveNestingRecord({ processId: 'p', sheetNumber: '001', parts: [] });
    expect(logged()).toEqual([]);
  });

  it('stores all parts of a sheet or none', () => {
    // The first part is valid and the second lacks its count: if the first were stored on its own,
    // the list below would not be empty.
    const parts = [{ uuid: 'a', count: 1 }, { uuid: 'b' } as { uuid: string; count: number }];
    expect(() => db.respondToSaveNestingRecord({ processId: 'p', sheetNumber: '1', parts })).toThrow();
    expect(db.respondToGetNestedUuids()).toEqual([]);
  });

  it('finds sheets by day, newest first', () => {
    // The times lie on both edges of the second of March, and two are equal to test the order
    // within one second.
    const days = [
      '2026-03-01 23:59:59',
      '2026-03-02 00:00:00',
      '2026-03-02 23:59:59',
      '2026-03-02 23:59:59',
      '2026-03-03 00:00:00',
    ];
    for (const [index, day] of days.entries()) {
      db.respondToSaveNestingSheetInfo({ processId: 'p', sheetNumber: String(index), totalParts: 4 });
      // Saving takes no time of creation, so it is set afterwards.
      file2.prepare('UPDATE nesting_sheet_info SET created_at = ? WHERE sheet_number = ?').run(day, String(index));
    }
    const sheets = (startDate: string, endDate: string) =>
      db.respondToGetNestingSheetInfoByDate({ startDate, endDate }).map((sheet) => sheet.sheet_number);
    // Sheets 2 and 3 share a time, and the one saved later comes first. Sheets 0 and 4 miss the
    // day by one second.
    expect(sheets('2026-03-02', '2026-03-02')).toEqual(['3', '2', '1']);
    expect(sheets('2026-03-03', '2026-03-02')).toEqual([]);
    expect(logged().at(-1)).toBe(
      '[DBService] 네스팅 시트 정보 저장: process=p, sheet=4, parts=4, groups=0, duration=0ms, productType=',
    );
    expect(() => db.respondToSaveNestingSheetInfo({ sheetNumber: '1' } as never)).toThrow();
  });
});

it('finds the newest order behind a file name', async () => {
  // The apostrophe would break a query put together from text, so it shows that names are passed
  // as values.
  const download = { qk_id: 'q', file_name: "o'brien.pdf", file_path: '/f', nest_unit: 'shape' };
  expect(db.respondToR2DownloadComplete({ ...download, orderCode: 'A1', sheet_cut_line: 'none' })).toEqual({
    ok: true,
  });
  db.respondToR2DownloadComplete({ ...download, orderCode: 'A2', sheet_cut_line: '2' });
  // An empty id is refused, which leaves A2 the newest order for this name.
  expect(db.respondToR2DownloadComplete({ ...download, qk_id: '', orderCode: 'A3' })).toEqual({ ok: false });

  expect(await bus.request('DB.GET_R2_DOWNLOAD_BY_FILE_NAME', { fileName: "o'brien.pdf" })).toMatchObject({
    order_code: 'A2',
    sheet_cut_line: 2,
    nest_unit: 'shape',
    cut_type: '',
  });
  expect(db.respondToGetR2DownloadByFileName({ file_name: '' })).toBeNull();
  // The word none is no number, so the cut line was stored as 0.
  expect(file2.prepareColumn("SELECT sheet_cut_line FROM r2_downloads WHERE order_code = 'A1'").get()).toBe(0);
});

it('brings the file of an earlier version up to date, once', async () => {
  // The start before this test has already logged four lines on this table for a brand-new file.
  // They must not turn up again after the restart.
  expect(logged().filter((line) => line.includes('r2_downloads'))).toHaveLength(4);
  db.respondToInsertAddJobToDB(arrival('a'));
  // Taking out two columns gives the file an older layout while its job stays in place.
  file2.exec('ALTER TABLE jobs DROP COLUMN output_path; ALTER TABLE nesting_records DROP COLUMN requested_count');
  file2.close();
  logger.info.mockClear();

  await startAgain();
  expect(logged()).toEqual([
    '[DBService] 마이그레이션: nesting_records.requested_count 컬럼 추가 완료',
    '[DBService] 마이그레이션: jobs.output_path 컬럼 추가 완료',
  ]);
  // The old row survives, and its added column holds null, not an empty text.
  expect(db.respondToGetJobData({ job_id: 'a' })).toMatchObject({ file_name: 'cat.pdf', output_path: null });

  // A further start finds nothing to add and must log nothing.
  file2.close();
  logger.info.mockClear();
  await startAgain();
  expect(logged()).toEqual([]);
});

describe('a damaged file', () => {
  // From part 100 to part 299: names of equal length, none contained in another, so a search for
  // one finds no other. The many rows spread over several pages.
  const names = Array.from({ length: 200 }, (_, index) => `part ${100 + index}`);

  /** Overwrites a part of the file where the row of a job lies, or its beginning. */
  async function startAfterDamage(at: string | null) {
    for (const name of names) db.respondToInsertAddJobToDB(arrival(name));
    // Moves what the write-ahead log holds into the main file, where the search and the
    // overwriting below can reach it.
    file2.exec('PRAGMA wal_checkpoint(TRUNCATE)');
    file2.close();
    await db.stop();
    const position = at ? readFileSync(file).indexOf(at) : 0;
    const handle = openSync(file, 'r+');
    // Rounds down to the start of a block of 4096 bytes, so position 10000 gives 8192. With no
    // name given the first block goes, and with it the header without which SQLite does not
    // recognise the file.
    writeSync(handle, Buffer.alloc(4096, 'x'), 0, 4096, Math.floor(position / 4096) * 4096);
    closeSync(handle);
    await startService();
  }

  it('is set aside, and every row that can be read is in the new one', async () => {
    await startAfterDamage('part 200');
    const jobs = file2.prepareColumn<[], string>('SELECT job_id FROM jobs').all();
    // The first and last jobs lie away from the damage. More than 150 of 200 must survive, since
    // the lost block takes its neighbours along.
    expect(jobs).toEqual(expect.arrayContaining(['part 100', 'part 299']));
    expect(jobs.length).toBeGreaterThan(150);
    // The rescued database must also take new rows, and the damaged file stays beside it under
    // another name.
    db.respondToInsertAddJobToDB(arrival('new'));
    expect(readdirSync(userDataDir)).toContainEqual(expect.stringMatching(/^moxtrel_qk\.db\.unreadable-\d+$/));
  });

  it('of which nothing can be read gives an empty one', async () => {
    await startAfterDamage(null);
    expect(db.respondToGetJobData({ job_id: 'part 100' })).toBeNull();
  });
});
