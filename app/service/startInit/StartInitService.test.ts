/*
 * Runs StartInitService on real files in the user data folder, with a fresh mediator whose
 * observers answer for the settings and the job data. A test lays out job folders, sets the rows
 * and nested ids to be handed back, then calls the service directly or sends a notification and
 * collects the lists that come back. The second group covers the start: answering an early request
 * again, clearing old nesting runs and filling the shared config.
 */
import { existsSync, mkdirSync, readdirSync, rmSync, utimesSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { beforeEach, describe, expect, it, vi } from 'vitest';
import { runtime } from '../../node/runtime.ts';
import type { JobRow, QueuedList, SheetJobRow } from '../../shared/jobs.ts';
import { config } from '../../shared/mediator/Config.ts';
import { MOST_COPIES } from '../../shared/nest/mostCopies.ts';
import { ServiceMediator } from '../base/ServiceMediator.ts';
import { serviceRegistry } from '../base/ServiceRegistry.ts';
import type { SheetDBService } from '../database/SheetDBService.ts';
import { StartInitService } from './StartInitService.ts';

const { userDataDir } = runtime();
const logger = { log: vi.fn(), info: vi.fn(), warn: vi.fn(), error: vi.fn() };

let bus: ServiceMediator;
let startInit: StartInitService;
let jobRows: Record<string, Partial<JobRow>>;
let nested: string[];

// Observers belong to the mediator, so a new one drops whatever the previous test added. The user
// data folder itself stays and only its contents go.
beforeEach(() => {
  for (const name of readdirSync(userDataDir)) rmSync(join(userDataDir, name), { recursive: true });
  vi.clearAllMocks();
  bus = new ServiceMediator();
  startInit = new StartInitService({ serviceMediator: bus, logger });
  bus.setServices({ startInit });
  jobRows = {};
  nested = [];
  bus.addObserver('GetHotFolder', null, () => ({ hotFolderPath: '/drop' }));
  bus.addObserver('GetStickerHotFolder', null, () => ({ hotFolderPath: '/stickers' }));
  // Looks the row up at the time of the call, so a test can assign jobRows after this set-up. The
  // same holds for the nested ids below.
  bus.addObserver('GetJobData', null, ({ job_id }) => (jobRows[job_id] as JobRow) ?? null);
  bus.addObserver('GetNestedUuids', null, () => nested);
});

function write(...files: string[]) {
  for (const file of files) {
    const path = join(userDataDir, file);
    mkdirSync(dirname(path), { recursive: true });
    // Tickets carry the unusable quantity "0", and every other file the same padded text, even
    // those named as PDFs or pictures. The spaces matter for the .failed marker, whose reason is
    // expected back trimmed.
    writeFileSync(path, file.endsWith('.json') ? '{"original_name":"cat.pdf","qty":"0"}' : ' ERR_PDF \n');
  }
}

const job = (kind: string, id: string, ...files: string[]) =>
  write(...files.map((file) => `${kind}/queued/${id}/${file}`));

describe('lists of waiting parts', () => {
  it('shows keyring parts that have or will never have a thumbnail', async () => {
    const pdf = ['ticket.json', 'original.pdf'];
    job(
      'hotfolder',
      'ready',
      ...pdf,
      'derived/thumbs/ready.png',
      'derived/svg/ready.svg',
      'derived/svg/ready_flattened.svg',
    );
    // Neither a thumbnail nor a .failed marker, so this part is still on its way and must not be
    // in the list.
    job('hotfolder', 'young', ...pdf);
    // The marker says that no thumbnail will ever come: the part is listed as failed, with the
    // marker's text as the reason.
    job('hotfolder', 'broken', ...pdf, 'derived/thumbs/broken.failed');
    // Its row says 'fail' with an empty options_json, so a fixed text has to serve as the reason.
    // The row's file_name also wins over the name in the ticket.
    job('hotfolder', 'no-cutline', ...pdf, 'derived/thumbs/no-cutline.png');
    // Has a thumbnail but no SVG files, hence not ready. Its options_json is filled, yet gives no
    // fail_reason because the status is not a failure.
    job('hotfolder', 'traced', ...pdf, 'derived/thumbs/traced.png');
    job('hotfolder', 'no-ticket', 'original.pdf', 'derived/thumbs/no-ticket.png');
    // Complete enough to be listed, and left out only because its id is among the nested ones.
    job('hotfolder', 'nested', ...pdf, 'derived/thumbs/nested.png');
    nested = ['nested'];
    jobRows = {
      'no-cutline': { verify_status: 'fail', options_json: '', file_name: 'named.pdf' },
      traced: { verify_status: 'auto_cutline', options_json: 'CUTLINE_FROM_IMAGE_AREA' },
    };

    const rows = await startInit.getQueuedThumb();
    const shown = Object.fromEntries(
      rows.map((row) => [row.job_id, [row.file_name, row.ready, row.verify_status, row.fail_reason]]),
    );
    expect(shown).toEqual({
      ready: ['cat.pdf', true, undefined, undefined],
      broken: ['cat.pdf', false, 'fail', 'ERR_PDF'],
      'no-cutline': ['named.pdf', false, 'fail', '변환 실패'],
      traced: ['cat.pdf', false, 'auto_cutline', undefined],
    });
    // The ticket's "0" counts as one copy, and a ticket without an origin as 'local'.
    expect(rows.find((row) => row.job_id === 'ready')).toMatchObject({ qty: 1, origin: 'local', order: null });
    // Newest first: the times are compared with a copy of themselves sorted in descending order.
    expect(rows.map((row) => row._createdAt)).toEqual(rows.map((row) => row._createdAt).sort((a, b) => b - a));
  });

  it('tells what was ordered, within reason, and what was typed since', async () => {
    job('hotfolderSticker', 'order', 'original.pdf');
    const ticket = { original_name: 'cat.pdf', origin: 'web', qty: 1e9, typed_qty: 7 };
    // Written after job(), which makes the folder, because write() gives every ticket the same
    // contents. The ordered 1e9 is cut to MOST_COPIES, while the typed 7 comes through unchanged.
    writeFileSync(join(userDataDir, 'hotfolderSticker/queued/order/ticket.json'), JSON.stringify(ticket));
    expect(await startInit.getStickerQueuedThumb()).toMatchObject([{ qty: MOST_COPIES, typed_qty: 7 }]);
  });

  it('shows sticker parts at once, and images that failed before they got a PDF', async () => {
    // Unlike in the keyring list, a part without a thumbnail is shown here, with thumb_exists
    // false.
    job('hotfolderSticker', 'young', 'ticket.json', 'original.pdf');
    job('hotfolderSticker', 'coarse', 'ticket.json', 'original.pdf', 'derived/thumbs/coarse.png');
    // An image with no PDF and no failed row is not listed; the next one differs only in its row.
    job('hotfolderSticker', 'image', 'ticket.json', 'cat.png');
    job('hotfolderSticker', 'failed-image', 'ticket.json', 'cat.png');
    // For a dpi_warning the options_json is passed on as the reason too. 'deleted-image' has a row
    // but no folder, so it must not appear.
    jobRows = {
      coarse: { verify_status: 'dpi_warning', options_json: '72 dpi' },
      'failed-image': { verify_status: 'fail', options_json: 'ERR_REMBG' },
      'deleted-image': { verify_status: 'fail', options_json: 'ERR_REMBG' },
    };
    const rows = await startInit.getStickerQueuedThumb();
    const shown = Object.fromEntries(
      rows.map((row) => [row.job_id, [row.thumb_exists, row.verify_status, row.fail_reason]]),
    );
    expect(shown).toEqual({
      young: [false, undefined, undefined],
      coarse: [true, 'dpi_warning', '72 dpi'],
      'failed-image': [false, 'fail', 'ERR_REMBG'],
    });
  });

  it('tells of pictures that are still being made stickers', async () => {
    // Both folders hold a picture and no PDF, and differ in source_type. Only the one marked
    // 'image' counts as arriving; 'half-moved' belongs in neither list.
    for (const [id, source_type] of [
      ['photo', 'image'],
      ['half-moved', 'pdf'],
    ]) {
      job('hotfolderSticker', id!, 'cat.png');
      const ticket = JSON.stringify({ original_name: `${id}.png`, source_type });
      writeFileSync(join(userDataDir, `hotfolderSticker/queued/${id}/ticket.json`), ticket);
    }
    const lists: QueuedList[] = [];
    bus.addObserver('ReceiveStickerQueuedList', null, (list) => lists.push(list));
    bus.notification('HOTFOLDER.GET_STICKER_QUEUED_LIST', {});
    await vi.waitFor(() => expect(lists).toHaveLength(1));
    expect(lists[0]).toMatchObject({ queuedFolders: [], arriving: [{ file_name: 'photo.png', ready: false }] });
  });

  it('answers requests with the event they name, and stays silent when the hot folder is unknown', async () => {
    job('hotfolder', 'a', 'ticket.json', 'original.pdf', 'derived/thumbs/a.png');
    const lists: QueuedList[] = [];
    bus.addObserver('ReceiveQueuedList', null, (list) => lists.push(list));
    job('hotfolder', 'young', 'ticket.json', 'original.pdf');
    bus.notification('HOTFOLDER.GET_QUEUED_LIST', {});
    // Follows the first request at once, so both get one answer, which carries the flag that only
    // this one set.
    bus.notification('HOTFOLDER.GET_QUEUED_LIST', { receive: 'HOTFOLDER.RECEIVE_QUEUED_LIST', thumbsComplete: true });
    await vi.waitFor(() => expect(lists).toHaveLength(1));
    expect(lists[0]).toMatchObject({
      queuedFolders: [{ job_id: 'a' }],
      arriving: [{ job_id: 'young', ready: false }],
      thumbsComplete: true,
      svgConvertComplete: false,
    });

    vi.spyOn(console, 'error').mockImplementation(() => {});
    const failing = () => Promise.reject(new Error('damaged'));
    // The 1 puts these ahead of the observers from the set-up, and the 2 further down goes ahead
    // of these in turn.
    bus.addObserver('GetHotFolder', null, failing, 1);
    bus.addObserver('GetStickerHotFolder', null, failing, 1);
    // A failure to read the setting reaches the caller of the keyring list, whereas the sticker
    // list comes back empty.
    await expect(startInit.getQueuedThumb()).rejects.toThrow('damaged');
    expect(await startInit.getStickerQueuedThumb()).toEqual([]);
    bus.addObserver('GetHotFolder', null, () => ({ hotFolderPath: '' }), 2);
    expect(await startInit.getQueuedThumb()).toEqual([]);
  });

  it('passes the sheet list on, empty when it cannot be read', async () => {
    const lists: SheetJobRow[][] = [];
    bus.addObserver('ReceiveSheetQueuedList', null, ({ queuedJobs }) => lists.push(queuedJobs));
    const getQueuedJobs = vi.fn(() => [{ job_id: 's' } as SheetJobRow]);
    serviceRegistry.register('sheetdb', { getQueuedJobs } as Partial<SheetDBService> as SheetDBService);
    const ask = () => startInit.respondToGetSheetQueuedList({ receive: 'HOTFOLDER.RECEIVE_SHEET_QUEUED_LIST' });
    // Not awaited, so the job reaches the first list only if the rows are read during the call,
    // before the mock is changed to throw.
    ask();
    getQueuedJobs.mockImplementation(() => {
      throw new Error('closed');
    });
    ask();
    await vi.waitFor(() => expect(lists).toEqual([[{ job_id: 's' }], []]));
  });
});

describe('the start', () => {
  it('answers a window again that asked for its list before the databases were open', async () => {
    job('hotfolder', 'a', 'ticket.json', 'original.pdf', 'derived/thumbs/a.png');
    vi.spyOn(console, 'error').mockImplementation(() => {});
    // Makes the job data fail as if the database were closed. The returned function removes this
    // observer again, which brings back the one from the set-up.
    const closed = bus.addObserver('GetJobData', null, () => Promise.reject(new Error('closed')), 1);
    const lengths: number[] = [];
    bus.addObserver('ReceiveQueuedList', null, ({ queuedFolders }) => lengths.push(queuedFolders.length));
    bus.notification('HOTFOLDER.GET_QUEUED_LIST', {});
    await vi.waitFor(() => expect(lengths).toEqual([0]));
    closed();
    // No second request is sent: the list with one part has to come from the start itself.
    await startInit.start();
    await vi.waitFor(() => expect(lengths).toEqual([0, 1]));
  });

  it('removes the runs of earlier starts and nothing else', async () => {
    const nesting = 'hotfolder/processing/nesting';
    write(`${nesting}/old-run/nested.pdf`, `${nesting}/new-run/nested.pdf`, `${nesting}/stray.txt`);
    write('hotfolderSticker/processing/nesting/old-run/nested.pdf', 'hotfolderSheet/processing/nesting/run/nested.pdf');
    for (const kind of ['hotfolder', 'hotfolderSticker']) {
      // Sets the folder's times to one second after the epoch. This has to follow the writes,
      // since adding a file to a folder renews its modification time.
      utimesSync(join(userDataDir, kind, 'processing/nesting/old-run'), 1, 1);
    }
    job('hotfolder', 'part10', 'ticket.json');
    // Expected before 'part10', although a comparison that ignores case and goes character by
    // character would put the 1 before the 9.
    job('hotfolder', 'Part9', 'ticket.json');

    await startInit.init();
    expect(readdirSync(join(userDataDir, nesting)).sort()).toEqual(['new-run', 'stray.txt']);
    expect(readdirSync(join(userDataDir, 'hotfolderSticker/processing/nesting'))).toEqual([]);
    expect(existsSync(join(userDataDir, 'hotfolderSheet/processing/nesting/run'))).toBe(true);
    // Nothing was written for this kind, so its six folders, as many as workSubFolders names, were
    // made by init.
    expect(readdirSync(join(userDataDir, 'hotfolderStickerSheet'))).toHaveLength(6);
    expect([config.hotfolder, config.queuedFolders]).toEqual(['/drop', ['Part9', 'part10']]);
  });

  it('has nothing to say when there is nothing to clear', async () => {
    bus.addObserver('GetHotFolder', null, () => null, 1);
    await startInit.init();
    // The config is shared between tests, so a path and folder names left by an earlier one must
    // be overwritten, not just left alone.
    expect([config.hotfolder, config.queuedFolders]).toEqual(['', []]);
    expect(logger.warn).not.toHaveBeenCalled();
  });
});
