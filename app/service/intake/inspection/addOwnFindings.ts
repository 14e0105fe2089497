/*
 * Completes a successful inspection result in place with up to three checks: the level of mixed
 * page sizes, an earlier file with the same content, and the ordered paper against the page sizes.
 * They run one after the other on the same result, each in its own guard, so that a failure is
 * logged and the next check still runs. New findings go through one function that can only raise
 * the verdict.
 */
import type { FileContent } from '../../../node/fileSha256.ts';
import { messageOf } from '../../../shared/errors.ts';
import {
  type GoodInspection,
  type InspectResult,
  type IntakeFinding,
  type Verdict,
  verdictRank,
} from '../../../shared/intake/inspection.ts';
import { localParts, localPartsOfUtc } from '../../../shared/intake/localTime.ts';
import { checkOrderPaper, pageBoxesFromSizes, parseProductOption } from '../../../shared/intake/orderPaper.ts';
import type { CustomerIntakeSettings } from '../../../shared/settings/customerIntake.ts';
import { reacceptPriorFolders } from '../folders/CustomerFolders.ts';
import type { IntakeCore } from '../IntakeCore.ts';
import type { InspectionOrder } from '../steps.ts';
import type { EarlierFile, IntakeSameFileIndex } from './IntakeSameFileIndex.ts';
import { applyPageSizeMixLevel } from './pageSizeMix.ts';

type CheckedFile = Pick<InspectionOrder, 'pdfPath' | 'targetDir' | 'ref' | 'isOrder' | 'bundle' | 'productOption'>;

/**
 * Adds what only the application can know of a file, and changes the verdict with it: none of it makes a file dangerous.
 * It never fails, and a check that does leaves the others be.
 */
export async function addOwnFindings(
  core: IntakeCore,
  sameFiles: IntakeSameFileIndex,
  result: InspectResult,
  /** Without its content, nobody looks for the same file. */
  { content, ...file }: CheckedFile & { content: FileContent | null },
  { pageSizeMixLevel, orderPaperLevel }: Pick<CustomerIntakeSettings, 'pageSizeMixLevel' | 'orderPaperLevel'>,
): Promise<void> {
  // A failed inspection has no findings or verdict to add to.
  if (!result.ok) return;
  const { logger } = core;
  const unlessItFails = async (name: string, check: () => void | Promise<void>) => {
    try {
      await check();
    } catch (error) {
      // The code comes first because the message of a file system error usually contains the path,
      // and with it the file's name.
      const reason = (error as NodeJS.ErrnoException).code ?? messageOf(error);
      logger.warn(`[R2Service] ${name} 실패(검사는 정상):`, reason);
    }
  };
  // The only one that can lower the verdict, so it comes first.
  await unlessItFails('판형 혼재 등급 적용', () => {
    const level = applyPageSizeMixLevel(result, pageSizeMixLevel);
    if (level !== 'unchanged') logger.log('[R2Service] 판형 혼재 등급:', { level, verdict: result.verdict });
  });
  await unlessItFails('같은 파일 판정', async () => {
    if (!content) return;
    const { targetDir, pdfPath: filePath, ref } = file;
    const prior = await reacceptPriorFolders(targetDir);
    // The name keeps the file's own entry in the list from being taken for an earlier one. The
    // target folder is searched before the prior ones, and the first match ends the search.
    const earlier = await sameFiles.findEarlier(targetDir, { ...content, filePath, name: ref.file }, prior);
    if (!earlier) return;
    add(result, sameFileFinding(earlier));
    // A match in the target folder itself carries no place, so the log calls it 'folder'.
    const { source, where = 'folder' } = earlier;
    logger.log('[R2Service] 같은 주문에 같은 파일:', { source, where });
  });
  await unlessItFails('주문 용지 확인', () => {
    // A bundle has the options of several products.
    const isOneProduct = file.isOrder && file.bundle.length === 0;
    if (isOneProduct && orderPaperLevel !== 'off') checkPaper(result, file.productOption, orderPaperLevel);
  });
}

/**
 * Keeps the verdict at least as high as the added finding: a caution turns ok into caution but
 * leaves danger as it is.
 */
function add(result: GoodInspection, finding: IntakeFinding): void {
  result.findings.push(finding);
  if (verdictRank(finding.level) > verdictRank(result.verdict)) result.verdict = finding.level as Verdict;
}

function sameFileFinding({ name, at, submittedAt, where }: EarlierFile): IntakeFinding<'same_file_in_folder'> {
  const submitted = localPartsOfUtc(submittedAt);
  // Falls back to the time of receipt when there is no submission time, as with files found by
  // scanning. Month and day lose their leading zeros below, hour and minute keep them: '3/4' and
  // '09:05'.
  const { mo, d, hh, mi } = submitted ?? localParts(new Date(at));
  return {
    code: 'same_file_in_folder',
    level: 'caution',
    count: 1,
    earlier_name: name,
    earlier_time: `${hh}:${mi}`,
    earlier_date: `${Number(mo)}/${Number(d)}`,
    earlier_kind: submitted ? 'submitted' : 'received',
    ...(where && { earlier_where: where }),
  };
}

/**
 * Records the comparison in the result whether or not the paper fits, but adds a finding only when
 * it doesn't. An option that names no paper, such as '양면', leaves the result untouched.
 */
function checkPaper(result: GoodInspection, productOption: string, level: 'info' | 'caution'): void {
  const option = parseProductOption(productOption);
  if (!option?.paper) return;
  const { paper, sides } = option;
  // Results without page boxes are compared by their plain page sizes instead.
  const check = checkOrderPaper(paper, result.page_boxes ?? pageBoxesFromSizes(result.page_sizes));
  if (check.status === 'skip') return;
  // Bleed is recorded only for a matching size; for any other status it is false.
  const bleed = check.status === 'same' && check.bleed;
  result.order_paper = { ...paper, sides, status: check.status, bleed };
  if (check.status === 'same') return;
  const { file, scalePct, ratioDiffers, partial, pages, diffCount, total } = check;
  // With A4 ordered and A3 on page 3 of 3, the finding lists page 3. At level 'info' it leaves an
  // ok verdict as it is, at 'caution' it raises it.
  add(result, {
    code: 'order_paper_mismatch',
    level,
    paper_name: paper.name,
    paper_w: paper.w,
    paper_h: paper.h,
    sides,
    file_w: file.w,
    file_h: file.h,
    file_size: file.name,
    scale_pct: scalePct,
    ratio_differs: ratioDiffers,
    partial,
    pages,
    diff_pages: diffCount,
    total_pages: total,
  });
}
