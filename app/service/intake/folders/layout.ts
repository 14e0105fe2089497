import { join } from 'node:path';
import { intakeText } from '../../../shared/intake/announcement.ts';
import { sanitizeFileName, sanitizeFolderName } from '../../../shared/intake/cleanNames.ts';
import { submissionTime } from '../../../shared/intake/localTime.ts';
import { orderIdentity } from '../../../shared/intake/orderIdentity.ts';
import type { IntakeOrderInfo } from '../../../shared/intake/receivedFile.ts';

/** What is known of an order; one that names nobody counts as none. */
export type OrderFacts = Partial<IntakeOrderInfo> | null;

/**
 * An order's files of a day collect in one folder of the customer. Clients who submit with a PIN get one for each
 * submission, by its time.
 */
export function intakeSubdirParts(
  baseDir: string,
  clientLabel: string,
  submittedAt: string | null,
  order: OrderFacts,
): { dateDir: string; segments: string[] } {
  const { y, mo, d, hh, mi, ss } = submissionTime(submittedAt);
  const customer = orderIdentity(order);
  const product = sanitizeFolderName(intakeText(order?.product));
  return {
    dateDir: join(baseDir, y, mo, d),
    segments: customer
      ? [product, customer.folder].filter(Boolean)
      : [sanitizeFileName(clientLabel) || 'unknown', `${hh}_${mi}_${ss}`],
  };
}

export function intakeSubdir(...submission: Parameters<typeof intakeSubdirParts>): string {
  const { dateDir, segments } = intakeSubdirParts(...submission);
  return join(dateDir, ...segments);
}
