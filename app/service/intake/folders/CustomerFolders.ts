import { basename, dirname, join } from 'node:path';
import { isFolder, readFolder } from '../../../node/files.ts';
import { hotFolderOf } from '../../../shared/hotFolder.ts';
import { submissionTime } from '../../../shared/intake/localTime.ts';
import { orderIdentity } from '../../../shared/intake/orderIdentity.ts';
import { intakeOrderInfo } from '../../../shared/intake/orderInfo.ts';
import type { ReacceptFields } from '../../../shared/intake/orderRow.ts';
import { isReacceptDirName, parseReaccept, reacceptDirName } from '../../../shared/intake/reaccept.ts';
import type { IntakeOrderInfo, OrderIdentity, ReacceptInfo } from '../../../shared/intake/receivedFile.ts';
import type { IntakeCore } from '../IntakeCore.ts';
import { changeFolderLines } from '../records/folderLines.ts';
import { intakeSubdir, intakeSubdirParts, type OrderFacts } from './layout.ts';

/** As a row of the screens has them. */
export type RowOrderFacts = Partial<IntakeOrderInfo> & ReacceptFields;

/** Where this computer has put a submission, by its id. */
type RecordedFolder = (submitId: string) => Promise<string | null>;

/** Where customers' files go, and where they went. */
export class CustomerFolders {
  constructor(
    private readonly core: IntakeCore,
    private readonly recordedFolder: RecordedFolder,
  ) {}

  /** The folder that holds all customers' folders; null when none is set and no hot folder can stand in. */
  async resolveIntakeDir(): Promise<string | null> {
    const savePath = (await this.core.settings()).savePath.trim();
    if (savePath) return savePath;
    const hotFolder = hotFolderOf(await this.core.mediator.request('GetHotFolder'));
    if (!hotFolder) return null;
    this.core.logger.warn('[R2Service] customer_intake: 저장 경로 미설정 → 핫폴더 폴백:', hotFolder);
    return hotFolder;
  }

  /** What an announcement says of its order. Names go by the settings of this moment, whatever they are later. */
  async announcedOrder(source: unknown): Promise<IntakeOrderInfo> {
    const { nameBasis, nameOrder } = await this.core.settings();
    const order = { ...intakeOrderInfo(source), basis: nameBasis, nameOrder };
    const reaccept = parseReaccept(source);
    if (!reaccept || orderIdentity(order)) return { ...order, reaccept };
    this.core.logger.warn(
      '[R2Service] 재접수 정보가 거래처 PIN 접수에 붙어 옴 — 무시(일반 접수로):',
      reaccept.noticeId,
    );
    return { ...order, reaccept: null };
  }

  /** Where a received file goes. */
  async targetDir(
    baseDir: string,
    clientLabel: string,
    submittedAt: string | null,
    order: OrderFacts,
  ): Promise<string> {
    if (!order?.reaccept) return intakeSubdir(baseDir, clientLabel, submittedAt, order);
    const { folder, source } = await this.#reacceptBaseFolder(baseDir, clientLabel, submittedAt, order, order.reaccept);
    const name = reacceptDirName(submissionTime(submittedAt));
    this.core.logger.log('[R2Service] 재접수 폴더:', { notice_id: order.reaccept.noticeId, source, name });
    return join(folder, name);
  }

  /**
   * Notes in the folder of files that were asked for again why they are there, once. Its report begins with that, so this
   * comes before the first file is inspected.
   */
  async markReacceptFolder(targetDir: string, { noticeId, requestedAt }: ReacceptInfo): Promise<void> {
    try {
      await changeFolderLines(this.core, targetDir, (lines) => {
        if (lines.reaccept) return false;
        lines.reaccept = { notice_id: noticeId, requested_at: requestedAt || null };
        return true;
      });
    } catch (error) {
      this.core.logger.warn('[R2Service] 재접수 폴더 안내 줄 기록 실패(다운로드는 정상):', error);
    }
  }

