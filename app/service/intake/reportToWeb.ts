import { setTimeout as pause } from 'node:timers/promises';
import { messageOf } from '../../shared/errors.ts';
import { config } from '../../shared/mediator/Config.ts';
import type { ServiceConsole } from '../base/Service.ts';
import { isWorthRepeating, postRecord } from './webRequest.ts';

const LONGEST_REPLY = 300;

/**
 * Tells the web service something that it has to know. It is told again when the line or the web service fails, but not
 * when it refuses the report. Answers whether it was taken; what went wrong stands in the log.
 */
export async function reportToWeb(
  address: string,
  record: object,
  /** For the log: what is reported, and of what. */
  name: string,
  facts: object,
  logger: ServiceConsole,
): Promise<boolean> {
  const pauses = config.reportRetryMs;
  for (let attempt = 1; ; attempt++) {
    const answer = await postRecord(address, record).catch((error: unknown) => ({ error: messageOf(error) }));
    const failed = 'error' in answer;
    if (!failed && answer.ok) {
      logger.log(`[R2Service] ${name} 보고 OK:`, { ...facts, http: answer.status, attempt });
      return true;
    }
    const reason = failed ? `네트워크 ${answer.error}` : `HTTP ${answer.status}`;
    const wait = pauses[attempt - 1];
    if (!isWorthRepeating(failed ? null : answer.status) || wait === undefined) {
      const body = failed ? undefined : answer.text.slice(0, LONGEST_REPLY);
      logger.error(`[R2Service] ${name} 보고 실패(${reason}):`, { ...facts, url: address, attempts: attempt, body });
      return false;
    }
    logger.warn(`[R2Service] ${name} 보고 재시도(${attempt}/${pauses.length}, ${reason}):`, facts);
    await pause(wait);
  }
}
