import { existsSync, mkdirSync, writeFileSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { beforeEach, expect, it, vi } from 'vitest';
import { sampleProfile } from '../../../engine/testing/sampleProfile.ts';
import { ACCESS_TIMEOUT_MS } from '../../node/askFolder.ts';
import { runtime } from '../../node/runtime.ts';
import { t } from '../../shared/i18n/i18n.ts';
import type { NestedPartCount, Payload } from '../../shared/mediator/events.ts';
import type { NestItem } from '../../shared/nest/groupedItems.ts';
import { ServiceMediator } from '../base/ServiceMediator.ts';
import { serviceRegistry } from '../base/ServiceRegistry.ts';
import type { EngineStep } from '../engine/runEngine.ts';
import { sha256Hex } from '../icc/iccProfile.ts';
import { SettingsService } from '../settings/SettingsService.ts';
import { workFolderPath } from '../settings/workFolders.ts';
import { sendOnItsWay } from './acceptedSheets.ts';
import { flattenedSvgPath } from './groupOrder.ts';
import type { placeInThread } from './jobThread.ts';
import { NestingService } from './NestingService.ts';
import type { PlacedSheet } from './placeSheet.ts';
import type { PlacedPart } from './records.ts';
import { runFolderPath, withRunFolder } from './runFolder.ts';

vi.spyOn(console, 'error').mockImplementation(() => {});
vi.spyOn(console, 'log').mockImplementation(() => {});

/** What the engine was asked for. */
const asked: EngineStep['payload'][] = [];
vi.mock('../engine/runEngine.ts', () => ({
  runEngine: async ({ payload }: EngineStep) => {
    asked.push(payload);
    return {};
  },
}));

type Place = typeof placeInThread;
const placed: PlacedPart = { uuid: '', polygon: [], x: 0, y: 0, rotation: 0 };
const sheet: PlacedSheet = {
  groupResults: [{ groupIndex: 0, groupKey: 'Group_0', resultSvg: '', placement: { polygons: [placed] } }],
  leftOver: [],
  finalSvg: null,
  nestingYield: 0,
};

let place: ReturnType<typeof vi.fn<Place>>;
let nesting: NestingService;
let events: [name: string, data: object][];
beforeEach(() => {
  const bus = new ServiceMediator();
  const context = { serviceMediator: bus };
  place = vi.fn<Place>(async () => sheet);
  nesting = new NestingService(context, place);
  bus.setServices({ nesting });
  serviceRegistry.register('settings', new SettingsService(context));
  events = [];
  for (const name of ['NestingComplete', 'NestingError', 'NestingProgress'] as const) {
    bus.addObserver(name, null, (data: object) => events.push([name, data]));
  }
});

/** Without a uuid a part has no folder, and its job needs no engine. */
const part = (quantity: number, uuid = ''): NestItem => ({ uuid, quantity, folderPath: '', fileName: '' });
const start = (order: Partial<Payload<'StartNesting'>> = {}) =>
  nesting.respondToStartNesting({ groupedItems: { Group_0: [part(1)] }, ...order });

it('runs one job at a time, and a refused start changes nothing', async () => {
  let end = () => {};
  place.mockImplementation(() => new Promise((resolve) => (end = () => resolve(sheet))));
  const first = start({ jobId: 'first' });
  await expect(start({ jobId: 'second' })).rejects.toThrow('Nesting already in progress');
  await expect(nesting.respondToSimulateRotations({ items: [part(1)] })).rejects.toThrow('already in progress');
  await vi.waitFor(() => expect(place).toHaveBeenCalledOnce());
  expect(nesting.respondToGetNestingStatus()).toMatchObject({ isNesting: true, currentJob: { jobId: 'first' } });
  end();
  await first;
  expect(events).toEqual([
    ['NestingError', { jobId: 'second', error: 'Nesting already in progress' }],
    ['NestingComplete', expect.objectContaining({ jobId: 'first', totalGroups: 1, pdfResult: null })],
  ]);
  expect(nesting.respondToGetNestingStatus().isNesting).toBe(false);
});

it('tells a page that was loaded in between how the job stands, until the user has answered', async () => {
  place.mockImplementation(async (_job, { progress }) => {
    progress({ groupIndex: 0, stage: 'loading_polygons' });
    nesting.respondToTellNestingAgain();
    return sheet;
  });
  await start({ jobId: 'first' });
  nesting.respondToTellNestingAgain();
  nesting.respondToNestingCompleteConfirmed();
  nesting.respondToTellNestingAgain();
  await vi.waitFor(() => expect(events.length).toBeGreaterThan(3));
  expect(events.map(([name]) => name)).toEqual([
    'NestingProgress',
    'NestingProgress',
    'NestingComplete',
    'NestingComplete',
  ]);
});

it('stays busy after a stop until the job has ended', async () => {
  place.mockImplementation((_job, _listener, signal) => {
    return new Promise((_, reject) =>
      signal.addEventListener('abort', () => setTimeout(() => reject(signal.reason), 20)),
    );
  });
  const stopped = start({ jobId: 'first' });
  await vi.waitFor(() => expect(place).toHaveBeenCalledOnce());
  nesting.respondToStopNesting();
  await expect(start()).rejects.toThrow('already in progress');
  await expect(stopped).rejects.toThrow('Nesting stopped');
  place.mockImplementation(async () => sheet);
  await start({ jobId: 'next' });
  expect(events.at(-1)).toEqual(['NestingComplete', expect.objectContaining({ jobId: 'next' })]);
});

it('says at the end that nothing fits, or that parts have no outline yet', async () => {
  const item = { ...part(1, 'large'), folderPath: join(runtime().userDataDir, 'large') };
  place.mockResolvedValue({ ...sheet, groupResults: [] });
  await expect(start({ groupedItems: { A: [item] } })).rejects.toThrow('No part was placed');
  mkdirSync(dirname(flattenedSvgPath(item)), { recursive: true });
  writeFileSync(flattenedSvgPath(item), '<svg/>');
  await expect(start({ groupedItems: { A: [item] } })).rejects.toThrow('No part was placed');
  expect(events).toEqual(
    (['nesting.notPrepared', 'nesting.nothingPlaced'] as const).map((key) => [
      'NestingError',
      expect.objectContaining({ userMessage: t(key) }),
    ]),
  );
});

it('says that there is no sheet, also when that was not foreseen', async () => {
  place.mockRejectedValueOnce(new Error('ENOSPC: no space left on device, write'));
  await expect(start()).rejects.toThrow('ENOSPC');
  expect(events).toEqual([['NestingError', expect.objectContaining({ userMessage: expect.any(String) })]]);
});

it('says nothing about a job without groups', async () => {
  await start({ groupedItems: {} });
  expect([events, place.mock.calls]).toEqual([[], []]);
});

it('places the highest copies first and single parts last', async () => {
  const withHeight = (quantity: number, uuid: string, height: number) => {
    const item = { ...part(quantity, uuid), folderPath: join(runtime().userDataDir, uuid) };
    mkdirSync(dirname(flattenedSvgPath(item)), { recursive: true });
    writeFileSync(flattenedSvgPath(item), `<svg><cutlineBBox width="9" height="${height}"/></svg>`);
    return [item];
  };
  const groupedItems = {
    A: withHeight(3, 'a', 50),
    B: [part(1), part(1)],
    C: withHeight(2, 'c', 80),
    D: [part(5)],
    E: withHeight(2, 'e', 50),
  };
  place.mockRejectedValue(new Error('enough'));
  await expect(start({ groupedItems, config: { spacing: 7 } })).rejects.toThrow('enough');
  const [job] = place.mock.calls[0]!;
  expect(job.groupKeys).toEqual(['C', 'A', 'E', 'D', 'B']);
  expect(job.config).toMatchObject({ spacing: 7, sheetWidth: expect.closeTo(170.0787, 4) });
  expect(job.output).toEqual({ uuid: 'c', folder: runFolderPath(workFolderPath('hotfolder'), 'c') });
});

it('begins with an empty folder, and leaves that of a sheet alone that is still being delivered', async () => {
  const folder = runFolderPath(workFolderPath('hotfolderSticker'), 'first');
  mkdirSync(folder, { recursive: true });
  writeFileSync(join(folder, 'nested.pdf'), 'of another job');
  let deliver = () => {};
  const delivery = withRunFolder(folder, () => new Promise<void>((resolve) => (deliver = resolve)));
  place.mockRejectedValue(new Error('enough'));
  const nest = () => start({ productType: 'Sticker', groupedItems: { Group_0: [part(2, 'first')] } });
  await expect(nest()).rejects.toThrow('enough');
  expect(existsSync(join(folder, 'nested.pdf'))).toBe(true);
  deliver();
  await delivery;
  await expect(nest()).rejects.toThrow('enough');
  expect(existsSync(folder)).toBe(false);
  const folders = place.mock.calls.map(([{ output }]) => output);
  expect(folders).toEqual([
    { uuid: 'first_2', folder: `${folder}_2` },
    { uuid: 'first', folder },
  ]);
});

const partsLeft = (left: Record<string, number>) =>
  Object.entries(left).map(([uuid, remaining]) => ({ uuid, remaining }) as NestedPartCount);

it('leaves out the copies of a sheet that was just accepted, which the window still offers', async () => {
  const accept = (left: Record<string, number>) => {
    const parts = partsLeft(left);
    void sendOnItsWay(Promise.resolve(parts), new Promise((resolve) => setTimeout(() => resolve(parts), 20)));
  };
  place.mockRejectedValue(new Error('enough'));
  const groupedItems = { A: [part(5, 'a')], B: [part(1, 'b'), part(1, 'c')], C: [part(3, 'd')] };
  accept({ a: 2, b: 0, d: 0 });
  await expect(start({ groupedItems })).rejects.toThrow('enough');
  expect(place.mock.calls[0]![0].groupedItems).toEqual({ A: [part(2, 'a')], B: [part(1, 'c')] });
  accept({ a: 0 });
  await expect(start({ groupedItems: { A: [part(5, 'a')] } })).rejects.toThrow('accepted');
  expect(place).toHaveBeenCalledOnce();
});

it('nests the other parts while an accepted sheet waits for a share that does not answer', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  let fail = () => {};
  const delivery = new Promise<NestedPartCount[]>((resolve) => (fail = () => resolve([])));
  const sheetIsGone = sendOnItsWay(Promise.resolve(partsLeft({ a: 2 })), delivery);
  place.mockRejectedValue(new Error('enough'));
  const groupedItems = { A: [part(5, 'a')], B: [part(3, 'b')] };
  const job = start({ groupedItems }).catch(() => {});
  await vi.advanceTimersByTimeAsync(ACCESS_TIMEOUT_MS);
  vi.useRealTimers();
  await job;
  // The sheet may never arrive: then all five copies are wanted again.
  expect(place.mock.calls[0]![0].groupedItems).toEqual({ B: [part(3, 'b')] });
  fail();
  await sheetIsGone;
  await expect(start({ groupedItems })).rejects.toThrow('enough');
  expect(place.mock.calls[1]![0].groupedItems).toEqual(groupedItems);
});

