import { rm } from 'node:fs/promises';
import { messageOf } from '../../shared/errors.ts';
import { folderFaultText } from '../../shared/failReasons.ts';
import { t } from '../../shared/i18n/i18n.ts';
import { config } from '../../shared/mediator/Config.ts';
import type {
  NestingStatus,
  Payload,
  Responds,
  RotationTrial,
  RotationTrialOrder,
} from '../../shared/mediator/events.ts';
import type { NestingResult } from '../../shared/nest/nestingResult.ts';
import type { NestingOptionsRecord } from '../../shared/settingsRecords.ts';
import { Service, type ServiceContext } from '../base/Service.ts';
import { createLogger } from '../base/ServiceLogger.ts';
import { serviceRegistry } from '../base/ServiceRegistry.ts';
import { optionsOfProduct } from '../settings/optionsOfProduct.ts';
import { withoutAcceptedCopies } from './acceptedSheets.ts';
import { FailureToTell } from './FailureToTell.ts';
import { finishJob } from './finishJob.ts';
import { isAnyBeingPrepared, sortGroupsByPartHeight } from './groupOrder.ts';
import { isSticker, nestConfigOf } from './jobSettings.ts';
import { placeInThread, tryRotationsInThread } from './jobThread.ts';
import type { JobOrder } from './NestingJob.ts';
import { NestThumbnail } from './NestThumbnail.ts';
import type { NestConfig } from './records.ts';
import { newRun, withRunFolder, workFolderOf } from './runFolder.ts';
import { requireQkOutputProfile } from './sheetFiles.ts';

const log = createLogger('NestingService');

const idle: NestingStatus = {
  isNesting: false,
  currentJob: null,
  currentGroupIndex: 0,
  totalGroups: 0,
  groupResults: [],
};

const usualTrial = [[0], [180], [0, 180], [0, 90, 180, 270]];

