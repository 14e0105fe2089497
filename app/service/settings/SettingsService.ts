import { mkdir } from 'node:fs/promises';
import { join } from 'node:path';
import { makeFolder, readText, renameWhenFree, replaceFile } from '../../node/files.ts';
import { runtime } from '../../node/runtime.ts';
import { messageOf } from '../../shared/errors.ts';
import { config } from '../../shared/mediator/Config.ts';
import type { NestOptions } from '../../shared/mediator/defaultOptions.ts';
import type { Payload, Responds } from '../../shared/mediator/events.ts';
import { KeyedQueue } from '../../shared/serial.ts';
import type { HotFolderSetting, SettingsKey, SettingsRecords } from '../../shared/settingsRecords.ts';
import { Service, type ServiceContext } from '../base/Service.ts';
import { type NestingKey, productOptions, useProductOptions } from './nestingOptions.ts';
import {
  checkHotFolder,
  type HotFolderCheck,
  type HotFolderKey,
  isHotFolderKey,
  makeWorkFolder,
  workFolders,
} from './workFolders.ts';

/** A key of the settings table, or one that is only known when the program runs, as a page sends it. */
type Key<K extends string> = string extends K ? K : K extends SettingsKey ? K : never;
type RecordOf<K extends string> = K extends SettingsKey ? SettingsRecords[K] : unknown;

/** Keeps every choice of the user, one JSON record a key, in the settings folder. Nobody else touches those files. */
export class SettingsService
  extends Service
  implements
    Responds<'GetHotFolder' | 'GetStickerHotFolder' | 'GetSheetHotFolder' | 'SwitchNestingConfig' | 'SettingNest'>
{
  readonly #folder: string;
  readonly #queue = new KeyedQueue();

  constructor(ctx: ServiceContext) {
    super(ctx);
    this.#folder = join(runtime().userDataDir, 'settings');
  }

  override async start(): Promise<void> {
    await this.#useNestingOptions('nesting_options');
  }

  /** The stored record, or null when the key was never saved. */
  async loadSettings<K extends string>(key: K & Key<K>): Promise<RecordOf<K> | null> {
    try {
      return await this.#read(this.#fileOf(key));
    } catch (error) {
      throw new Error(`Failed to load settings: ${messageOf(error)}`, { cause: error });
    }
  }

  /** Replaces the whole record. By the time it is stored the folders it names exist and the configuration follows it. */
  async saveSettings<K extends string>(key: K & Key<K>, record: RecordOf<K>): Promise<{ success: true }> {
    try {
      const file = this.#fileOf(key);
      const text = JSON.stringify(record, null, 2); // Now: the caller may go on to change its record.
      await this.#queue.run(queueOf(key), () => this.#save(key, file, text));
      return { success: true };
    } catch (error) {
      throw new Error(`Failed to save settings: ${messageOf(error)}`, { cause: error });
    }
  }

  /** Replaces a record by what `change` makes of the stored one. Several writers share some records: none comes between. */
  async changeSettings<K extends SettingsKey>(
    key: K,
    change: (record: SettingsRecords[K] | null) => SettingsRecords[K],
  ): Promise<void> {
    await this.#queue.run(queueOf(key), async () => {
      const file = this.#fileOf(key);
      await this.#save(key, file, JSON.stringify(change(await this.#read(file)), null, 2));
    });
  }

  validateHotFolderStructure(hotFolderPath: string): HotFolderCheck {
    return checkHotFolder(hotFolderPath, 'hotfolder', 'inbox (user hotfolder)');
  }

  validateStickerHotFolderStructure(stickerHotFolderPath: string): HotFolderCheck {
    return checkHotFolder(stickerHotFolderPath, 'hotfolderSticker', 'inbox (sticker hotfolder)');
  }

  respondToGetHotFolder(): Promise<HotFolderSetting | null> {
    return this.loadSettings('hotfolder');
  }

  respondToGetStickerHotFolder(): Promise<HotFolderSetting | null> {
    return this.loadSettings('hotfolder-sticker');
  }

  respondToGetSheetHotFolder(): Promise<HotFolderSetting | null> {
    return this.loadSettings('hotfolder-sheet');
  }

  /** The window turned to another product: its options hold from now on. */
  async respondToSwitchNestingConfig(data: Payload<'SwitchNestingConfig'>): Promise<void> {
    await this.#useNestingOptions(data?.productType === 'sticker' ? 'sticker_nesting_options' : 'nesting_options');
  }

  respondToSettingNest(): NestOptions {
    return config.nestOptions;
  }

  async #save(key: string, file: string, text: string): Promise<void> {
    const record = JSON.parse(text);
    await mkdir(this.#folder, { recursive: true });
    if (isHotFolderKey(key)) await makeHotFolders(key, record?.hotFolderPath);
    await this.#setAsideUnreadable(file);
    await replaceFile(file, text);

    if (isNestingKey(key)) {
      useProductOptions(productOptions(key, record), config);
      this.mediator.notification('NEST.SETTINGS_CHANGED');
    }
  }

  async #useNestingOptions(key: NestingKey): Promise<void> {
    try {
      await this.#queue.run(queueOf(key), async () => {
        useProductOptions(productOptions(key, await this.loadSettings(key)), config);
      });
    } catch {
      // Nesting goes on with the options it has; the settings window shows the reason when it loads the record.
      this.logger.warn(`[SettingsService] ${key} could not be read`);
    }
  }

  async #read(file: string) {
    const text = await readText(file);
    return text === null ? null : JSON.parse(text);
  }

  /** A damaged record may hold months of choices: it stays beside the new one, to be mended by hand. */
  async #setAsideUnreadable(file: string): Promise<void> {
    try {
      await this.#read(file);
    } catch {
      await renameWhenFree(file, `${file}.unreadable-${Date.now()}`);
      this.logger.warn('[SettingsService] An unreadable settings file was set aside');
    }
  }

  /** Only plain names, so that a record always lies directly in the settings folder. */
  #fileOf(key: string): string {
    if (typeof key !== 'string' || !/^[\w-]+$/.test(key)) throw new Error('The settings key is not a plain name');
    return join(this.#folder, `${key}.json`);
  }
}

/**
 * Saves of one record run one after another. The two records of nesting options share a queue with the switches
 * between them, so that the configuration ends with the options that were asked for last.
 */
function queueOf(key: string): string {
  return isNestingKey(key) ? 'nesting_options' : key;
}

function isNestingKey(key: string): key is NestingKey {
  return key === 'nesting_options' || key === 'sticker_nesting_options';
}

/** The user's drop folder, and the folders in which the application works on its files. */
async function makeHotFolders(key: HotFolderKey, dropFolder: string | undefined): Promise<void> {
  if (!dropFolder) return;
  const folder = workFolders[key];
  const kind = { hotfolder: '', hotfolderSticker: 'sticker ' }[folder as string] ?? `${folder} `;
  const failAs = (what: string) => (error: unknown) => {
    throw new Error(`Failed to create ${what}: ${messageOf(error)}`);
  };
  await makeFolder(dropFolder).catch(failAs(`${kind || 'user '}hot folder`));
  await makeWorkFolder(folder).catch(failAs(`${kind}hot folder structure`));
}
