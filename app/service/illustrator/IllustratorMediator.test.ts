import { afterAll, afterEach, beforeEach, expect, it, vi } from 'vitest';
import { config } from '../../shared/mediator/Config.ts';
import type { DeliveredNesting } from '../../shared/nest/nestingResult.ts';
import { PluginStandIn } from '../../testing/PluginStandIn.ts';
import { ServiceMediator } from '../base/ServiceMediator.ts';
import { serviceRegistry } from '../base/ServiceRegistry.ts';
import { SettingsService } from '../settings/SettingsService.ts';
import { IllustratorMediator } from './IllustratorMediator.ts';

const bus = new ServiceMediator();
const context = { serviceMediator: bus, logger: { log() {}, info() {}, warn: vi.fn(), error() {} } };
const settings = new SettingsService(context);
serviceRegistry.register('settings', settings);
let token = 'access';
bus.addObserver('GetQkIdentity', null, () => ({ qk_id: 'a', token }));

const plugin = await new PluginStandIn().open();
config.cepUrl = plugin.setting;
config.cepReconnectMs = 50;
const illustrator = new IllustratorMediator(context);
bus.setServices({ settings, illustrator });
const raised: [event: string, data: unknown][] = [];
bus.follow((event, data) => raised.push([event, data]));
const states = () => raised.flatMap(([event, data]) => (event === 'IllustratorStatusChanged' ? [data] : []));

const sheet: DeliveredNesting = {
  jobId: 'job',
  processId: 'part',
  hotfolder: '/work',
  totalGroups: 2,
  pdfResult: 0,
  nestedPdfPath: '/out/k_1.pdf',
  cutPdfPath: null,
  pdfLayers: [],
};

beforeEach(async () => {
  await illustrator.start();
  await vi.waitFor(() => expect(illustrator.connected).toBe(true));
  raised.length = 0;
  plugin.received.length = 0;
});
afterEach(() => illustrator.stop());
afterAll(() => plugin.close());

it('follows the plug-in, shows its key each time, and keeps nothing for a plug-in that is away', async () => {
  plugin.accessKeys.length = 0;
  plugin.unplug();
  await vi.waitFor(() => expect(states()).toEqual([{ connected: false }]));
  bus.notification('NestingConfirmed', sheet);
  bus.notification('IllustratorOpenFile', { filePath: '/lost.pdf' });
  await new Promise((resolve) => setTimeout(resolve, 300));
  plugin.plugIn();
  await vi.waitFor(() => expect(plugin.accessKeys).toEqual(['access']));
  expect(states()).toEqual([{ connected: false }, { connected: true }]);
  bus.notification('IllustratorOpenFile', { filePath: '/kept.pdf' });
  await vi.waitFor(() => expect(plugin.received).toEqual([{ type: 'QK_OPEN_FILE', filePath: '/kept.pdf' }]));

  // A first start: the key comes after the plug-in, and is shown once.
  token = '';
  plugin.disconnect();
  await vi.waitFor(() => expect(states()).toHaveLength(4));
  for (const given of ['first', 'second']) bus.notification('ServerToClientStatus', { token: given });
  bus.notification('IllustratorOpenFile', { filePath: '/then.pdf' });
  await vi.waitFor(() => expect(plugin.received).toHaveLength(2));
  expect(plugin.accessKeys).toEqual(['access', 'first']);
  expect(plugin.clientCount).toBe(1);
});

it('opens a finished sheet with the layers and colours of its own product, as they are saved now', async () => {
  const layers = [{ name: 'Cut', fixed: true }];
  await settings.saveSettings('nesting_options', {
    layers,
    spotC: 50,
    cutlineWidth: 0.3,
    cutlineNames: ['knife', 'k2'],
  });
  // Another product comes onto the screen.
  await settings.saveSettings('sticker_nesting_options', { spotM: 10, whiteUnderEnabled: true });
  bus.notification('NestingConfirmed', sheet);
  await vi.waitFor(() => expect(plugin.received).toHaveLength(1));
  expect(plugin.received[0]).toEqual({
    type: 'QK_NEST_RESULT',
    hotfolder: '/work',
    processId: 'part',
    nestedPdfPath: '/out/k_1.pdf',
    pdfResult: 0,
    filePath: '/out/k_1.pdf',
    jobId: 'job',
    totalGroups: 2,
    layers,
    pdfLayers: null,
    cutPdfPath: null,
    spotColorOption: {
      enabled: true,
      layerName: 'knife',
      layerNames: ['knife', 'k2'],
      spotName: 'CutContour',
      cmykValues: '0.5,0,0,0',
      tint: 1,
      cutlineWidthMode: 'original',
      renderMode: 'stroke',
    },
    whiteUnderOption: { enabled: false, size: 7, spotName: 'Spot1', overprint: true },
  });
});

