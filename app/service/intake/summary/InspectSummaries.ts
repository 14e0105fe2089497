import { readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { readText } from '../../../node/files.ts';
import { runtime } from '../../../node/runtime.ts';
import { messageOf } from '../../../shared/errors.ts';
import { localParts } from '../../../shared/intake/localTime.ts';
import { config } from '../../../shared/mediator/Config.ts';
import { answerWithin } from '../../../shared/timeLimit.ts';
import { buildTag, getBuildInfo } from '../../base/buildInfo.ts';
import type { IntakeCore } from '../IntakeCore.ts';
import { changeInspectRecord, recordFolders } from '../records/inspectRecord.ts';
import { isWorthRepeating, postRecord } from '../webRequest.ts';
import { buildInspectPayload } from './inspectPayload.ts';
import { mergeSendReasons, type ResendReason, resendReasonFor, type SendReason } from './sendReasons.ts';
import { type Fields, fields } from './shapes.ts';

const RESEND_START_MS = 30_000;
const RESEND_GAP_MS = 1000;
const RESEND_DAYS = 30;
const MOST_ATTEMPTS = 5;
/** Another try of the same summary would be refused the same way. */
const PERMANENT_ERRORS: readonly unknown[] = ['http_400', 'http_413'];
const POST_LIMIT_MS = 30_000;

export type SendResult = 'sent' | 'failed' | `skipped:${'unreadable' | 'direct' | 'no_content_code' | 'no_qk_id'}`;

/** What came of one POST: no status when there was no answer. */
interface PostOutcome {
  status: number | null;
  error: string | null;
}

interface Sending {
  done: Promise<SendResult>;
  /** One more send for all who asked meanwhile. */
  next?: { reasons: SendReason[]; result: Promise<SendResult> };
}

/**
 * Tells the web service what was found in each file, and again when that changes. Nobody waits for it. What could not be
 * sent is sent when the line is back, or after the next start: each record knows by itself whether the web service has it.
 */
export class InspectSummaries {
  /** Hears of every submission when a first summary of its files has ended, also where it did not arrive. */
  afterSend?: (submitId: string) => void;
  readonly #core: IntakeCore;
  /** The folder below which customers' folders lie. */
  readonly #saveFolder: () => Promise<string | null>;
  readonly #sending = new Map<string, Sending>();
  /** Records that did not arrive in this run. */
  readonly #undelivered = new Set<string>();
  readonly #stop = new AbortController();
  #build: string | null | undefined;

  constructor(core: IntakeCore, saveFolder: () => Promise<string | null>) {
    this.#core = core;
    this.#saveFolder = saveFolder;
  }

  /** After the start has become quiet. */
  async resendLater(): Promise<void> {
    await wait(RESEND_START_MS, undefined, { ref: false, signal: this.#stop.signal }).catch(() => undefined);
    await this.resendPending().catch((error) => {
      this.#core.logger.warn('[R2Service] 검사 요약 재전송 실패:', messageOf(error));
    });
  }

  stop(): void {
    this.#stop.abort();
  }

  isSending(recordPath: string): boolean {
    return this.#sending.has(recordPath);
  }

  /** Requests for a record that is on its way share one more send, which takes its newest state along. */
  send(recordPath: string, reason: SendReason = 'live'): Promise<SendResult> {
    const sending = this.#sending.get(recordPath);
    if (!sending) return this.#begin(recordPath, [reason]);
    if (sending.next) {
      sending.next.reasons.push(reason);
    } else {
      const reasons = [reason];
      sending.next = { reasons, result: sending.done.then(() => this.#begin(recordPath, reasons)) };
    }
    return sending.next.result;
  }

  #begin(recordPath: string, reasons: readonly SendReason[]): Promise<SendResult> {
    const done = this.#sendOnce(recordPath, mergeSendReasons(reasons)).catch((error): SendResult => {
      this.#core.logger.warn('[R2Service] 검사 요약 전송 처리 실패:', messageOf(error));
      return 'failed';
    });
    const sending: Sending = { done };
    this.#sending.set(recordPath, sending);
    void done.then((result) => {
      if (!sending.next) this.#sending.delete(recordPath);
      if (result === 'failed' || result === 'skipped:no_qk_id') this.#undelivered.add(recordPath);
      else this.#undelivered.delete(recordPath);
    });
    return done;
  }

  async #sendOnce(recordPath: string, reason: SendReason): Promise<SendResult> {
    const record = await readJson(recordPath);
    if (!record) return 'skipped:unreadable';
    const source = fields(record['source']) ?? {};
    if (source['direct']) return 'skipped:direct';
    if (!source['content_code']) return 'skipped:no_content_code';
    const resendReason = resendReasonFor(reason, fields(record['server']));
    try {
      return await this.#tell(record, recordPath, reason, resendReason);
    } finally {
      if (!resendReason && source['submit_id']) this.afterSend?.(String(source['submit_id']));
    }
  }

  async #tell(
    record: Fields,
    recordPath: string,
    reason: SendReason,
    resendReason: ResendReason | null,
  ): Promise<SendResult> {
    const content_code = fields(record['source'])?.['content_code'];
    const qkId = await this.#core.qkId();
    if (!qkId) {
      this.#core.logger.warn('[R2Service] 검사 요약 전송 skip — qk_id 없음:', { content_code });
      return 'skipped:no_qk_id';
    }

    this.#build ??= buildTag(getBuildInfo().bridge);
    const { payload, dropped } = buildInspectPayload(record, {
      qkId,
      qkVersion: runtime().version,
      qkBuild: this.#build,
      intakeRoot: await this.#saveFolder().catch(() => null),
      resendReason,
    });
    if (dropped.length > 0) {
      this.#core.logger.warn('[R2Service] 검사 요약: 경로·접수 폴더 이름이 든 값을 빼고 보냄:', {
        content_code,
        dropped,
      });
    }
    const outcome = await post(payload);
    const { level } = payload['result'] as Fields;
    this.#core.logger.log('[R2Service] 검사 요약 전송:', { content_code, level, ...outcome, reason, resendReason });
    // A web service that does not know summaries yet gets them once it does.
    if (outcome.status !== 404) await this.#remember(recordPath, record['inspected_at'], outcome, resendReason);
    return isAccepted(outcome) ? 'sent' : 'failed';
  }

  /** In the record, unless the file has been inspected again meanwhile. */
  async #remember(
    recordPath: string,
    inspectedAt: unknown,
    outcome: PostOutcome,
    resendReason: ResendReason | null,
  ): Promise<void> {
    const { status, error } = outcome;
    await changeInspectRecord(this.#core, recordPath, (record) => {
      if (record.inspected_at !== inspectedAt) return;
      const before = fields(record['server']) ?? {};
      const attempts = Number(before['attempts'] ?? 0) + 1;
      if (isAccepted(outcome)) {
        record['server'] = { sent_at: new Date().toISOString(), attempts, last_error: null };
        return;
      }
      const last_error = status === null ? `network: ${error?.slice(0, 80)}` : `http_${status}`;
      record['server'] = {
        sent_at: resendReason ? before['sent_at'] : null,
        attempts,
        last_error,
        ...(resendReason && {
          resend_pending: resendReason,
          resend_failures: Number(before['resend_failures'] ?? 0) + 1,
        }),
      };
    }).catch((failure) => {
      this.#core.logger.warn('[R2Service] 검사 기록 전송 상태 저장 실패:', messageOf(failure));
    });
  }

  /** Everything that the web service should have and has not, the oldest first. */
  async resendPending(gapMs = RESEND_GAP_MS): Promise<void> {
    await this.#resend(await recordsToSend(), gapMs);
  }

  /** The line was down for a while. It never fails. */
  async resendUndelivered(gapMs = RESEND_GAP_MS): Promise<void> {
    const waiting: string[] = [];
    for (const path of this.#undelivered) {
      const record = await readJson(path);
      if (record && isToSend(record)) waiting.push(path);
    }
    await this.#resend(waiting, gapMs);
  }

  async #resend(waiting: readonly string[], gapMs: number): Promise<void> {
    if (waiting.length > 0) this.#core.logger.log('[R2Service] 검사 요약 재전송 대상:', waiting.length);
    for (const [index, path] of waiting.entries()) {
      if (index > 0) await wait(gapMs, undefined, { ref: false });
      if (this.#stop.signal.aborted) return;
      await this.send(path, 'resend');
    }
  }
}

