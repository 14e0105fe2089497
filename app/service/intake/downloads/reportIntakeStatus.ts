import { messageOf } from '../../../shared/errors.ts';
import { config } from '../../../shared/mediator/Config.ts';
import type { IntakeCore } from '../IntakeCore.ts';
import { reportToWeb } from '../reportToWeb.ts';

/** Tells the web service how far one of its files is, and answers whether it knows. A lost report does not stop the file. */
export async function reportIntakeStatus(
  { mediator, logger }: Pick<IntakeCore, 'mediator' | 'logger'>,
  content_code: string | null,
  status: 'downloading' | 'done' | 'failed',
  qkId: string | null,
): Promise<boolean> {
  const facts = { content_code, status };
  try {
    const qk_id = qkId || (await mediator.request('GetQkIdentity'))?.qk_id;
    if (qk_id && content_code) {
      return await reportToWeb(config.intakeStatusUrl, { qk_id, ...facts }, 'intake status', facts, logger);
    }
    const known = { ...facts, has_qk_id: Boolean(qk_id) };
    logger.warn('[R2Service] intake status 보고 skip — qk_id/content_code 없음:', known);
  } catch (error) {
    logger.error('[R2Service] intake status 보고 실패:', { ...facts, error: messageOf(error) });
  }
  return false;
}
