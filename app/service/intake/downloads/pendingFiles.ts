/*
 * Asks the web service which files it still holds for this qk_id and returns them as records that
 * announcedFile reads like a pushed message. Without a qk_id the list is empty; a refused request
 * or a reply that isn't JSON throws, which checkPending logs and answers with nothing listed.
 */
import { config } from '../../../shared/mediator/Config.ts';
import type { IntakeCore } from '../IntakeCore.ts';
import { postRecord } from '../webRequest.ts';

const LONGEST_REASON = 120;

type ListedFile = Readonly<Record<string, unknown>>;

/** The customers' files that the web service still holds for us, as it would have announced them. */
export async function fetchPending({
  mediator,
  logger,
}: Pick<IntakeCore, 'mediator' | 'logger'>): Promise<ListedFile[]> {
  const qk_id = (await mediator.request('GetQkIdentity'))?.qk_id;
  if (!qk_id) {
    logger.warn('[R2Service] intake 복구 skip — qk_id 없음');
    return [];
  }
  const { ok, status, text } = await postRecord(config.intakePendingUrl, { qk_id });
  if (!ok) throw new Error(`intake_pending HTTP ${status}${reasonIn(text)}`);
  const { files } = JSON.parse(text) as { files?: unknown };
  const listed = Array.isArray(files) ? files.filter((file) => typeof file === 'object' && file !== null) : [];
  if (listed.length > 0) logger.log('[R2Service] intake_pending 대상:', { http: status, files: listed.length });
  // Spread last, our qk_id replaces one in the item; the later status reports then needn't ask the
  // mediator for it.
  return listed.map((file) => ({ ...file, qk_id }));
}

function reasonIn(reply: string): string {
  try {
    const { error } = JSON.parse(reply);
    return typeof error === 'string' ? ` (${error.replace(/\s+/g, ' ').trim().slice(0, LONGEST_REASON)})` : '';
  } catch {
    // The reply may be no JSON at all: then the error carries the HTTP status alone.
    return '';
  }
}
