import { config } from '../../../shared/mediator/Config.ts';
import { answerWithin } from '../../../shared/timeLimit.ts';
import { type Fields, fields } from '../summary/shapes.ts';
import { postRecord } from '../webRequest.ts';

const LIMIT_MS = 30_000;

export type ReuploadQuestion = { qk_id: string } & (
  | { action: 'submit_codes'; submit_id: string }
  | { action: 'auto_send'; content_codes: string[] }
);

/** `http` is null when no answer came, `json` when it is none that can be read. */
export interface ReuploadAnswer {
  http: number | null;
  json: Fields | null;
  error: string | null;
}

/** Asks once: what a submission consists of, or that its customer be asked to send files again. */
export async function postReuploadApi(question: ReuploadQuestion): Promise<ReuploadAnswer> {
  try {
    const { status, text } = await answerWithin(LIMIT_MS, postRecord(config.intakeReuploadUrl, question));
    return { http: status, json: parsed(text), error: null };
  } catch (failure) {
    const { cause = failure } = failure as Error;
    const { code, name, message } = cause as NodeJS.ErrnoException;
    return { http: null, json: null, error: (code || name || message).slice(0, 80) };
  }
}

function parsed(text: string): Fields | null {
  try {
    return fields(JSON.parse(text));
  } catch {
    return null;
  }
}
