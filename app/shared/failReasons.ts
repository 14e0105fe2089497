import { type TextKey, t } from './i18n/i18n.ts';

const KEYS = new Map<string, TextKey>([
  ['ERR_NO_PDF', 'thumb.failNoPdf'],
  ['ERR_PDF_DAMAGED', 'thumb.failPdfDamaged'],
  ['ERR_PDF_INCOMPLETE', 'thumb.failPdfIncomplete'],
  ['ERR_PDF_NO_PAGE', 'thumb.failPdfNoPage'],
  ['ERR_PDF_PASSWORD', 'thumb.failPdfPassword'],
  ['ERR_PDF_TOO_LARGE', 'thumb.failPdfTooLarge'],
  ['ERR_PDF_TOO_COMPLEX', 'thumb.failPdfTooComplex'],
  ['ERR_PDF_NOT_FOUND', 'thumb.failPdfNotFound'],
  ['ERR_INVALID_PAGE_SIZE', 'thumb.failInvalidPageSize'],
  ['ERR_NO_PATH_IN_LAYER', 'thumb.failNoPathInLayer'],
  ['ERR_CONVERSION_FAILED_IN_LAYER', 'thumb.failConversionFailedInLayer'],
  ['ERR_NO_PATHS', 'thumb.failNoPaths'],
  ['ERR_NO_CLOSED_CURVE', 'thumb.failNoClosedCurve'],
  ['ERR_CUTLINE_NOT_FOUND', 'thumb.failCutlineNotFound'],
  ['ERR_NO_VALID_PATHS', 'thumb.failNoValidPaths'],
  ['ERR_CUTLINE_MISMATCH', 'thumb.failCutlineMismatch'],
  ['ERR_PICTURE_DAMAGED', 'main.rembg.imageCorrupt'],
  ['ERR_BACKGROUND_MODEL', 'main.rembg.failShort'],
  ['ERR_BACKGROUND', 'main.rembg.failTitle'],
  ['ERR_CUTLINE_NOT_DRAWN', 'main.cutline.fail'],
  ['ERR_BROKEN_OFF', 'thumb.failBrokenOff'],
  ['해상도 부족', 'thumb.lowResolution'],
  [
    '시스템 메모리가 부족하여 PDF 변환에 실패했습니다. 다른 프로그램을 종료한 후 다시 시도해 주세요.',
    'thumb.failMemory',
  ],
  ['PDF→SVG 변환 중 오류가 발생했습니다.', 'thumb.failDefault'],
  // Older databases hold these texts.
  ['칼선불일치', 'thumb.failCutlineMismatch'],
  ['칼선 불일치', 'thumb.failCutlineMismatch'],
  ['변환 실패', 'thumb.failDefault'],
  ['PDF 변환 실패', 'thumb.failDefault'],
]);

/** Of a whole run of the engine, with the last line that it wrote. */
const RUN_FAULT = 'PDF→SVG 변환 실패: ';

/** What the system says of a folder, as Node.js words it: "ENOSPC: no space left on device, write". */
const FOLDER_FAULT = /^([A-Z]+): [^,]+, \w+/;
/** As SQLite says it. */
const NO_ROOM_FOR_ROWS = 'database or disk is full';
/** Of a share that is gone, as `TimeLimitExceeded` says it. */
const NO_ANSWER = /^No answer within \d+ ms$/;
const FOLDER_KEYS = new Map<string, TextKey>([
  ['ENOSPC', 'folderFault.full'],
  ['EDQUOT', 'folderFault.full'],
  ['EACCES', 'folderFault.refused'],
  ['EPERM', 'folderFault.refused'],
  ['EROFS', 'folderFault.refused'],
  ...['ENOTDIR', 'ENODEV', 'EIO', 'ESTALE', 'EHOSTDOWN', 'ENOTCONN'].map((code) => [code, 'folderFault.away'] as const),
]);

/**
 * Why a part could not be prepared: a code, perhaps with a layer, a size or a model behind a "|", or a text that says it all. A
 * sheet names the part's file before it, and may fail for the folder it goes to.
 */
export function translateFailReason(reason: string | undefined): string {
  if (!reason) return t('thumb.failDefault');
  const [, file = '', fault = reason] = /^(.*: )(ERR_.*)$/s.exec(reason) ?? [];
  const [code = '', parameter = ''] = fault.split('|');
  const key = KEYS.get(code);
  if (key) return file + t(key, { layers: parameter, size: parameter, model: parameter });
  const folderFault = folderFaultText(reason);
  if (folderFault) return folderFault;
  if (reason.startsWith(RUN_FAULT)) return `${t('thumb.failDefault')}: ${reason.slice(RUN_FAULT.length)}`;
  const [, layers] = /^레이어 '(.*)'에서 경로 없음$/s.exec(reason) ?? [];
  return layers === undefined ? reason : t('thumb.failNoPathInLayer', { layers });
}

/** Nothing when the folder is not to blame. */
export function folderFaultText(reason: string): string | undefined {
  if (reason === NO_ROOM_FOR_ROWS) return t('folderFault.full');
  const key = NO_ANSWER.test(reason) ? 'folderFault.away' : FOLDER_KEYS.get(FOLDER_FAULT.exec(reason)?.[1] ?? '');
  return key && t(key);
}
