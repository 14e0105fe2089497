import { EventEmitter, once } from 'node:events';
import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { runtime } from '../../../node/runtime.ts';
import type { OrderSidecar } from '../../../shared/jobs.ts';
import { config } from '../../../shared/mediator/Config.ts';
import { WebServiceStandIn } from '../../../testing/WebServiceStandIn.ts';
import { serviceRegistry } from '../../base/ServiceRegistry.ts';
import { diesWithin, whileAlive } from '../../nesting/lifeSpan.ts';
import { IntakeCore } from '../IntakeCore.ts';
import { intakeStage } from '../intakeStage.ts';
import { OrderDownloads } from './OrderDownloads.ts';

vi.mock('node:fs/promises', async (original) => {
  return (await import('../../nesting/lifeSpan.ts')).filesWhileAlive(await original());
});
vi.stubGlobal('fetch', whileAlive(fetch));

config.intakeRetryMs = config.reportRetryMs = [1, 1];
config.webStallMs = 2000;

let web: WebServiceStandIn;
let stage: ReturnType<typeof intakeStage>;
let startShop: () => Promise<OrderDownloads>;
let folders: Record<'keyring' | 'sheet' | 'sticker', string>;
let progress: string[];
beforeEach(async () => {
  web = await new WebServiceStandIn().open();
  config.bridgeCheckDownloadUrl = `${web.origin}/bridge/api/check_download/`;
  config.bridgeReceivedUrl = `${web.origin}/bridge/api/received/`;
  stage = intakeStage();
  const { mediator: serviceMediator, logger } = stage.core;
  startShop = async () => {
    const downloads = new OrderDownloads(new IntakeCore({ serviceMediator, logger }));
    await downloads.start();
    return downloads;
  };
  const folder = (name: string) => mkdtempSync(join(runtime().userDataDir, name));
  folders = { keyring: folder('keyring'), sheet: folder('sheet'), sticker: folder('sticker') };
  stage.bus.addObserver('GetQkIdentity', null, () => ({ qk_id: 'shop' }));
  stage.bus.addObserver('GetHotFolder', null, () => ({ hotFolderPath: folders.keyring }));
  stage.bus.addObserver('GetSheetHotFolder', null, () => ({ hotFolderPath: folders.sheet }));
  stage.bus.addObserver('GetStickerHotFolder', null, () => ({ hotFolderPath: folders.sticker }));
  progress = [];
  stage.bus.addObserver('R2DownloadProgress', null, ({ current, total, status }) => {
    progress.push(`${current}/${total} ${status}`);
  });
  await switchOn(
    'nesting_options',
    'sheet_nesting_options',
    'sticker_nesting_options',
    'sticker_sheet_nesting_options',
  );
});
afterEach(async () => {
  await web.close();
  rmSync(join(runtime().userDataDir, 'order-receipts.json'), { force: true });
});

async function switchOn(...keys: string[]) {
  for (const key of keys) await serviceRegistry.get('settings')!.saveSettings(key, { autoDownloadPdf: true });
}

const pdfs = (folder: string) => readdirSync(folder).filter((name) => name.endsWith('.pdf'));
const sidecarOf = (folder: string, name: string): OrderSidecar =>
  JSON.parse(readFileSync(join(folder, `${name}.moxtrel.json`), 'utf8'));
const received = () =>
  web.requests.filter(({ path }) => path.includes('received')).map(({ body }) => body['orderCode']);

test('orders go to the folder of their queue, with what they say of themselves', async () => {
  await serviceRegistry.get('settings')!.saveSettings('sticker_nesting_options', { autoDownloadPdf: false });
  const address = (name: string) => web.serveFile(name, Buffer.from(name));
  web.addOrder(address('A B.pdf'), { qkQueue: ' keyring-irregular', qty: '12', sheetCutLine: '3' });
  web.addOrder(address('~$sheet.pdf'), { qkQueue: 'sticker-sheet', qty: 'many' }); // A watcher leaves such a name alone.
  web.addOrder(address('off.pdf'), { qkQueue: 'sticker-diecut' });
  web.addOrder(address('none.pdf'), { qkQueue: 'constructor' });
  web.addOrder('', { qkQueue: 'keyring-sheet' });
  await (await startShop()).fetchMissed();

  expect(Object.values(folders).map(pdfs)).toEqual([['A B.pdf'], [], ['_$sheet.pdf']]);
  expect(sidecarOf(folders.keyring, 'A B.pdf')).toMatchObject({ order_code: 'order-1', qty: 12, sheet_cut_line: 3 });
  expect(sidecarOf(folders.sticker, '_$sheet.pdf')).toMatchObject({ origin: 'web', nest_unit: 'sheet', qty: 0 });
  expect(received().sort()).toEqual(['order-1', 'order-2']);
  expect(progress).toEqual(['0/2 start', '1/2 downloading', '2/2 downloading', '2/2 complete']);
});

