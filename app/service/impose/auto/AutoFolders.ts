import { readdir, stat } from 'node:fs/promises';
import { dirname, resolve } from 'node:path';
import { askFolder, isFolderWithinReach } from '../../../node/askFolder.ts';
import { checkCopyDest } from '../../../node/copyDestination.ts';
import { readFolder } from '../../../node/files.ts';
import { AUTO_KINDS } from '../../../shared/impose/autoLink.ts';
import { type AutoSettings, IMPOSE_AUTO_KEY, normalizeAutoSettings } from '../../../shared/impose/autoRules.ts';
import type { ImposeAutoState } from '../../../shared/impose/imposeJobs.ts';
import { customerIntakeFields } from '../../../shared/settings/customerIntake.ts';
import { valuesOf } from '../../../shared/settings/fields.ts';
import type { Trouble } from '../../../shared/troubles.ts';
import { codeOf } from '../errorCode.ts';
import type { ImposeService } from '../ImposeService.ts';
import { loadRecord, settingsService } from '../settingsRecords.ts';
import { foldersOfKind } from './kindFolders.ts';

const INTAKE_PATH_TTL_MS = 10_000;

/** Which folders are watched, and where single sheets go. */
export class AutoFolders {
  #settings: AutoSettings | null = null;
  #intake = { folder: '', until: 0 };

  constructor(private readonly service: Pick<ImposeService, 'mediator' | 'presets'>) {}

  async settings(): Promise<AutoSettings> {
    if (this.#settings) return this.#settings;
    const stored = await loadRecord(IMPOSE_AUTO_KEY);
    if (this.#settings) return this.#settings; // New ones have been saved meanwhile.
    this.#settings = normalizeAutoSettings(stored);
    const isDamaged = stored && !Object.hasOwn(stored, 'watch');
    if (isDamaged) this.#tell({ kind: 'autoLinkUnreadable' });
    return this.#settings;
  }

  async saveSettings(raw: unknown): Promise<AutoSettings> {
    const settings = normalizeAutoSettings(raw);
    await settingsService().saveSettings(IMPOSE_AUTO_KEY, { ...settings, savedAt: new Date().toISOString() });
    this.#settings = settings;
    this.#intake.until = 0;
    this.#tell(null);
    return settings;
  }

  #tell(trouble: Trouble | null): void {
    this.service.mediator.notification('TroubleChanged', { spot: IMPOSE_AUTO_KEY, trouble });
  }

  /** Empty when nothing is watched. */
  async watchedRoot(): Promise<string> {
    return (await this.settings()).watch ? this.root() : '';
  }

  /** It is asked every second, so that of customer intake is remembered for a while. */
  async root(): Promise<string> {
    const { folder } = await this.settings();
    if (folder) return folder;
    if (performance.now() > this.#intake.until) {
      this.#intake = { folder: await intakeFolder(), until: performance.now() + INTAKE_PATH_TTL_MS };
    }
    return this.#intake.folder;
  }

  /** Somebody has moved or deleted the file. Fails when it can't be told. */
  async isGone(path: string): Promise<boolean> {
    try {
      await askFolder(dirname(path), () => stat(path));
      return false;
    } catch (error) {
      if (codeOf(error) !== 'ENOENT' || (await this.isAway(path))) throw error;
      return true;
    }
  }

  /** The share on which the watched folder lies is not connected: its files will be back with it. */
  async isAway(path: string): Promise<boolean> {
    const root = dirname(dirname(path));
    return root === resolve(await this.root()) && !(await isFolderWithinReach(root));
  }

  async singleFolder(): Promise<string> {
    const { singleFolder } = await this.settings();
    if (singleFolder) return singleFolder;
    const { presets, defaultId } = await this.service.presets.read();
    const preset = presets.find(({ id }) => id === defaultId) ?? presets[0];
    return preset?.output.folder ?? '';
  }

  async state(): Promise<Omit<ImposeAutoState, 'watcher'>> {
    const settings = await this.settings();
    const ofIntake = await intakeFolder();
    const root = settings.folder || ofIntake;
    const folder = root ? await checkCopyDest(root) : { status: 'none' as const };
    const kinds = folder.status === 'ok' ? await waitingBelow(root) : [];
    return { settings, intakeFolder: ofIntake, root, folder, kinds, singleFolder: await this.singleFolder() };
  }
}

async function intakeFolder(): Promise<string> {
  return valuesOf(customerIntakeFields, await loadRecord('customer_intake')).imposePath.trim();
}

/** How many files lie in the folders of each kind. */
async function waitingBelow(root: string): Promise<ImposeAutoState['kinds']> {
  const entries = await askFolder(root, () => readFolder(root)).catch(() => []);
  const countIn = async (folder: string) => {
    const names = await askFolder(root, () => readdir(folder)).catch(() => []);
    return names.filter((name) => /\.pdf$/i.test(name)).length;
  };
  return Promise.all(
    [...AUTO_KINDS, 'review' as const].map(async (kind) => {
      const dirs = foldersOfKind(root, entries, kind);
      const counts = await Promise.all(dirs.map(countIn));
      return { kind, dirs, waiting: counts.reduce((sum, count) => sum + count, 0) };
    }),
  );
}