it('asks for the output profile before it places anything', async () => {
  await serviceRegistry.get('settings')!.saveSettings('nesting_options', { cutMode: 'qk', iccPath: null });
  await expect(start()).rejects.toThrow('none');
  expect(events).toEqual([['NestingError', expect.objectContaining({ userMessage: expect.any(String) })]]);
  expect(place).not.toHaveBeenCalled();
  await start({ productType: 'sticker' });
  expect(place).toHaveBeenCalledOnce();
});

it.each<[string, object | null]>([
  ['saved', { width: 450, gap: 3, registerMarkType: 'circle', cutlineNames: ['Knife'], dieCutSpotName: 'Die' }],
  ['the usual ones, never saved', null],
])('makes every sheet by the settings of its own product, whichever screen is open: %s', async (_case, stickers) => {
  const profile = { iccPath: join(runtime().userDataDir, 'press.icc'), iccSha256: sha256Hex(sampleProfile()) };
  writeFileSync(profile.iccPath, sampleProfile());
  let settings = serviceRegistry.get('settings')!;
  const open = (productType: 'keyring' | 'sticker') => settings.respondToSwitchNestingConfig({ productType });
  const sheetOf = async (productType: string) => {
    asked.length = 0;
    await start({ productType, groupedItems: { A: [part(2, 'a')] } });
    const [{ config, nestOptions }] = place.mock.lastCall!;
    return { config, nestOptions, asked: asked.filter(({ type }) => type !== 'pdf_thumb') };
  };
  await rm(join(runtime().userDataDir, 'settings'), { recursive: true, force: true });
  if (stickers) await settings.saveSettings('sticker_nesting_options', { ...stickers, ...profile });
  await open('sticker');
  const own = await sheetOf('sticker');
  expect(own.asked.map(({ type }) => type)).toEqual(['creating_nest_pdf', 'add_spot_color', 'sticker_production_pdf']);

  await settings.saveSettings('nesting_options', { width: 300, gap: 9, registerMark: 8, cutlineNames: ['Laser'] });
  await open('sticker');
  place.mockImplementation(async () => {
    await open('keyring');
    return sheet;
  });
  expect(await sheetOf('sticker')).toEqual(own);
  expect(await sheetOf('sticker')).toEqual(own);
  expect(await sheetOf('keyring')).toMatchObject({ nestOptions: { nestWidth: 300, gap: 9, registerMark: 8 } });
  expect(await sheetOf('sticker')).toEqual(own);

  settings = new SettingsService({ serviceMediator: new ServiceMediator() });
  serviceRegistry.register('settings', settings);
  await settings.start();
  expect(await sheetOf('sticker')).toEqual(own);
});
