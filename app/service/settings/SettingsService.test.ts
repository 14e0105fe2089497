/*
 * Runs the settings service against real files, emptying the user data folder and making a new
 * mediator and service before each test. Several tests read or damage the files directly, to see
 * what is on disk apart from what the service answers. `config` and `serviceRegistry` are shared
 * by the whole module and are not reset, so a test has to set up the options it relies on.
 */
import { existsSync } from 'node:fs';
import { mkdir, readdir, readFile, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { beforeEach, describe, expect, it, vi } from 'vitest';
import { runtime } from '../../node/runtime.ts';
import { config } from '../../shared/mediator/Config.ts';
import { defaultNestOptions } from '../../shared/mediator/defaultOptions.ts';
import { ServiceMediator } from '../base/ServiceMediator.ts';
import { serviceRegistry } from '../base/ServiceRegistry.ts';
import { optionsOfProduct } from './optionsOfProduct.ts';
import { SettingsService } from './SettingsService.ts';

/**
 * Everything in this folder is deleted before each test, so it must be one that holds nothing else
 * of value. The folder itself has to exist, or `readdir` rejects.
 */
const { userDataDir } = runtime();
const settingsDir = join(userDataDir, 'settings');
const logger = { log: vi.fn(), info: vi.fn(), warn: vi.fn(), error: vi.fn() };

let bus: ServiceMediator;
let settings: SettingsService;

beforeEach(async () => {
  for (const name of await readdir(userDataDir)) await rm(join(userDataDir, name), { recursive: true });
  bus = new ServiceMediator();
  settings = new SettingsService({ serviceMediator: bus, logger });
  bus.setServices({ settings });
});

describe('settings', () => {
  it('keeps records whole, the last of several saves at once winning', async () => {
    expect(await settings.loadSettings('language')).toBeNull();
    // @ts-expect-error a misspelt key does not compile
    expect(await settings.loadSettings('langage')).toBeNull();
    const record = { lang: '' };
    // All three calls pass the same object, changed between them, so the record is also put to the
    // test while its saves are still under way.
    await Promise.all(
      ['en', 'ko', 'ja'].map((lang) => settings.saveSettings('language', Object.assign(record, { lang }))),
    );
    // Fails if the service keeps the caller's object and answers with it instead of with what was
    // saved.
    record.lang = 'changed after the save';
    expect(await settings.loadSettings('language')).toEqual({ lang: 'ja' });
    // A single name also shows that the saves left no temporary files behind.
    expect(await readdir(settingsDir)).toEqual(['language.json']);
    expect(await readFile(join(settingsDir, 'language.json'), 'utf8')).toBe('{\n  "lang": "ja"\n}');
  });

  it('changes a record without losing what others save at the same time', async () => {
    const add = (field: string) =>
      settings.changeSettings('customer_intake', (record) => ({ ...record, [field]: true }));
    // The calls take effect in the order they were made. The save replaces the whole record, so
    // `first` is gone, and the second change builds on `saved`.
    await Promise.all([add('first'), settings.saveSettings('customer_intake', { saved: true }), add('second')]);
    expect(await settings.loadSettings('customer_intake')).toEqual({ saved: true, second: true });
  });

  it('refuses keys that could leave the settings folder', async () => {
    // Typed as a plain string, the key gets past the compiler, which refuses a misspelt literal.
    // The refusal has to come at run time.
    const key: string = '../outside';
    await expect(settings.saveSettings(key, {})).rejects.toThrow('Failed to save settings: ');
    await expect(settings.loadSettings(key)).rejects.toThrow('Failed to load settings: ');
    // From the settings folder the key leads right here, so a file written by it would show up.
    // The settings folder has not been made either.
    expect(await readdir(userDataDir)).toEqual([]);
  });

  it('fails to load a damaged record, and sets it aside when a new one is saved', async () => {
    await mkdir(settingsDir);
    // The closing brace is left out, so this is not valid JSON.
    await writeFile(join(settingsDir, 'impose_auto.json'), '{"folder": "/jobs"');
    await expect(settings.loadSettings('impose_auto')).rejects.toThrow(/^Failed to load settings: ./);

    await settings.saveSettings('impose_auto', { folder: '/new' });
    expect(await settings.loadSettings('impose_auto')).toEqual({ folder: '/new' });
    // The name of the set-aside file is left open; what counts is that its text is still there
    // unchanged.
    const [aside] = (await readdir(settingsDir)).filter((name) => name !== 'impose_auto.json');
    expect(await readFile(join(settingsDir, aside!), 'utf8')).toBe('{"folder": "/jobs"');
  });

  it('makes the folders of a hot folder and keeps what is in them', async () => {
    const hotFolderPath = join(userDataDir, 'drop', 'stickers');
    await settings.saveSettings('hotfolder-sticker', { hotFolderPath: '' });
    expect(await readdir(userDataDir)).toEqual(['settings']);

    await settings.saveSettings('hotfolder-sticker', { hotFolderPath });
    const workFolder = join(userDataDir, 'hotfolderSticker');
    expect(await readdir(workFolder)).toEqual(['bins', 'logs', 'output', 'processing', 'queued', 'staging']);
    // Stands for waiting work: saving the same path again must not empty the folders.
    await mkdir(join(workFolder, 'queued', 'job'));
    await settings.saveSettings('hotfolder-sticker', { hotFolderPath });
    expect(await readdir(join(workFolder, 'queued'))).toEqual(['job']);

    expect(await bus.request('SETTINGS.GET_STICKER_HOT_FOLDER')).toEqual({ hotFolderPath });
    // The sticker record does not answer for the other hot folder, which has none saved in this
    // test.
    expect(await bus.request('GetHotFolder')).toBeNull();

    // One folder is removed and the path passed in does not exist, so both must be reported. The
    // check only looks and does not make `bins` again.
    await rm(join(workFolder, 'bins'), { recursive: true });
    expect(settings.validateStickerHotFolderStructure(join(userDataDir, 'gone'))).toEqual({
      valid: false,
      missing: ['inbox (sticker hotfolder)', 'bins'],
    });
  });

  it('keeps the old record when the folders cannot be made', async () => {
    await settings.saveSettings('hotfolder', { enabled: false });
    // A path below a regular file can never become a folder, so making it is bound to fail.
    const file = join(settingsDir, 'hotfolder.json', 'below a file');
    await expect(settings.saveSettings('hotfolder', { hotFolderPath: file })).rejects.toThrow(
      'Failed to save settings: Failed to create user hot folder: ',
    );
    // The folders come before the record: had it been written first, the new path would be read
    // here.
    expect(await settings.loadSettings('hotfolder')).toEqual({ enabled: false });
    expect(existsSync(join(userDataDir, 'hotfolder'))).toBe(false);
  });

  it('leaves nothing of one product in the options of another', async () => {
    await settings.saveSettings('sticker_nesting_options', { gap: 4 });
    await settings.saveSettings('nesting_options', { outputPath: '/keyrings', cutlineNames: ['Laser'] });
    // What the record leaves out is what the settings window shows for it.
    expect(config.nestOptions).toMatchObject({ gap: 2, registerMark: 5, nfpRotations: [0, 180] });

    // `optionsOfProduct` is given only the product, so the registry has to hold the service of
    // this test.
    serviceRegistry.register('settings', settings);
    const stickers = await optionsOfProduct('sticker');
    expect(stickers).toMatchObject({ nestOptions: { gap: 4 }, cutLineOption: { cutline_layer_name: 'CutContour' } });
    bus.notification('SETTINGS.SWITCH_NESTING_CONFIG', { productType: 'sticker' });
    // A notification gives nothing to await, so the configuration is polled until the switch is
    // through.
    await vi.waitFor(() => expect(config.nestOptions).toEqual(stickers.nestOptions));
    // The keyring values `/keyrings` and `Laser` were in use before the switch. Both must be
    // cleared, not just overwritten where the sticker record has a value.
    expect([config.nestingOutputPath, config.spotColorOption.layerNames]).toEqual([undefined, undefined]);
    expect((await optionsOfProduct('keyring')).nestingOutputPath).toBe('/keyrings');

    await writeFile(join(settingsDir, 'nesting_options.json'), 'damaged');
    // The file can no longer be parsed, yet the values read before still answer.
    expect((await optionsOfProduct('keyring')).nestingOutputPath).toBe('/keyrings');
    await rm(join(settingsDir, 'sticker_nesting_options.json'));
    // Puts a readable keyring record in place with a gap of 9, which must not turn up in the
    // options of stickers, now without a record.
    await settings.saveSettings('nesting_options', { gap: 9, outputPath: '/keyrings' });
    const neverSaved = await optionsOfProduct('sticker');
    expect([neverSaved.nestOptions, neverSaved.nestingOutputPath]).toEqual([defaultNestOptions(), undefined]);
  });

  it('gives the configuration the options of the product in use', async () => {
    const gaps: number[] = [];
    // Notes the gap at the moment of the notification, which shows that the configuration is
    // already up to date when observers hear of it.
    bus.addObserver('NestSettingsChanged', null, () => gaps.push(config.nestOptions.gap));
    // Makes the keyring record slow to read, so that the small sticker record, asked for later, is
    // likely to be ready first.
    const longToRead = 'x'.repeat(3_000_000);
    await settings.saveSettings('nesting_options', { gap: 5, note: longToRead });
    await settings.saveSettings('sticker_nesting_options', { gap: 7 });
    expect(gaps).toEqual([5, 7]);

    bus.notification('SETTINGS.SWITCH_NESTING_CONFIG', { productType: 'keyring' });
    await vi.waitFor(() => expect(config.nestOptions.gap).toBe(5));
    bus.notification('SETTINGS.SWITCH_NESTING_CONFIG', { productType: 'sticker' });
    await vi.waitFor(() => expect(config.nestOptions.gap).toBe(7));
    // Starting goes back to the keyring record, whichever product was in use last.
    await settings.start();
    expect(config.nestOptions.gap).toBe(5);

    // Of two menus opened at once the second one counts.
    await Promise.all(
      ['keyring', 'sticker'].map((productType) => settings.respondToSwitchNestingConfig({ productType })),
    );
    expect(config.nestOptions.gap).toBe(7);

    await writeFile(join(settingsDir, 'nesting_options.json'), 'damaged');
    await settings.start();
    // With a damaged record, starting leaves the gap at 7. The count is still 2, so only the two
    // saves were announced, and neither the switches nor the starts.
    expect([config.nestOptions.gap, gaps.length]).toEqual([7, 2]);
  });
});