/** Runs nesting jobs, one at a time: places the groups on a sheet, has its PDFs made and shows the window the result. */
export class NestingService
  extends Service
  implements
    Responds<'StartNesting' | 'StopNesting' | 'GetNestingStatus' | 'KillThumbProcess' | 'SimulateRotations'>,
    Responds<'TellNestingAgain' | 'NestingCompleteConfirmed' | 'NestingStickerCompleteConfirmed'>
{
  readonly #place: typeof placeInThread;
  readonly #thumbnail = new NestThumbnail(log);
  #status = idle;
  #stop = new AbortController();
  /** What the user has to know of the job, until he has answered its result. */
  #latestNews = () => {};

  constructor(context: ServiceContext, place = placeInThread) {
    super(context);
    this.#place = place;
  }

  override async stop(): Promise<void> {
    this.#stop.abort(new Error('Nesting stopped'));
  }

  async respondToStartNesting(order: Payload<'StartNesting'>): Promise<void> {
    const jobId = order.jobId || `nest_${Date.now()}`;
    try {
      const result = await this.#alone(() => this.#nest(jobId, order));
      if (result) this.#tell(() => this.mediator.notification('NestingComplete', result));
    } catch (error) {
      if (!this.#status.isNesting) this.#forgetNews(); // Else another job goes on, and this was a start too many.
      log.error(`Start nesting error: ${messageOf(error)}`);
      const isOfUser = this.#status.isNesting || this.#stop.signal.aborted; // He has started twice, or stopped it.
      const userMessage = !isOfUser && { userMessage: messageToUser(error) };
      this.mediator.notification('NestingError', { jobId, error: messageOf(error), ...userMessage });
      throw error;
    }
  }

  /** The job ends as a failed one; until then no other can start. */
  respondToStopNesting(): void {
    this.#stop.abort(new Error('Nesting stopped'));
  }

  respondToGetNestingStatus(): NestingStatus {
    return this.#status;
  }

  respondToKillThumbProcess(): void {
    this.#thumbnail.kill();
    this.#forgetNews(); // The user wants no more of this result, or has accepted it.
  }

  respondToNestingCompleteConfirmed(): void {
    this.#forgetNews();
  }

  respondToNestingStickerCompleteConfirmed(): void {
    this.#forgetNews();
  }

  respondToTellNestingAgain(): void {
    this.#latestNews();
  }

  #tell(news: () => void): void {
    this.#latestNews = news;
    news();
  }

  #forgetNews(): void {
    this.#latestNews = () => {};
  }

  /** Tries rotations on a small copy of the parts, as a job with automatic rotation does before each group. */
  respondToSimulateRotations({ items, binConfig, rotationOptions }: RotationTrialOrder): Promise<RotationTrial> {
    return this.#alone(async () => {
      if (!Array.isArray(items) || items.length === 0) throw new Error('Items array is required');
      const nestOptions = structuredClone(config.nestOptions);
      const job: JobOrder = {
        jobId: `simulation_${Date.now()}`,
        groupedItems: { Group_0: items },
        groupKeys: ['Group_0'],
        productType: '',
        config: { ...nestConfigOf(nestOptions), sheetWidth: 170.0787, sheetHeight: 113.385, ...binConfig },
        nestOptions,
        output: null,
      };
      return tryRotationsInThread(job, rotationOptions ?? usualTrial, this.#stop.signal);
    });
  }

  /** Checks and claims in one step: of two starts at the same time only one passes. */
  async #alone<T>(work: () => Promise<T>): Promise<T> {
    if (this.#status.isNesting) throw new Error('Nesting already in progress');
    this.#status = { ...idle, isNesting: true };
    this.#stop = new AbortController();
    try {
      return await work();
    } finally {
      this.#status = { ...this.#status, isNesting: false };
    }
  }

  async #nest(jobId: string, order: Payload<'StartNesting'>): Promise<NestingResult | null> {
    const startedAt = performance.now();
    const { signal } = this.#stop;
    const { productType = '', groupedItems: asked = {} } = order;
    const groupedItems = await withoutAcceptedCopies(asked);
    if (Object.keys(asked).length > 0 && Object.keys(groupedItems).length === 0) {
      throw new FailureToTell('All parts are on accepted sheets', t('nesting.nothingLeft'));
    }
    // Before any time is spent on a sheet that could not be printed.
    if (!isSticker(productType) && (await loadOptions('nesting_options'))?.cutMode === 'qk') {
      await requireQkOutputProfile(log);
    }
    const { nestOptions, spotColorOption } = await optionsOfProduct(productType);
    const jobConfig: NestConfig = { ...nestConfigOf(nestOptions), ...order.config };
    const groupKeys = await sortGroupsByPartHeight(Object.keys(groupedItems), groupedItems, log);
    if (groupKeys.length === 0) {
      log.log('No groups to nest - skipping');
      return null;
    }
    this.#status = { ...this.#status, currentJob: { jobId, config: jobConfig }, totalGroups: groupKeys.length };
    log.log(`${jobId}: ${groupKeys.length} groups, gap ${nestOptions.gap} mm, single parts ${jobConfig.spacing} mm`);

    const workFolder = workFolderOf(productType);
    const uuid = groupedItems[groupKeys[0]!]?.[0]?.uuid;
    const output = uuid ? newRun(workFolder, uuid) : null;
    // What an earlier job left there must not be taken for this one's.
    if (output) await withRunFolder(output.folder, () => rm(output.folder, { recursive: true, force: true }));

    const job: JobOrder = { jobId, groupedItems, groupKeys, productType, config: jobConfig, nestOptions, output };
    const mayFitLater = await isAnyBeingPrepared(groupedItems);
    const sheet = await this.#place(
      job,
      {
        progress: (progress) => {
          this.#status = { ...this.#status, currentGroupIndex: progress.groupIndex };
          this.#tell(() => this.mediator.notification('NestingProgress', { jobId, ...progress }));
        },
        placed: (group) => {
          this.#status = { ...this.#status, groupResults: [...this.#status.groupResults, group] };
        },
      },
      signal,
    );
    signal.throwIfAborted();
    if (sheet.groupResults.every(({ placement }) => placement.polygons.length === 0)) {
      throw new FailureToTell('No part was placed', t(mayFitLater ? 'nesting.notPrepared' : 'nesting.nothingPlaced'));
    }
    const result = await finishJob(
      { ...job, startedAt, workFolder, spotColorOption },
      sheet,
      // As they are now: the user may have changed them while the sheet was placed.
      await loadOutputSettings(),
      this.#thumbnail,
      log,
    );
    signal.throwIfAborted();
    return result;
  }
}

/** Else the user would see the job end without a sheet. */
function messageToUser(error: unknown): string {
  if (error instanceof FailureToTell) return error.userMessage;
  return [t('nesting.failed'), folderFaultText(messageOf(error))].filter(Boolean).join('\n');
}

async function loadOutputSettings() {
  return { keyring: await loadOptions('nesting_options'), sticker: await loadOptions('sticker_nesting_options') };
}

/** Null when nothing was saved or it cannot be read: the job then goes on with what is usual. */
async function loadOptions(key: 'nesting_options' | 'sticker_nesting_options'): Promise<NestingOptionsRecord | null> {
  try {
    return (await serviceRegistry.get('settings')?.loadSettings(key)) ?? null;
  } catch (error) {
    log.warn(`${key}: ${messageOf(error)}`);
    return null;
  }
}
