import { existsSync, statSync } from 'node:fs';
import type { FixOutcome, PdfToFix } from '../../app/shared/intake/fixCommands.ts';
import { isPdfFault, type PdfFault } from '../../app/shared/partFaults.ts';
import type { Send } from '../messages.ts';
import { FixFailure } from './FixFailure.ts';
import { Revisions } from './Revisions.ts';

type Ending = Pick<FixOutcome, 'status' | 'code' | 'reason'>;

/**
 * The frame of every command that mends a customer's PDF. A fix is written like this:
 *
 *     export const run: Command<'intake_example'> = async (payload, send) =>
 *       fixPdf(payload, send, (revisions) => {
 *         const pages = revisions.revise(
 *           (pdf, later) => {
 *             revisions.progress('fix');                      // Ends the work when its time is over.
 *             const page = pdf.findPage(0);
 *             page.put('Rotate', 0);                          // What changes is changed in memory; all else is copied.
 *             replaceContent(pdf, page, bytes);
 *             later.set(picture.asIndirect(), () => pixels);  // What is large is made when it is written.
 *             return [1];                                     // Or nothing: then no revision is written.
 *           },
 *           (files, pages) =>                                 // What throws here takes the revision back.
 *             comparePages(files, pages, ({ mean }) => {
 *               if (mean > 0.5) throw new FixFailure('render_mismatch', '보정 전후 그림이 다름');
 *             }),
 *         );
 *         return pages ? { status: 'created', pages } : { status: 'none' };
 *       });
 *
 * Each revision is a file of its own and builds on the one before. A fix that catches the failure of one can go on
 * from the former. The last revision appears as the output when all is done; the input never changes.
 */
export function fixPdf<Result extends Ending>(
  { input, output, deadline_s, producer }: PdfToFix,
  send: Send,
  fix: (revisions: Revisions) => Result,
): FixOutcome & Partial<Omit<Result, keyof FixOutcome>> {
  const start = performance.now();
  const revisions = new Revisions({
    input,
    output,
    producer,
    beginsAt: start,
    endsAt: start + deadline_s * 1000,
    send,
  });
  let result: Result | Ending;
  try {
    result = fix(revisions);
    if (result.status === 'created' || result.status === 'partial') revisions.publish();
  } catch (error) {
    result = { status: 'failed', ...explain(error) };
  } finally {
    revisions.discard();
  }
  return {
    ...result,
    elapsed_ms: Math.round(performance.now() - start),
    size_before: sizeOf(input) ?? 0,
    size_after: result.status === 'failed' ? undefined : sizeOf(output),
  } as FixOutcome & Result;
}

const sizeOf = (path: string) => (existsSync(path) ? statSync(path).size : undefined);

const OPEN_REASONS: Record<PdfFault, string> = {
  ERR_NO_PDF: 'PDF가 아님',
  ERR_PDF_DAMAGED: '파일이 손상됨',
  ERR_PDF_INCOMPLETE: '파일 끝이 잘림',
  ERR_PDF_NO_PAGE: '페이지가 없음',
  ERR_PDF_PASSWORD: '암호가 걸려 열 수 없음',
  ERR_PDF_TOO_LARGE: '2GB 이상 파일은 보정할 수 없음',
  ERR_PDF_TOO_COMPLEX: '파일이 너무 복잡함',
};

function explain(error: unknown): { code: string; reason: string } {
  if (error instanceof FixFailure) return { code: error.code, reason: error.reason };
  const { message, syscall, code } = error as NodeJS.ErrnoException;
  if (isPdfFault(message)) return { code: 'open_error', reason: OPEN_REASONS[message] };
  if (message === 'ERR_PDF_NOT_FOUND') return { code: 'open_error', reason: '파일 없음' };
  if (syscall === 'write' || syscall === 'open' || syscall === 'rename') {
    return { code: 'save_error', reason: `저장하지 못함(${code})` };
  }
  console.error(error);
  return { code: 'unexpected', reason: '예상하지 못한 오류' };
}
