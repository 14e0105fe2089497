import type { Stats } from 'node:fs';
import { stat } from 'node:fs/promises';
import { dirname, resolve } from 'node:path';
import { askFolder, isWithinReach } from '../../../node/askFolder.ts';
import { readText } from '../../../node/files.ts';
import type { ExportFailure } from '../../../shared/channels/impose.ts';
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
import { codeOf } from '../errorCode.ts';
import type { ImposeService } from '../ImposeService.ts';
import { AutoFolders } from './AutoFolders.ts';
import { archiveInput } from './archiveInput.ts';
import { type AutoFile, ImposeAutoWatcher } from './ImposeAutoWatcher.ts';
import { isComplete, isUntouched, readInputFile } from './inputFile.ts';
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
    this.folders = new AutoFolders(service);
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
    const reason = await this.#reasonToWait(auto);
    const answer = reason
      ? { ok: false as const, reason }
      : await this.service.exports.exportNow(job.id, { by: 'auto' });
    if (answer.ok || auto.replaced) return;
    this.service.logger.warn('[ImposeService] 자동 내보내기 실패:', job.id, answer.reason);
    job.result!.warnings.push(holdWarning('auto_export_failed', auto.kind, { reason: answer.reason }));
    if (job.status === 'ready') Object.assign(job, { status: 'review', acked: false });
  }

  /** Null: a person would send it, too. */
  async #reasonToWait({ inputPath }: ImposeAutoBlock): Promise<ExportFailure | null> {
    if ((await this.service.presets.read()).renewed) return 'presets_renewed';
    return (await isComplete(inputPath).catch(() => true)) ? null : 'unfinished';
  }

  /** It has gone out: the same file is known again, and leaves its watched folder. */
  async exported(job: ImposeJob): Promise<void> {
    await this.#seen.add(job).catch((error) => {
      this.service.logger.warn('[ImposeService] 보낸 파일 목록 저장 실패:', codeOf(error));
    });
    await this.archiveInput(job);
  }

  /** Whether another file lies where that of the job was. One that can't be had now may still be the same. */
  async isReplaced({ auto }: ImposeJob): Promise<boolean> {
    if (!auto?.file || auto.moved) return false;
    const { inputPath, file } = auto;
    const now = await askFolder(dirname(inputPath), () => stat(inputPath)).catch(() => null);
    if (!now || isUntouched(now, file)) return false;
    const other = await readInputFile(inputPath);
    if (other?.hash !== file.hash) return true;
    auto.file = other; // Somebody has put the same book there again.
    return false;
  }

  /**
   * The file that lies in the job's place now gets a job of its own. Sheets of the earlier one wait for a person; a job that
   * has none goes. To be called in the job's turn.
   */
  async letGo(job: ImposeJob): Promise<void> {
    const { result, exported, status } = job;
    const auto = job.auto!;
    Object.assign(auto, { moved: true, replaced: true, phase: 'manual' });
    this.service.logger.info('[ImposeService] 입력 파일이 바뀜:', job.id);
    if (result?.copy) result.output = null; // It was the file itself.
    if (!result?.output && !exported) return this.service.jobs.remove(job);
    const isWaiting = status === 'queued' || status === 'running'; // Its next run will say that there is no file.
    if (result && !exported && !isWaiting) {
      result.warnings.push(holdWarning('auto_replaced', auto.kind));
      Object.assign(job, { status: 'review', acked: false });
    }
    await this.service.jobs.touch(job);
  }

  /** True when nothing of the job lies in a watched folder any more. */
  async archiveInput(job: ImposeJob): Promise<boolean> {
    const { auto } = job;
    if (!auto || auto.moved) return true;
    return this.#archiving.run(async () => {
      try {
        if (await this.folders.isGone(auto.inputPath)) auto.moved = true;
        else if (!auto.moved && !(await archiveInput(job, auto, () => this.isReplaced(job)))) {
          await this.letGo(job);
        }
      } catch (error) {
        this.service.logger.warn('[ImposeService] 입력 파일을 처리됨 폴더로 옮기지 못함:', job.id, codeOf(error));
        return false;
      }
      this.service.logger.info('[ImposeService] 입력 파일 정리:', job.id);
      await this.service.jobs.touch(job);
      return true;
    });
  }

  #known(): (path: string, now: Stats) => boolean {
    const known = new Map<string, ImposeAutoBlock>();
    for (const { auto } of this.service.jobs.list) if (auto && !auto.moved) known.set(comparable(auto.inputPath), auto);
    return (path, now) => {
      const auto = known.get(comparable(path));
      return Boolean(auto && (!auto.file || isUntouched(now, auto.file)));
    };
  }

  async #take({ path, kind, sidecarPath }: AutoFile): Promise<void> {
    const sidecar = await readSidecar(sidecarPath);
    const file = await this.#reading.run(() => readInputFile(path));
    await this.service.loaded(); // The list tells which files have a job already.
    const ofPath = this.service.jobs.list.filter(({ auto }) => auto && comparable(auto.inputPath) === comparable(path));
    const before = ofPath.find(({ auto }) => !auto!.moved);
    if (before) {
      await this.service.turns.run(before.id, async () => (await this.isReplaced(before)) && this.letGo(before));
      if (!before.auto!.moved) return;
    }
    // What somebody writes at this moment, or has written meanwhile, comes again.
    if (!file || !isUntouched(await stat(path), file)) return;

    // A mended copy has other bytes each time: what the customer sent tells whether it is the same. Unless somebody has
    // put another file beside the record.
    const ofOther = ofPath.some(
      ({ auto }) => auto!.hash === sidecar?.content?.sha256 && auto!.file?.hash !== file.hash,
    );
    const own = { sha256: file.hash, size: file.size };
    const { sha256, size } = ofOther ? own : (sidecar?.content ?? own);
    const auto: ImposeAutoBlock = {
      kind,
      copy: KIND_METHOD[kind] === null,
      inputPath: path,
      sidecarPath: sidecar ? sidecarPath : null,
      product: sidecar?.product ?? '',
      receivedAt: sidecar?.receivedAt || null,
      hash: sha256,
      size,
      file,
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
