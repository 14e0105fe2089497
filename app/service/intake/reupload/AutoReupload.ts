import { messageOf } from '../../../shared/errors.ts';
import { localParts } from '../../../shared/intake/localTime.ts';
import { KeyedQueue } from '../../../shared/serial.ts';
import type { IntakeCore } from '../IntakeCore.ts';
import type { IntakeResultRecord } from '../jobs/resultRecord.ts';
import { type InspectRecord, readInspectRecord } from '../records/inspectRecord.ts';
import { intakeKey } from '../records/keys.ts';
import type { InspectSummaries } from '../summary/InspectSummaries.ts';
import { fields, list } from '../summary/shapes.ts';
import { type AutoReuploadStatus, type FailedRequest, isFinal } from './AutoReuploadStatus.ts';
import type { postReuploadApi, ReuploadAnswer } from './postReuploadApi.ts';
import {
  classifyResponse,
  decideWithServer,
  evaluateLocal,
  filesOf,
  isToJudge,
  lastStepEnded,
  STALE_MS,
} from './reuploadRules.ts';

const TIMES = {
  /** The end of one step often brings the next. */
  settleMs: 1500,
  /** Between two tries to tell the web service what it has to know first. */
  tickMs: 600_000,
};
/** The first, and one after the next start. */
const MAX_ATTEMPTS = 2;

/**
 * Once all files of a submission are done, tells the web service which of them are no good, so that it can ask the
 * customer for new ones: once for each submission. Whether it does is its own decision.
 */
export class AutoReupload {
  readonly #settling = new Map<string, NodeJS.Timeout>();
  readonly #judgements = new KeyedQueue();
  /** Submissions of which the web service lacks some inspections: the paths of these. */
  readonly #deferred = new Map<string, readonly string[]>();
  /** When the last step had ended of those that were judged: until the next one, nothing new is to be found. */
  readonly #judged = new Map<string, number>();
  #tick: NodeJS.Timeout | undefined;
  #isStopped = false;

  constructor(
    private readonly core: IntakeCore,
    private readonly summaries: Pick<InspectSummaries, 'send' | 'isSending' | 'afterSend'>,
    private readonly ask: typeof postReuploadApi,
    private readonly times = TIMES,
  ) {
    core.afterChange.submission = (key) => this.soon(key);
    summaries.afterSend = (submitId) => {
      const key = intakeKey(submitId);
      this.#judged.delete(key);
      this.soon(key);
    };
  }