it('opens stickers with the names of their cut lines', async () => {
  bus.addObserver('GetJobData', null, ({ job_id }) => ({ output_path: `/${job_id}.ai` }) as never);
  await settings.saveSettings('sticker_nesting_options', {
    layers: [
      { name: 'Marks', fixed: true },
      { name: ' Die ', fixed: false },
    ],
    overPrint: false,
    spotColorEnabled: true,
  });
  const cut = {
    layers: [
      { name: 'Marks', fixed: true },
      { name: 'Die', fixed: false },
      { name: 'PerfCutContour', fixed: false },
    ],
    overPrint: false,
    spotColorOption: { enabled: true, dieCutSpotName: 'Die', kissCutSpotName: 'PerfCutContour' },
  };
  bus.notification('NestingStickerConfirmed', sheet);
  await vi.waitFor(() =>
    expect(plugin.heard('QK_STICKER_NESTING_OPEN_FILE')).toMatchObject([{ filePath: '/out/k_1.pdf', ...cut }]),
  );
  bus.notification('StickerIllustratorPreview', { aiPath: '/raw.ai', jobId: 'j1' });
  await vi.waitFor(() =>
    expect(plugin.heard('QK_STICKER_OPEN_FILE')).toEqual([
      { type: 'QK_STICKER_OPEN_FILE', filePath: '/j1.ai', ...cut },
    ]),
  );

  // Never saved.
  bus.notification('StickerSheetIllustratorOpen', { pdfPath: '/one.pdf', uuid: 'u' });
  await vi.waitFor(() => expect(plugin.heard('QK_STICKER_SHEET_OPEN_FILE')).toHaveLength(1));
  expect(plugin.heard('QK_STICKER_SHEET_OPEN_FILE')[0]).toEqual({
    type: 'QK_STICKER_SHEET_OPEN_FILE',
    filePath: '/one.pdf',
    layers: [],
    overPrint: true,
    spotColorOption: { enabled: false, dieCutSpotName: 'CutContour', kissCutSpotName: 'PerfCutContour' },
    registerMarkEnabled: true,
    cutlineOption: { cutlineWidth: 0.1, cutlineOffset: 3, kissCutEnabled: false, kissCutWidth: 0.1, kissCutOffset: 2 },
    uuid: 'u',
    fileName: '',
  });
});

it('has files prepared and tells how far that is; a plug-in raises no other event', async () => {
  await settings.saveSettings('preprocess_options', { outputPath: '/prepared', layer1: 'Art' });
  bus.notification('IllustratorPreprocess', { filePaths: [] });
  plugin.send({ type: 'NestingCompleteConfirmed' });
  plugin.sendTheOldWay({ type: 'SERVER.TOKEN_VALID', token: 'stolen' });
  plugin.sendTheOldWay({ type: 'QK_FILE_OPENED' });
  const files = [{ filePath: '/a.ai', fileName: 'a.ai' }];
  bus.notification('IllustratorPreprocess', { filePaths: ['/a.ai'], files });
  await vi.waitFor(() => expect(raised.map(([event]) => event)).toContain('IllustratorPreprocessComplete'));
  expect(plugin.received).toMatchObject([
    { filePaths: ['/a.ai'], files, options: { outputPath: '/prepared', layer1: 'Art', layer2: '', layers: [] } },
  ]);
  const ours = ['IllustratorMessage', 'IllustratorPreprocess'];
  expect(raised.map(([event]) => event).filter((event) => !ours.includes(event))).toEqual([
    'QK_FILE_OPENED',
    'IllustratorPreprocessFileStatus',
    'IllustratorPreprocessStart',
    'IllustratorPreprocessGroupProgress',
    'IllustratorPreprocessGroupProgress',
    'IllustratorPreprocessComplete',
  ]);
  await vi.waitFor(() => expect(raised.filter(([event]) => event === 'IllustratorMessage')).toHaveLength(8));
});
