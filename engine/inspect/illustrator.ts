import type { Finding } from '../../app/shared/intake/inspectCommand.ts';
import type * as mupdf from '../pdf/mupdf.ts';
import { unpack } from './unpack.ts';

const PRIVATE_DATA = /^AI(PDF)?PrivateData\d+$/;

/** What Illustrator keeps in a page to open the file again as its own. */
function checkNativeData(pages: readonly mupdf.PDFObject[]): Finding[] {
  let header: string | undefined;
  let private_bytes = 0;
  const seen = new Set<number>();
  for (const page of pages) {
    const data = page.get('PieceInfo', 'Illustrator', 'Private');
    if (!data.isDictionary()) continue;
    data.forEach((stream, key) => {
      if (!stream.isStream() || seen.has(stream.asIndirect())) return;
      seen.add(stream.asIndirect());
      if (PRIVATE_DATA.test(String(key))) private_bytes += stream.get('Length').asNumber();
      if (key === 'AIMetaData') header ??= readHeader(stream);
    });
  }
  if (!seen.size) return [];
  return [{ code: 'illustrator_native', level: 'info', present: true, ...versionsIn(header ?? ''), private_bytes }];
}

function readHeader(stream: mupdf.PDFObject): string {
  const { bytes } = unpack(stream);
  return Buffer.from(bytes.subarray(0, MOST_HEADER)).toString('latin1');
}

const MOST_HEADER = 64 * 1024;

/** The format that was chosen when saving, and the program that saved. */
export function versionsIn(header: string): { format_version: string | null; creator_version: string | null } {
  const version = (pattern: RegExp) => pattern.exec(header)?.[1] ?? null;
  return {
    format_version: version(/%%Creator: ?Adobe Illustrator(?:\(R\)|\(TM\)|®)? ?(\d+(?:\.\d+){0,3})/),
    creator_version: version(/%%AI8_CreatorVersion: ?(\d+(?:\.\d+){0,3})/),
  };
}

/** Stands on the only page of an Illustrator file that was saved without its content as a PDF. */
const NOTICE = 'saved without PDF Content';
/** In letters: longer texts only quote it. */
const LONGEST_NOTICE = 1500;
/** Reading the text of a page takes long. */
const MOST_TRIED = 20;

export function checkIllustrator(
  pdf: mupdf.PDFDocument,
  pages: readonly mupdf.PDFObject[],
  withShortText: readonly number[],
): Finding[] {
  const native = checkNativeData(pages);
  const withNotice = withShortText.slice(0, MOST_TRIED).filter((page) => {
    const text = textOf(pdf, page - 1);
    return text.includes(NOTICE) && text.length < LONGEST_NOTICE;
  });
  if (!withNotice.length) return native;
  return native.length
    ? [{ code: 'ai_no_pdf_content', level: 'danger' }, ...native]
    : [{ code: 'ai_no_pdf_content_suspect', level: 'caution', pages: withNotice }];
}

function textOf(pdf: mupdf.PDFDocument, index: number): string {
  const page = pdf.loadPage(index);
  const text = page.toStructuredText('');
  const plain = text.asText().replace(/\s+/g, ' ');
  text.destroy();
  page.destroy();
  return plain;
}
