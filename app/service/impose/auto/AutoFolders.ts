import { readdir } from 'node:fs/promises';
import { AUTO_KINDS } from '../../../shared/impose/autoLink.ts';
import { type AutoSettings, IMPOSE_AUTO_KEY, normalizeAutoSettings } from '../../../shared/impose/autoRules.ts';
import type { ImposeAutoState } from '../../../shared/impose/imposeJobs.ts';
import { customerIntakeFields } from '../../../shared/settings/customerIntake.ts';
import { valuesOf } from '../../../shared/settings/fields.ts';
import { answerWithin } from '../../../shared/timeLimit.ts';
import { serviceRegistry } from '../../base/ServiceRegistry.ts';
import { ACCESS_TIMEOUT_MS, checkCopyDest } from '../../intake/copyDestination.ts';
import type { PresetStore } from '../PresetStore.ts';
import { kindDirs } from './kindFolders.ts';

const INTAKE_PATH_TTL_MS = 10_000;

/** Which folders are watched, and where single sheets go. */
export class AutoFolders {
  #settings: AutoSettings | null = null;
  #intake = { folder: '', until: 0 };

  constructor(private readonly presets: PresetStore) {}

  async settings(): Promise<AutoSettings> {
    this.#settings ??= normalizeAutoSettings(await serviceRegistry.get('settings')?.loadSettings(IMPOSE_AUTO_KEY));
    return this.#settings;
  }

  async saveSettings(raw: unknown): Promise<AutoSettings> {
    const settings = normalizeAutoSettings(raw);
    const savedAt = new Date().toISOString();
    await serviceRegistry.get('settings')!.saveSettings(IMPOSE_AUTO_KEY, { ...settings, savedAt });
    this.#settings = settings;
    this.#intake.until = 0;
    return settings;
  }

  /** Empty when nothing is watched. It is asked every second, so that of customer intake is remembered for a while. */
  async watchedRoot(): Promise<string> {
    const { watch, folder } = await this.settings();
    if (!watch) return '';
    if (folder) return folder;
    if (Date.now() > this.#intake.until) {
      this.#intake = { folder: await intakeFolder(), until: Date.now() + INTAKE_PATH_TTL_MS };
    }
    return this.#intake.folder;
  }

  async singleFolder(): Promise<string> {
    const { singleFolder } = await this.settings();
    if (singleFolder) return singleFolder;
    const { presets, defaultId } = await this.presets.read();
    const preset = presets.find(({ id }) => id === defaultId) ?? presets[0];
    return preset?.output.folder ?? '';
  }

  async state(): Promise<Omit<ImposeAutoState, 'watcher'>> {
    const settings = await this.settings();
    const ofIntake = await intakeFolder();
    const root = settings.folder || ofIntake;
    const folder = root ? await checkCopyDest(root) : { status: 'none' as const };
    const kinds =
      folder.status === 'ok' ? await Promise.all([...AUTO_KINDS, 'review' as const].map(waitingIn(root))) : [];
    return { settings, intakeFolder: ofIntake, root, folder, kinds, singleFolder: await this.singleFolder() };
  }
}

async function intakeFolder(): Promise<string> {
  const record = await serviceRegistry.get('settings')?.loadSettings('customer_intake');
  return valuesOf(customerIntakeFields, record).imposePath.trim();
}

const waitingIn =
  (root: string) =>
  async (kind: ImposeAutoState['kinds'][number]['kind']): Promise<ImposeAutoState['kinds'][number]> => {
    const dirs = await answerWithin(ACCESS_TIMEOUT_MS, kindDirs(root, kind)).catch(() => []);
    const lists = dirs.map((dir) => answerWithin(ACCESS_TIMEOUT_MS, readdir(dir)).catch(() => []));
    const names = (await Promise.all(lists)).flat();
    return { kind, dirs, waiting: names.filter((name) => /\.pdf$/i.test(name)).length };
  };