test('a file that waits in the hot folder is not replaced, nor is its record', async () => {
  writeFileSync(join(folders.keyring, 'order.pdf'), 'of the shop');
  const downloads = await startShop();
  const orders = ['a', 'b'].map((text) => {
    const facts = { fileName: 'order.pdf', qty: text === 'a' ? 1 : 2 };
    return web.addOrder(web.serveFile(`${text}/order.pdf`, Buffer.from(text), 'cut'), facts);
  });
  await Promise.all(orders.map((order) => downloads.receive(order)));

  const texts = pdfs(folders.keyring).map((name) => readFileSync(join(folders.keyring, name), 'utf8'));
  expect(texts.sort()).toEqual(['a', 'b', 'of the shop']);
  for (const name of ['order (1).pdf', 'order (2).pdf']) {
    const text = readFileSync(join(folders.keyring, name), 'utf8');
    expect(sidecarOf(folders.keyring, name).qty).toBe(text === 'a' ? 1 : 2);
  }
});

test('a print file that was made anew is not continued on what had come of the old one', async () => {
  const serve = (text: string, ...faults: 'cut'[]) => web.serveFile('a.pdf', Buffer.from(text), ...faults);
  const order = web.addOrder(serve('the old file', 'cut', 'cut', 'cut'));
  const downloads = await startShop();
  await downloads.receive(order);
  expect(pdfs(folders.keyring)).toEqual([]);
  serve('the new file');
  await downloads.receive(order);
  expect(readFileSync(join(folders.keyring, 'a.pdf'), 'utf8')).toBe('the new file');
});

test('an order that the web service can’t be told of does not come twice', async () => {
  const order = web.addOrder(web.serveFile('a.pdf', Buffer.from('a')));
  for (const _ of [1, 2, 3, 4]) web.answerNext('received', 503);
  const downloads = await startShop();
  await Promise.all([downloads.fetchMissed(), downloads.receive({ ...order, qk_id: 'shop' })]);
  await (await startShop()).fetchMissed();
  expect(pdfs(folders.keyring)).toEqual(['a.pdf']);
  expect(received()).toHaveLength(5);

  await downloads.receive({ ...order, qk_id: 'shop' });
  expect(pdfs(folders.keyring)).toHaveLength(2); // Somebody wants it once more.
});

test('orders that were missed come with the next list, each once; those of a queue that is off are logged once', async () => {
  const notCut = () => web.serveFile(`${web.orders.length}.pdf`, Buffer.from('a'));
  await serviceRegistry.get('settings')!.saveSettings('sticker_nesting_options', { autoDownloadPdf: false });
  const off = web.addOrder(notCut(), { qkQueue: 'sticker-diecut' });
  const nameless = web.addOrder(notCut(), { orderCode: undefined });
  const downloads = await startShop();
  await downloads.fetchMissed();
  const missed = web.addOrder(notCut());
  await downloads.fetchMissed();
  expect(pdfs(folders.keyring)).toEqual(['1.pdf', '2.pdf']);
  expect([off, nameless, missed].map((order) => web.isFetched(order))).toEqual([false, false, true]);
  expect(progress.filter((line) => line.endsWith('complete'))).toEqual(['1/1 complete', '1/1 complete']);
  expect(stage.log.filter((line) => line.includes('꺼짐'))).toHaveLength(1);

  await switchOn('sticker_nesting_options');
  await downloads.fetchMissed();
  expect(pdfs(folders.sticker)).toEqual(['0.pdf']);

  web.addOrder(notCut());
  await downloads.fetchMissed();
  expect(pdfs(folders.keyring)).toHaveLength(2); // Nobody has reason to think that there is more.
  downloads.expectMissed();
  await downloads.fetchMissed();
  expect(pdfs(folders.keyring)).toHaveLength(3);
});

test('an order that could not be had, or a list, is asked for again', async () => {
  const unavailable = Array(3).fill('unavailable' as const);
  const order = web.addOrder(web.serveFile('a.pdf', Buffer.from('a'), ...unavailable, ...unavailable));
  web.answerNext('check_download', 200, '<html>Back soon</html>');
  const downloads = await startShop();
  await downloads.fetchMissed();
  await downloads.fetchMissed();
  await downloads.receive({ ...order, qk_id: 'shop' });
  expect(pdfs(folders.keyring)).toEqual([]);
  await downloads.fetchMissed();
  await downloads.fetchMissed();
  expect(pdfs(folders.keyring)).toEqual(['a.pdf']);
  expect(progress.at(-1)).toBe('0/1 complete');
  expect(web.requests.filter(({ path }) => path.includes('check_download'))).toHaveLength(3);
});

