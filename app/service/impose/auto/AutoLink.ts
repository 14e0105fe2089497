import { resolve } from 'node:path';
import { getCurrentLanguage } from '../../../shared/i18n/i18n.ts';
import { autoWarnings, holdWarning, KIND_METHOD, parseSidecar } from '../../../shared/impose/autoRules.ts';
import type { ImposeWarning } from '../../../shared/impose/imposeCommand.ts';
import type {
  ImposeAutoBlock,
  ImposeAutoState,
  ImposeJob,
  ImposeJobResult,
} from '../../../shared/impose/imposeJobs.ts';
import type { ImposePreset } from '../../../shared/impose/preset.ts';
import { SerialQueue } from '../../../shared/serial.ts';
import { isWithinReach } from '../../base/askFolder.ts';
import { fileSha256 } from '../../base/fileSha256.ts';
import { readText } from '../../base/files.ts';
import { codeOf } from '../errorCode.ts';
import type { ImposeService } from '../ImposeService.ts';
import { AutoFolders } from './AutoFolders.ts';
import { archiveInput } from './archiveInput.ts';
import { type AutoFile, ImposeAutoWatcher } from './ImposeAutoWatcher.ts';
import { SeenFiles } from './SeenFiles.ts';
import { selectPreset } from './selectPreset.ts';

/** Files that come into watched folders are imposed and sent on by themselves, unless a person should see them first. */
export class AutoLink {
  readonly folders: AutoFolders;
  readonly watcher: ImposeAutoWatcher;
  readonly #seen: SeenFiles;
  /** Many large files at once would read the disk to and fro. */
  readonly #reading = new SerialQueue();
  /** Between finding a free name and taking it nobody else takes one. */
  readonly #archiving = new SerialQueue();

  constructor(
    private readonly service: ImposeService,
    folder: string,
  ) {
    this.#seen = new SeenFiles(folder);
    this.folders = new AutoFolders(service.presets);
    this.watcher = new ImposeAutoWatcher({
      getRoot: () => this.folders.watchedRoot(),
      onFile: (file) => this.#take(file),
      reached: () => this.service.runWaiting(),
      known: () => this.#known(),
      lang: getCurrentLanguage,
      logger: service.logger,
    });
  }

  /** Watches if the settings say so. */
  async start(): Promise<void> {
    const { watch } = await this.folders.settings();
    if (watch) this.watcher.start();
    else this.watcher.stop();
  }

  stop(): void {
    this.watcher.stop();
  }

  async saveSettings(raw: unknown): Promise<{ ok: true } & ImposeAutoState> {
    const { watch, autoExport } = await this.folders.saveSettings(raw);
    await this.start();
    this.service.runWaiting(); // Some may have waited for the folder that was watched before.
    // Its folders are there before anybody looks for them.
    if (watch) await this.watcher.tick().catch(() => undefined);
    this.service.logger.info('[ImposeService] 자동 연결 설정:', `watch=${watch} autoExport=${autoExport}`);
    return { ok: true, ...(await this.state()) };
  }

  async state(): Promise<ImposeAutoState> {
    const state = await this.folders.state();
    const { status, error, at } = this.watcher.state;
    return { ...state, watcher: { status: state.settings.watch ? status : 'off', error, at } };
  }

  /** The folder of a kind, or the one that holds them all. */
  async folderPath(kind: string): Promise<string> {
    const { kinds, root } = await this.state();
    return kinds.find((each) => each.kind === kind)?.dirs[0] ?? root;
  }

  /** What follows from a result by itself, at once or after the next start. It never fails. */
  async goOn(job: ImposeJob): Promise<void> {
    const { auto, exported } = job;
    try {
      if (auto?.phase === 'auto') await this.#afterFirstRun(job, auto);
      else if (exported && auto?.moved === false) await this.service.exports.inLine(job.id, () => this.exported(job));
    } catch (error) {
      this.service.logger.warn('[ImposeService] 자동 연결 마무리 실패:', job.id, codeOf(error));
    }
  }

  /** Its share is away: the watcher tells when it is back. */
  async isAway({ auto }: ImposeJob): Promise<boolean> {
    const { watch } = await this.folders.settings();
    return watch && auto?.moved === false && this.folders.isAway(auto.inputPath);
  }

  /** Before its first run. */
  async selectPreset(job: ImposeJob, presets: readonly ImposePreset[]): Promise<void> {
    const auto = job.auto!;
    const { select, preset } = await selectPreset(job, auto.kind, presets);
    if (auto.selected) return; // A person has chosen one meanwhile.
    Object.assign(auto, { selected: true, select });
    if (preset) Object.assign(job, { presetId: preset.id, presetName: preset.name });
    this.service.logger.log('[ImposeService] 자동 프리셋:', job.id, auto.kind, select.status, `ms=${select.ms}`);
  }