const isAccepted = ({ status }: PostOutcome) => status !== null && status >= 200 && status < 300;

async function post(payload: object): Promise<PostOutcome> {
  for (let attempt = 0; ; attempt++) {
    const outcome = await postOnce(payload);
    const pause = config.reportRetryMs[attempt];
    if (!isWorthRepeating(outcome.status) || pause === undefined) return outcome;
    await wait(pause);
  }
}

async function postOnce(payload: object): Promise<PostOutcome> {
  try {
    const { ok, status, text } = await answerWithin(POST_LIMIT_MS, postRecord(config.intakeInspectUrl, payload));
    return { status, error: ok ? null : text.slice(0, 120).replace(/\s+/g, ' ') };
  } catch (error) {
    return { status: null, error: messageOf(error).slice(0, 120) };
  }
}

async function recordsToSend(): Promise<string[]> {
  const oldest = Date.now() - RESEND_DAYS * 86_400_000;
  const { y, mo } = localParts(new Date(oldest));
  const waiting: { path: string; at: number }[] = [];
  for (const folder of await recordFolders(`${y}-${mo}`)) {
    for (const name of await readdir(folder).catch(() => [])) {
      const path = join(folder, name);
      const record = name.endsWith('.json') ? await readJson(path) : null;
      const at = Date.parse(String(record?.['inspected_at']));
      if (record && at >= oldest && isToSend(record)) waiting.push({ path, at });
    }
  }
  return waiting.sort((a, b) => a.at - b.at).map(({ path }) => path);
}

function isToSend(record: Fields): boolean {
  const source = fields(record['source']) ?? {};
  if (source['direct'] || !source['content_code']) return false;
  const server = fields(record['server']) ?? {};
  const isChanged = resendReasonFor('resend', server) !== null;
  const tries = Number(server[isChanged ? 'resend_failures' : 'attempts'] ?? 0);
  return (isChanged || !server['sent_at']) && tries < MOST_ATTEMPTS && !PERMANENT_ERRORS.includes(server['last_error']);
}

async function readJson(path: string): Promise<Fields | null> {
  try {
    return fields(JSON.parse((await readText(path)) ?? 'null'));
  } catch {
    return null; // Gone or damaged: there is nothing to tell of it.
  }
}