test('a list that was made before the web service knew of an order does not bring it again', async () => {
  const order = web.addOrder(web.serveFile('a.pdf', Buffer.from('a')));
  const go = new EventEmitter();
  web.answerNext('received', 200, {}, once(go, 'told'));
  web.answerNext('check_download', 200, { orders: [order] }, once(go, 'listed'));
  const downloads = await startShop();
  const delivery = downloads.receive({ ...order, qk_id: 'shop' });
  await vi.waitFor(() => expect(received()).toHaveLength(1));
  const missed = downloads.fetchMissed();
  await vi.waitFor(() => expect(web.requests).toHaveLength(2));
  go.emit('told');
  await delivery;
  go.emit('listed');
  await missed;
  expect(pdfs(folders.keyring)).toEqual(['a.pdf']);
});

test('an order that the web service names for ever comes once a run, and once more for each time it is pushed again', async () => {
  web.keepsNamingOrders = true;
  const failures = (count: number) => Array(count).fill('unavailable' as const);
  const serve = (...faults: 'unavailable'[]) => web.serveFile('a.pdf', Buffer.from('a'), ...faults);
  const order = { ...web.addOrder(serve()), qk_id: 'shop' };
  for (const _ of [1, 2, 3]) web.answerNext('received', 503);
  await (await startShop()).fetchMissed();
  const downloads = await startShop();
  const comesTo = async (count: number) => {
    for (const _ of [1, 2]) {
      downloads.expectMissed();
      await downloads.fetchMissed();
    }
    expect(pdfs(folders.keyring)).toHaveLength(count);
  };
  await comesTo(1); // The web service has heard of it in this run only.
  expect(received()).toHaveLength(4);

  await downloads.receive(order);
  await comesTo(2);
  serve(...failures(3));
  await downloads.receive(order);
  expect(pdfs(folders.keyring)).toHaveLength(2);
  await comesTo(3);

  const settings = serviceRegistry.get('settings')!;
  await settings.saveSettings('nesting_options', { autoDownloadPdf: false });
  await downloads.receive(order);
  await comesTo(3);
  await switchOn('nesting_options');
  await comesTo(4);
});

test('an order that is wanted again is not taken for the copy of which the web service hears late', async () => {
  const order = { ...web.addOrder(web.serveFile('a.pdf', Buffer.from('a'))), qk_id: 'shop' };
  for (const _ of [1, 2, 3]) web.answerNext('received', 503);
  await (await startShop()).receive(order);
  web.serveFile('a.pdf', Buffer.from('a'), 'unavailable', 'unavailable', 'unavailable');
  await (await startShop()).receive(order);
  expect(pdfs(folders.keyring)).toHaveLength(1);
  await (await startShop()).fetchMissed();
  expect(pdfs(folders.keyring)).toHaveLength(2);
  expect(web.isFetched(order)).toBe(true);
});

test('an order whose line hangs holds up no others', async () => {
  const hanging = web.addOrder(web.serveFile('0.pdf', Buffer.from('a'), 'stalled'));
  for (const name of ['1.pdf', '2.pdf', '3.pdf', '4.pdf']) web.addOrder(web.serveFile(name, Buffer.from('a')));
  const missed = (await startShop()).fetchMissed();
  await vi.waitFor(() => expect(pdfs(folders.keyring)).toHaveLength(4));
  expect(web.isFetched(hanging)).toBe(false);
  await missed;
  expect(pdfs(folders.keyring)).toHaveLength(5);
});

test('an order comes once, whenever the application dies', async () => {
  let deaths = 0;
  for (let died = true; died; deaths += Number(died)) {
    const name = `${deaths}.pdf`;
    web.addOrder(web.serveFile(name, Buffer.from(name)));
    died = await diesWithin(deaths, async () => (await startShop()).fetchMissed());
    await (await startShop()).fetchMissed();
    expect(readdirSync(folders.keyring).sort(), `after ${deaths} steps`).toEqual([name, `${name}.moxtrel.json`]);
    for (const file of readdirSync(folders.keyring)) rmSync(join(folders.keyring, file));
  }
  expect(deaths).toBeGreaterThan(8);
  expect(new Set(received()).size).toBe(deaths + 1);
});