  /** The engine's warnings, and what else keeps the book from going out by itself. */
  async warningsOf(
    job: ImposeJob,
    result: Pick<ImposeJobResult, 'warnings' | 'stats' | 'stops' | 'detect'>,
    presets: readonly ImposePreset[],
  ): Promise<ImposeWarning[]> {
    const { kind, select } = job.auto!;
    const duplicate = await this.#seen.earlier(job, this.service.jobs.list);
    return autoWarnings(result.warnings, { ...result, kind, select, fileName: job.fileName, presets, duplicate });
  }

  /** Single sheets go on as they are. */
  async copyResult(job: ImposeJob): Promise<ImposeJobResult> {
    const isThere = await isWithinReach(job.srcPath);
    const duplicate = isThere ? await this.#seen.earlier(job, this.service.jobs.list) : null;
    const missing = { code: 'open_failed', page: null, options: [], values: { reason: 'missing' } };
    return {
      output: isThere ? job.srcPath : null,
      layoutPath: null,
      stats: {},
      warnings: duplicate ? [holdWarning('auto_duplicate', job.auto!.kind, duplicate)] : [],
      stops: isThere ? [] : [missing],
      detect: {},
      elapsedMs: 0,
      at: new Date().toISOString(),
      copy: true,
      copyFolder: await this.folders.singleFolder(),
    };
  }

  /** A clean book goes out. Whatever comes later is a person's wish, and waits for him. */
  async #afterFirstRun(job: ImposeJob, auto: ImposeAutoBlock): Promise<void> {
    const { autoExport } = await this.folders.settings();
    if (job.status === 'ready' && autoExport) {
      await this.service.exports.inLine(job.id, () => this.#sendOut(job, auto));
    }
    auto.phase = 'manual';
    await this.service.jobs.touch(job);
  }

  async #sendOut(job: ImposeJob, auto: ImposeAutoBlock): Promise<void> {
    if (job.status !== 'ready' || auto.phase !== 'auto') return; // While it stood in line, a person has taken it over.
    const answer = await this.service.exports.exportNow(job.id, { by: 'auto' });
    if (answer.ok) return;
    this.service.logger.warn('[ImposeService] 자동 내보내기 실패:', job.id, answer.reason);
    job.result!.warnings.push(holdWarning('auto_export_failed', auto.kind, { reason: answer.reason }));
    if (job.status === 'ready') Object.assign(job, { status: 'review', acked: false });
  }

  /** It has gone out: the same file is known again, and leaves its watched folder. */
  async exported(job: ImposeJob): Promise<void> {
    await this.#seen.add(job).catch((error) => {
      this.service.logger.warn('[ImposeService] 보낸 파일 목록 저장 실패:', codeOf(error));
    });
    await this.archiveInput(job);
  }

  /** True when nothing of the job lies in a watched folder any more. */
  async archiveInput(job: ImposeJob): Promise<boolean> {
    const { auto } = job;
    if (!auto || auto.moved) return true;
    return this.#archiving.run(async () => {
      try {
        if (await this.folders.isGone(auto.inputPath)) auto.moved = true;
        else if (!auto.moved) await archiveInput(job, auto);
      } catch (error) {
        this.service.logger.warn('[ImposeService] 입력 파일을 처리됨 폴더로 옮기지 못함:', job.id, codeOf(error));
        return false;
      }
      this.service.logger.info('[ImposeService] 입력 파일 정리:', job.id);
      await this.service.jobs.touch(job);
      return true;
    });
  }

  #known(): (path: string) => boolean {
    const waiting = this.service.jobs.list.flatMap(({ auto }) =>
      auto && !auto.moved ? [comparable(auto.inputPath)] : [],
    );
    const known = new Set(waiting);
    return (path) => known.has(comparable(path));
  }

  async #take({ path, kind, sidecarPath }: AutoFile): Promise<void> {
    const sidecar = await readSidecar(sidecarPath);
    const own = await this.#reading.run(() => fileSha256(path));
    // A mended copy has other bytes each time: what the customer sent tells whether it is the same.
    const { sha256, size } = sidecar?.content ?? { sha256: own.hash, size: own.size };
    await this.service.loaded(); // The list tells which files have a job already.
    if (this.#known()(path)) return;
    const auto: ImposeAutoBlock = {
      kind,
      copy: KIND_METHOD[kind] === null,
      inputPath: path,
      sidecarPath: sidecar ? sidecarPath : null,
      product: sidecar?.product ?? '',
      receivedAt: sidecar?.receivedAt || null,
      hash: sha256,
      size,
      phase: 'auto',
      selected: KIND_METHOD[kind] === null,
      select: null,
      moved: false,
      exportedBy: null,
    };
    const source = sidecar ? 'intake' : 'folder';
    await this.service.addJobs([{ srcPath: path, source, intakeRef: sidecar?.intakeRef ?? null, auto }]);
  }
}

/** Null for a file that somebody has put there by hand. */
async function readSidecar(path: string | null) {
  try {
    return path ? parseSidecar((await readText(path)) ?? '') : null;
  } catch {
    return null;
  }
}

const comparable = (path: string) => resolve(path).toLowerCase();
