import { announced, intakeText } from '../../../shared/intake/announcement.ts';
import { getDownloadFileName, sanitizeFileName } from '../../../shared/intake/cleanNames.ts';
import { intakeKey, keyOfFacts } from '../records/keys.ts';

/** One of a customer's files that the web service holds for us. */
export interface AnnouncedFile {
  /** Secret, and good for a limited time only. */
  signedUrl: string;
  /** The same file has the same key, however often it is announced. */
  key: string;
  contentCode: string | null;
  submitId: string | null;
  /** As the customer named it, with nothing in it that no file name can have. */
  cleanName: string;
  clientLabel: string;
  submittedAt: string | null;
  memo: string;
  qkId: string | null;
}

/** From a pushed message or an item of the pending list; null when it says no address. */
export function announcedFile(source: Readonly<Record<string, unknown>>): AnnouncedFile | null {
  const text = (...names: string[]) => String(announced(source, ...names) ?? '') || null;
  const signedUrl = text('signed_url', 'signedUrl');
  if (!signedUrl) return null;
  const contentCode = text('content_code');
  const submitId = text('submit_id');
  const fileName = text('file_name');
  return {
    signedUrl,
    key: contentCode ? intakeKey(contentCode) : keyOfFacts(submitId, text('key', 'downloadKey'), fileName),
    contentCode,
    submitId,
    cleanName: sanitizeFileName(fileName) || getDownloadFileName(signedUrl, source),
    clientLabel: text('client_label') ?? '',
    submittedAt: text('submitted_at'),
    memo: intakeText(announced(source, 'memo')),
    qkId: text('qk_id'),
  };
}
