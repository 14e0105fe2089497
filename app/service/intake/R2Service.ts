import type { OutlineFolders } from '../../shared/channels/index.ts';
import { messageOf } from '../../shared/errors.ts';
import { announced } from '../../shared/intake/announcement.ts';
import type { IntakeRowRef } from '../../shared/intake/orderRow.ts';
import { config } from '../../shared/mediator/Config.ts';
import type { PeerMessage, Responds } from '../../shared/mediator/events.ts';
import { Service, type ServiceContext } from '../base/Service.ts';
import { Archives } from './archives/Archives.ts';
import type { CustomerIntake } from './CustomerIntake.ts';
import { Deliveries } from './delivery/Deliveries.ts';
import { DirectIntake } from './direct/DirectIntake.ts';
import { dispatchFile } from './dispatchFile.ts';
import { CustomerDownloads } from './downloads/CustomerDownloads.ts';
import { removeOldParts } from './downloads/fetchPart.ts';
import { CoverSheets } from './folders/CoverSheets.ts';
import { CustomerFolders } from './folders/CustomerFolders.ts';
import { IntakeCore } from './IntakeCore.ts';
import { Inspection } from './inspection/Inspection.ts';
import { ResultViews } from './jobs/ResultViews.ts';
import { LeftFiles } from './LeftFiles.ts';
import { OrderDownloads } from './orders/OrderDownloads.ts';
import { HoldingCleanup } from './originals/HoldingCleanup.ts';
import { openRetention } from './originals/IntakeRetention.ts';
import { Originals } from './originals/Originals.ts';
import { OutlineCopies } from './outlines/OutlineCopies.ts';
import { Recovery } from './Recovery.ts';
import { intakeKey } from './records/keys.ts';
import { AutoReupload } from './reupload/AutoReupload.ts';
import { postReuploadApi } from './reupload/postReuploadApi.ts';
import type { ReceivedFile } from './steps.ts';
import { InspectSummaries } from './summary/InspectSummaries.ts';

/** Calls back whenever the computer has woken up. */
type OnResume = (listener: () => void) => unknown;

/**
 * Customers' files, from their announcement to their folder and on. Each step is a class of its own; here they are put
 * together, started and stopped, and asked by the shell.
 */
