import { basename, join } from 'node:path';
import type { FileContent } from '../../../node/fileSha256.ts';
import { runtime } from '../../../node/runtime.ts';
import { getCurrentLanguage } from '../../../shared/i18n/i18n.ts';
import {
  type AutoFolder,
  type ImposeSidecar,
  resolveSendKind,
  SIDECAR_SUFFIX,
} from '../../../shared/impose/autoLink.ts';
import { isAiName } from '../../../shared/intake/madeNames.ts';
import { kindDirs } from '../../impose/auto/kindFolders.ts';
import type { IntakeCore } from '../IntakeCore.ts';
import { folderKey } from '../records/keys.ts';
import type { InspectionOrder } from '../steps.ts';
import { type CopyOrder, PrintCopyQueue } from './PrintCopyQueue.ts';

export interface FileToImpose
  extends Pick<InspectionOrder, 'productLabel' | 'bundle' | 'contentCode' | 'submitId' | 'targetDir'>,
    Pick<CopyOrder, 'srcBase'> {
  /** What would be printed; null when there is nothing. */
  src: string | null;
  damaged: boolean;
  /** Of the file as it was received. */
  content: FileContent | null;
  /** It was announced by an earlier run, which ended in the middle. */
  wasAnnounced?: boolean;
}

/** He has switched sending off, or has taken the file away. */
const OF_THE_USER: readonly string[] = ['off', 'source_missing'];

/** Sends customers' files into the folders from which imposition takes them. */
export class ImposeSends {
  readonly queue: PrintCopyQueue;

  constructor(private readonly core: IntakeCore) {
    this.queue = new PrintCopyQueue(
      {
        folder: join(runtime().userDataDir, 'intake-impose-send'),
        label: 'ImposeSendQueue',
        destination: async () => {
          const { imposeSend, imposePath } = await core.readSettings();
          return imposeSend ? imposePath.trim() : '';
        },
        detailsOf: ({ subdir, sidecar }) => ({
          subfolder: async (destination) => {
            const folders = await kindDirs(destination, subdir as AutoFolder, {
              lang: getCurrentLanguage(),
              create: true,
            });
            return folders[0]!;
          },
          sidecar: sidecar && { ending: SIDECAR_SUFFIX, record: sidecar },
        }),
        retried: async ({ name, meta }, outcome) => {
          const { status, attempts } = outcome;
          const failure = outcome.status === 'failed' ? { error: outcome.error, final: outcome.final } : {};
          if (failure.final !== false) {
            core.logger.log('[R2Service] 조판으로 보내기(다시 시도):', { ...meta, status, attempts, ...failure });
          }
          if (failure.final && !OF_THE_USER.includes(failure.error)) await this.#tellOf(name);
        },
      },
      core.logger,
    );
  }

  async #tellOf(file: string): Promise<void> {
    const folder = (await this.core.readSettings()).imposePath.trim();
    const trouble = { kind: 'sendsGivenUp', folder, files: [file] } as const;
    await this.core.mediator.request('KeepUntilRead', { spot: 'intake_sends', trouble });
  }

  /**
   * From now on the file comes there, whatever happens to the application. The answer sends it; neither ever fails: what
   * does not arrive is sent again later. Null: it does not go there.
   */
  async announce(file: FileToImpose): Promise<(() => Promise<void>) | null> {
    const { imposeSend, imposePath, imposeDefaultKind } = await this.core.settings();
    const kind = resolveSendKind({ ...file, defaultKind: imposeDefaultKind });
    if (!imposeSend || !imposePath.trim() || kind === 'none') return null;
    const { logger } = this.core;
    const { src, damaged } = file;
    if (damaged || !src || isAiName(src)) {
      const why = damaged ? '위험 판정' : '일러 파일 보정본 없음';
      logger.log(`[R2Service] 조판으로 보내기: ${why} — 보내지 않음`, { kind });
      return null;
    }
    const sidecar: ImposeSidecar = {
      v: 1,
      kind,
      product: file.productLabel,
      intakeRef: {
        contentCode: file.contentCode,
        submitId: file.submitId,
        orderKey: folderKey(file.targetDir),
      },
      content: file.content && { sha256: file.content.hash, size: file.content.size },
      receivedAt: new Date().toISOString(),
    };
    const order = { src, srcBase: file.srcBase, name: basename(src), subdir: kind, sidecar, meta: { kind } };
    const item = await this.queue.announce(order, file);
    return async () => {
      const result = await this.queue.deliver(item);
      const failure = result.status === 'failed' ? { error: result.error, retry: result.retry } : {};
      logger.log('[R2Service] 조판으로 보내기:', { kind, status: result.status, ...failure });
    };
  }
}