  /** The customer's folder by the rules and settings of now. */
  async resolveIntakeFolder(
    clientLabel: string,
    submittedAt: string | null,
    order: OrderFacts,
  ): Promise<string | null> {
    const baseDir = await this.resolveIntakeDir();
    return baseDir && intakeSubdir(baseDir, clientLabel, submittedAt, await this.#withNameBasis(order));
  }

  /**
   * Where the files of a submission may lie, the likeliest folder first; null without a base folder. The order may carry
   * the fields of a row that the shop asked for again.
   */
  async resolveIntakeFolderLadder(
    clientLabel: string,
    submittedAt: string | null,
    rowOrder: RowOrderFacts | null,
    { submitId = null }: { submitId?: string | null } = {},
  ): Promise<string[] | null> {
    const baseDir = await this.resolveIntakeDir();
    if (!baseDir) return null;
    const order = await this.#withNameBasis(rowOrder);
    const customer = orderIdentity(order);
    const reaccept = order?.reaccept === undefined ? customer && parseReaccept(rowOrder) : order.reaccept;
    const ladder = [submitId && (await this.#recorded(submitId))];

    if (reaccept) {
      const base = await this.#reacceptBaseFolder(baseDir, clientLabel, submittedAt, order, reaccept);
      const name = reacceptDirName(submissionTime(submittedAt));
      ladder.push(join(base.folder, name));
      if (base.source !== 'record' && customer) {
        const found = await scanOrderFolder(dirname(base.folder), customer);
        ladder.push(found && join(found, name));
      }
      ladder.push(base.folder);
    }

    const firstTime = reaccept?.baseSubmittedAt || submittedAt;
    const { dateDir, segments } = intakeSubdirParts(baseDir, clientLabel, firstTime, order);
    const levels = segments.map((_, index) => join(dateDir, ...segments.slice(0, segments.length - index)));
    const [folder = dateDir, ...above] = levels;
    ladder.push(folder, customer && (await scanOrderFolder(dirname(folder), customer)), ...above, dateDir);
    return [...new Set(ladder.flatMap((path) => path || []))];
  }

  /** The folder of the submission that the shop's request was about. */
  async #reacceptBaseFolder(
    baseDir: string,
    clientLabel: string,
    submittedAt: string | null,
    order: OrderFacts,
    { baseSubmitId, baseSubmittedAt }: ReacceptInfo,
  ): Promise<{ folder: string; source: 'record' | 'rebuilt' | 'current' }> {
    // The record stays right when names go by somebody else now.
    const recorded = baseSubmitId && (await this.#recorded(baseSubmitId));
    if (recorded) {
      const folder = isReacceptDirName(basename(recorded)) ? dirname(recorded) : recorded;
      if (await isFolder(folder)) return { folder, source: 'record' };
    }
    return {
      folder: intakeSubdir(baseDir, clientLabel, baseSubmittedAt || submittedAt, order),
      source: baseSubmittedAt ? 'rebuilt' : 'current',
    };
  }

  #recorded(submitId: string): Promise<string | null> {
    return this.recordedFolder(submitId).catch(() => null); // The folder can be found without it.
  }

  async #withNameBasis(order: OrderFacts): Promise<OrderFacts> {
    return order && { basis: (await this.core.settings()).nameBasis, ...order };
  }
}

/**
 * A customer's folder as it is on disk. Rows of the screens know neither the full number in its name nor, always, whose
 * name it has; the last digits they know.
 */
async function scanOrderFolder(parent: string, { name, who, tel4 }: OrderIdentity): Promise<string | null> {
  if (!tel4) return null;
  const hits = (await foldersIn(parent)).filter((folder) => {
    const number = /\(([\d-]+)\)$/.exec(folder)?.[1];
    return number ? number.replaceAll('-', '').endsWith(tel4) : folder.endsWith(`-${tel4}`);
  });
  const hit = hits.find((folder) => folder.startsWith(`${name} (`) || folder === who) ?? hits[0];
  return hit ? join(parent, hit) : null;
}

const MOST_SIBLINGS = 20;

export interface PriorFolder {
  folder: string;
  where: 'parent' | 'reaccept';
}

/** The folders that hold what the customer sent before he was asked to send it again, the newest first. */
export async function reacceptPriorFolders(targetDir: string): Promise<PriorFolder[]> {
  const own = basename(targetDir).normalize('NFC');
  if (!isReacceptDirName(own)) return [];
  const parent = dirname(targetDir);
  const siblings = (await foldersIn(parent))
    .filter((name) => isReacceptDirName(name) && name.normalize('NFC') !== own)
    .sort()
    .reverse()
    .slice(0, MOST_SIBLINGS);
  return [
    { folder: parent, where: 'parent' },
    ...siblings.map((name) => ({ folder: join(parent, name), where: 'reaccept' as const })),
  ];
}

/** Names of the real folders; links lead elsewhere. None where there is nothing to be read. */
async function foldersIn(parent: string): Promise<string[]> {
  const entries = await readFolder(parent).catch(() => []);
  return entries.filter((entry) => entry.isDirectory()).map(({ name }) => name);
}