export class R2Service
  extends Service
  implements CustomerIntake, Responds<'ServerDownloadKey' | 'SocketConnect' | 'SocketReconnect'>
{
  readonly #core: IntakeCore;
  readonly #folders: CustomerFolders;
  readonly #holdingCleanup: HoldingCleanup;
  readonly #originals: Originals;
  readonly #summaries: InspectSummaries;
  readonly #autoReupload: AutoReupload;
  readonly #deliveries: Deliveries;
  readonly #outlines: OutlineCopies;
  readonly #inspection: Inspection;
  readonly #archives: Archives;
  readonly #coverSheets: CoverSheets;
  readonly #direct: DirectIntake;
  readonly #downloads: CustomerDownloads;
  readonly #orders: OrderDownloads;
  readonly #left: LeftFiles;
  readonly #missedFiles: Recovery;
  /** On its own: a customer's large file may take hours. */
  readonly #missedOrders: Recovery;
  readonly #views: ResultViews;
  #tidied: Promise<void> | undefined;
  #polls: NodeJS.Timeout | undefined;

  constructor(
    ctx: ServiceContext,
    private readonly onResume: OnResume,
  ) {
    const core = new IntakeCore(ctx);
    super({ ...ctx, logger: core.logger });
    this.#core = core;
    this.#folders = new CustomerFolders(core, async (submitId) => {
      const record = await core.results.load(intakeKey(submitId));
      return record?.folder ?? null;
    });
    this.#views = new ResultViews(core, this.#folders);
    const retention = openRetention(core);
    this.#holdingCleanup = new HoldingCleanup(core, retention, () => this.#deliveries.removeLeftovers());
    this.#originals = new Originals(core, retention, (baseDir) => void this.#holdingCleanup.kept(baseDir));
    this.#summaries = new InspectSummaries(core, () => this.#folders.resolveIntakeDir());
    this.#autoReupload = new AutoReupload(core, this.#summaries, postReuploadApi);
    const sendSummary = (recordPath: string) => void this.#summaries.send(recordPath);
    this.#deliveries = new Deliveries(core, (recordPath) => void this.#summaries.send(recordPath, 'print_copy'));
    this.#outlines = new OutlineCopies(core, (recordPath) => void this.#summaries.send(recordPath, 'outline'));
    this.#inspection = new Inspection(core, this.#originals, {
      ask: postReuploadApi,
      sendSummary,
      deliveries: this.#deliveries,
      outlines: this.#outlines,
    });
    this.#coverSheets = new CoverSheets(core);
    this.#archives = new Archives(core, this.#originals, {
      inspect: (order) => this.#inspection.queue(order),
      sendSummary,
    });
    const next = {
      originalsPolicy: (baseDir: string) => this.#originals.policy(baseDir),
      receive: (file: ReceivedFile) => this.#receive(file),
    };
    this.#downloads = new CustomerDownloads(core, this.#folders, next);
    this.#direct = new DirectIntake(core, next);
    this.#orders = new OrderDownloads(core);
    this.#left = new LeftFiles(core, {
      receive: next.receive,
      reopen: (zip, ...unpacked) => {
        void this.#coverSheets.request(zip);
        return this.#archives.reopen(zip, ...unpacked);
      },
      expectListed: (key) => this.#downloads.expectListed(key),
    });
    this.#missedFiles = new Recovery(
      'intake',
      async () => {
        await this.#tidyUp();
        await this.#goOn();
        return (await this.#downloads.checkPending()).listed;
      },
      core.logger,
    );
    this.#missedOrders = new Recovery(
      '주문',
      async () => {
        await this.#tidyUp();
        return this.#orders.fetchMissed();
      },
      core.logger,
    );
  }

  /** What has to be fetched may take hours: nobody waits for that. */
  override async start(): Promise<void> {
    await this.#tidyUp();
    await this.#direct.start().catch((error) => {
      this.logger.warn('[R2Service] 직접 접수 시작 점검 실패:', messageOf(error));
    });
    void this.#goOn();
    this.#deliveries.start();
    void this.#outlines.start();
    this.#holdingCleanup.start();
    void this.#summaries.resendLater().then(() => this.#autoReupload.startupScan());
    void this.#fetchMissed();
  }

  override async stop(): Promise<void> {
    clearInterval(this.#polls);
    this.#missedFiles.stop();
    this.#missedOrders.stop();
    this.#deliveries.stop();
    this.#outlines.stop();
    this.#holdingCleanup.stop();
    this.#summaries.stop();
    this.#autoReupload.stop();
    await this.flushIntakeResults();
  }

  /**
   * Puts in order what the last run has left, once. The web service may announce files before this service starts: they
   * wait for it, or what is done for them would count as left too.
   */
  #tidyUp(): Promise<void> {
    this.#tidied ??= (async () => {
      await this.#core.results.init();
      await this.#inspection.start();
      await this.#archives.start();
      await this.#orders.start();
    })();
    return this.#tidied;
  }

  /** A file that is taken up again asks for its cover sheet by itself. */
  async #goOn(): Promise<void> {
    await this.#left.goOn();
    await this.#coverSheets.goOn();
  }

  async #fetchMissed(): Promise<void> {
    this.onResume(() => this.#catchUp('power-resume'));
    const { intakePollIntervalMs: intervalMs } = config;
    if (intervalMs > 0) {
      this.#polls = setInterval(() => {
        this.#missedFiles.trigger('periodic');
        this.#missedOrders.trigger('periodic');
      }, intervalMs).unref();
      this.logger.log('[R2Service] 주기적 intake 폴 시작:', { intervalMs });
    } else {
      this.logger.log('[R2Service] 주기적 intake 폴 비활성(intakePollIntervalMs=0)');
    }
    void this.#missedOrders.run('start');
    await removeOldParts();
    await this.#missedFiles.run('start');
  }

  /** After a time in which nothing that was announced could reach us. */
  #catchUp(reason: string): void {
    this.#orders.expectMissed();
    void this.#summaries.resendUndelivered();
    this.#missedFiles.trigger(reason);
    this.#missedOrders.trigger(reason);
  }

  async respondToServerDownloadKey(message: PeerMessage): Promise<void> {
    const source = announced(message, 'source');
    this.logger.log('[R2Service] DOWNLOAD_KEY received:', { source, key: announced(message, 'key', 'downloadKey') });
    await this.#tidyUp();
    await (source === 'customer_intake' ? this.#downloads : this.#orders).receive(message);
  }

  /** The list of orders could not be had at the start when the line came later. */
  respondToSocketConnect(): void {
    this.#missedOrders.trigger('socket-connect');
  }

  respondToSocketReconnect(): void {
    this.#catchUp('socket-reconnect');
  }

  #receive(file: ReceivedFile): void {
    void this.#coverSheets.request(file); // It waits until archives are unpacked and all files of the folder have come.
    dispatchFile(file, {
      inspect: (order) => this.#inspection.queue(order),
      unzip: (zip) => void this.#archives.queue(zip),
      placeOther: (other) => void this.#placeOther(other),
    });
  }

  async #placeOther(file: ReceivedFile): Promise<void> {
    await this.#originals.placeOther(file);
    await this.#core.results.markProcessed(file.ref);
  }

  // ---- What the shell asks ----------------------------------------------------------------------

  async flushIntakeResults(): Promise<void> {
    await this.#core.results.flush().catch((error) => {
      this.logger.warn('[R2Service] 결과 기록 저장 실패:', messageOf(error));
    });
  }

  intakeJobSnapshot() {
    return this.#core.jobs.snapshot();
  }

  resolveIntakeFolderLadder(...submission: Parameters<CustomerIntake['resolveIntakeFolderLadder']>) {
    return this.#folders.resolveIntakeFolderLadder(...submission);
  }

  getIntakeResultSummaries(rows: readonly IntakeRowRef[]) {
    return this.#views.getIntakeResultSummaries(rows);
  }

  getIntakeResultDetail(row: IntakeRowRef) {
    return this.#views.getIntakeResultDetail(row);
  }

  addDirectIntake(...given: Parameters<CustomerIntake['addDirectIntake']>) {
    return this.#direct.add(...given);
  }

  listDirectIntakes() {
    return this.#direct.batches.list();
  }

  getDirectIntakeDetail(id: string) {
    return this.#direct.batches.detail(id);
  }

  directIntakeFolder(id: string) {
    return this.#direct.batches.folder(id);
  }

  deleteDirectIntakes(ids: readonly string[]) {
    return this.#direct.batches.remove(ids);
  }

  retryPrintCopyNow() {
    return this.#deliveries.retryPrintCopyNow();
  }

  retryImposeSendNow() {
    return this.#deliveries.retryImposeSendNow();
  }

  shutdownOutlineQueue(): void {
    this.#outlines.stop();
  }

  intakeOutlineStatus() {
    return this.#outlines.status();
  }

  intakeOutlineRow(key: string) {
    return this.#outlines.row(key);
  }

  outlineEngineSupported() {
    return this.#outlines.isSupported();
  }

  checkOutlinePath(folders: OutlineFolders) {
    return this.#outlines.checkFolder(folders);
  }

  applyOutlineSettings() {
    return this.#outlines.applySettings();
  }
}
