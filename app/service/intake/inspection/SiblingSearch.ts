import { setTimeout as wait } from 'node:timers/promises';
import { messageOf } from '../../../shared/errors.ts';
import type { IntakeCore } from '../IntakeCore.ts';
import type { InspectionOrder } from '../steps.ts';
import { findPdfSibling, submissionKnown } from './pdfSibling.ts';
import { submissionFiles } from './submissionFiles.ts';

const POLL_MS = 1000;
/** Within that time, files whose announcement was missed are fetched at least once. */
const MOST_WAIT_MS = 600_000;
const REMEMBER_CODES_MS = 60_000;

/** Asks the web service something of a submission; `json` is missing where there was no answer to be read. */
export type AskOfSubmission = (body: {
  action: 'submit_codes';
  qk_id: string;
  submit_id: string;
}) => Promise<{ http?: number | null; json?: unknown }>;

/** The PDF's name, as the customer gave it. */
export interface Sibling {
  orig: string;
}

type SearchedFile = Pick<InspectionOrder, 'ref' | 'submitId' | 'archive' | 'batchNames'>;

/** Finds out whether an Illustrator file came together with a PDF of its name, whichever arrived first. */
export class SiblingSearch {
  readonly #codes = new Map<string, { asked: number; codes: Promise<readonly string[] | null> }>();

  constructor(
    private readonly core: IntakeCore,
    private readonly ask: AskOfSubmission,
  ) {}

  /** Waits until all files of the submission are known here, ten minutes at most. It never fails. */
  async find(file: SearchedFile): Promise<Sibling | null> {
    try {
      return (await this.core.settings()).inspect ? await this.#find(file) : null;
    } catch (error) {
      this.core.logger.warn('[R2Service] 같은 이름 PDF 확인 실패 — 없는 것으로:', messageOf(error));
      return null;
    }
  }

  async #find({ ref, submitId, archive, batchNames = [] }: SearchedFile) {
    const { origName } = ref;
    const own = [...(archive?.names ?? []), ...batchNames].map((orig) => ({ orig }));
    const among = findPdfSibling(origName, own);
    if (among || !submitId) return among;

    const { logger } = this.core;
    const began = performance.now();
    const waited = () => Math.round(performance.now() - began);
    let codes: readonly string[] | null | undefined;
    let sibling: Sibling | null;
    for (;;) {
      const files = await submissionFiles(this.core, submitId);
      sibling = findPdfSibling(origName, files);
      if (sibling) break;
      codes ??= await this.#codesOf(submitId);
      if (!codes) break;
      const { known, missing, unsettled } = submissionKnown(codes, files, archive?.contentCode);
      if (known) break;
      if (waited() >= MOST_WAIT_MS) {
        const facts = { submit_id: submitId, missing, unsettled, waited_ms: waited() };
        logger.warn('[R2Service] 같은 이름 PDF 확인: 제출의 파일이 다 오지 않음 — 아는 것으로 판단', facts);
        break;
      }
      await wait(POLL_MS, undefined, { ref: false });
    }
    const facts = { submit_id: submitId, sibling: sibling !== null, server: codes?.length ?? null };
    logger.log('[R2Service] 같은 이름 PDF 확인:', { ...facts, waited_ms: waited() });
    return sibling && { orig: sibling.orig };
  }

  /** Several files of one submission ask once; a failure is not remembered. */
  async #codesOf(submitId: string): Promise<readonly string[] | null> {
    const now = performance.now();
    for (const [id, { asked }] of this.#codes) if (now - asked > REMEMBER_CODES_MS) this.#codes.delete(id);
    const known = this.#codes.get(submitId) ?? { asked: now, codes: this.#askForCodes(submitId) };
    this.#codes.set(submitId, known);
    const codes = await known.codes;
    if (!codes && this.#codes.get(submitId) === known) this.#codes.delete(submitId);
    return codes;
  }

  async #askForCodes(submit_id: string): Promise<readonly string[] | null> {
    try {
      const qk_id = await this.core.qkId();
      if (!qk_id) return null;
      const { http, json } = await this.ask({ action: 'submit_codes', qk_id, submit_id });
      const { ok, content_codes: codes } = (json ?? {}) as { ok?: unknown; content_codes?: unknown };
      return http === 200 && ok === true && Array.isArray(codes) ? codes.map(String) : null;
    } catch {
      return null; // What is known here has to do.
    }
  }
}
