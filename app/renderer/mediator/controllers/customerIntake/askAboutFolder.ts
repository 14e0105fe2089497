import type { CopyDestStatus } from '../../../../shared/channels/index.ts';

/** Whether files can be delivered to a folder, as it is or once it has been created. */
export async function askAboutFolder(
  question: 'intake:printCopyPath:check' | 'intake:printCopyPath:create',
  folder: string,
): Promise<CopyDestStatus> {
  return window.qk.invoke(question, folder).catch(() => ({ status: 'error', error: 'unknown' }) as const);
}