  /** Judges a submission when it has been quiet for a moment. */
  soon(key: string): void {
    if (this.#isStopped) return;
    clearTimeout(this.#settling.get(key));
    const judge = () => {
      this.#settling.delete(key);
      void this.run(key);
    };
    this.#settling.set(key, setTimeout(judge, this.times.settleMs).unref());
  }

  /** What the last run left open, also where the web service did not answer. */
  async startupScan(): Promise<void> {
    const changedSince = Date.now() - STALE_MS - 86_400_000;
    const { y, mo } = localParts(new Date(changedSince));
    const keys = await this.core.results.keys({ monthFrom: `${y}-${mo}`, changedSince });
    for (const key of keys) await this.run(key, true);
  }

  stop(): void {
    this.#isStopped = true;
    for (const timer of this.#settling.values()) clearTimeout(timer);
    clearTimeout(this.#tick);
  }

  /** It never fails: what could not be judged is judged after the next change. */
  run(key: string, isStart = false): Promise<void> {
    return this.#judgements.run(key, async () => {
      try {
        await this.#judge(key, isStart);
      } catch (error) {
        this.#judged.delete(key);
        this.core.logger.warn('[AutoReupload] 판단 실패:', { key, error: messageOf(error) });
      }
    });
  }

  async #judge(key: string, isStart: boolean): Promise<void> {
    const result = this.#isStopped ? null : await this.core.results.load(key);
    if (!result || (result.autoReupload?.state === 'retry' && !isStart)) return;
    if (!isToJudge(result)) return void this.#deferred.delete(key);
    const lastStep = lastStepEnded(result);
    if (this.#judged.get(key) === lastStep && !isStart) return;
    this.#judged.set(key, lastStep);

    const records = await this.#inspectionsOf(result);
    const isSending = (path: string) => this.summaries.isSending(path);
    const decision = evaluateLocal(result, { records, isSending }, Date.now());
    if (decision.action !== 'defer') this.#deferred.delete(key);
    switch (decision.action) {
      case 'none':
        // Who waited for something waits no more.
        if (result.autoReupload) await this.#skip(result, 'no_target');
        return;
      case 'stale':
        return this.#skip(result, 'stale');
      case 'defer':
        return this.#defer(result, decision.pending);
      case 'ask':
        return this.#askWebService(result, decision.candidates);
    }
  }

  async #inspectionsOf(result: Readonly<IntakeResultRecord>): Promise<Map<string, InspectRecord | null>> {
    const records = new Map<string, InspectRecord | null>();
    for (const { record: path } of filesOf(result)) {
      if (path && !records.has(path)) records.set(path, await readInspectRecord(this.core, path));
    }
    return records;
  }

  async #askWebService(result: Readonly<IntakeResultRecord>, candidates: readonly string[]): Promise<void> {
    const qk_id = await this.core.qkId();
    const submit_id = result.submit_id!;
    if (!qk_id) return void this.#judged.delete(result.key);

    const submission = await this.ask({ action: 'submit_codes', qk_id, submit_id });
    if (classifyResponse(submission) !== 'ok') return this.#fail(result, submission, { action: 'submit_codes' });
    const { ok, code } = submission.json!;
    if (ok !== true) return this.#skip(result, String(code || 'not_found'));

    const decision = decideWithServer(result, submission.json!, candidates, Date.now());
    if (decision.action === 'stale') return this.#skip(result, 'stale');
    if (decision.action === 'none') return this.#skip(result, 'no_target');
    if (decision.action === 'wait') {
      return this.#save(result, { state: 'waiting', code: 'incomplete', missing: decision.missing });
    }

    const requested = decision.targets;
    const answer = await this.ask({ action: 'auto_send', qk_id, content_codes: requested });
    if (classifyResponse(answer) !== 'ok') return this.#fail(result, answer, { action: 'auto_send', requested });
    const { sent, skipped, sent_at } = answer.json!;
    await this.#save(result, {
      state: 'done',
      code: String(answer.json!['code'] || (answer.json!['ok'] === true ? 'accepted' : 'unknown')),
      requested,
      sent: list(sent).map(String),
      skipped: list(skipped).map((one) => {
        const { content_code, reason } = fields(one) ?? {};
        return { content_code: String(content_code ?? ''), reason: String(reason ?? '') };
      }),
      ...(sent_at ? { sent_at: String(sent_at) } : {}),
    });
  }

  async #fail(
    result: Readonly<IntakeResultRecord>,
    answer: ReuploadAnswer,
    request: Pick<FailedRequest, 'action' | 'requested'>,
  ): Promise<void> {
    const { http } = answer;
    const code = http === null ? 'network' : `http_${http}`;
    switch (classifyResponse(answer)) {
      case 'unsupported':
        return this.#save(result, { state: 'unsupported', code: request.action });
      case 'network': {
        const before = result.autoReupload;
        const attempts = ((before?.state === 'retry' && before.attempts) || 0) + 1;
        return this.#save(result, { state: attempts < MAX_ATTEMPTS ? 'retry' : 'error', code, attempts, ...request });
      }
      default:
        return this.#save(result, { state: 'error', code, ...request });
    }
  }

  #skip(result: Readonly<IntakeResultRecord>, code: string): Promise<void> {
    return this.#save(result, { state: 'skipped', code });
  }

  async #save({ key, submit_id }: Readonly<IntakeResultRecord>, status: AutoReuploadStatus): Promise<void> {
    await this.core.results.setAutoReupload(key, status);
    // Whoever is killed now must not ask the customer twice.
    if (isFinal(status)) await this.core.results.save(key);
    if (status.state === 'waiting' && status.code === 'summary_pending') return;
    this.core.logger.log('[AutoReupload] 재업로드 요청 자동 발송:', { submit_id, ...status });
  }

  async #defer(result: Readonly<IntakeResultRecord>, pending: readonly string[]): Promise<void> {
    this.#deferred.set(result.key, pending);
    this.#tickLater();
    const { autoReupload: before } = result;
    if (before?.state === 'waiting' && before.code === 'summary_pending') return;
    await this.#save(result, { state: 'waiting', code: 'summary_pending' });
  }

  #tickLater(): void {
    if (this.#isStopped || this.#tick) return;
    const sendAgain = async () => {
      for (const [key, pending] of [...this.#deferred]) {
        for (const path of pending) if (!this.#isStopped) await this.summaries.send(path, 'resend');
        this.soon(key);
      }
      this.#tick = undefined;
      if (this.#deferred.size > 0) this.#tickLater();
    };
    this.#tick = setTimeout(sendAgain, this.times.tickMs).unref();
  }
}
