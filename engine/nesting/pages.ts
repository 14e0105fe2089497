import { messageOf } from '../../app/shared/errors.ts';
import type { Path } from '../../app/shared/geometry/path.ts';
import { withFormerNames } from '../pdf/cutLines.ts';
import type { Drawing } from '../pdf/drawing.ts';
import { Matrix } from '../pdf/mupdf.ts';
import { withPdf } from '../pdf/openPdf.ts';
import { type CopyingPages, PageCopier, type PageForm } from '../pdf/PageCopier.ts';
import type { PdfWriter } from '../pdf/PdfWriter.ts';
import { writeNumbers } from '../pdf/values.ts';
import { asOurs, OURS } from './cutKinds.ts';
import { STICKER_TITLE } from './cutLineNames.ts';

export interface PartPage {
  path: string;
  /** Counted from 0. */
  page: number;
}

export interface PartForm extends PageForm {
  /** A sticker that was made here. */
  isOurs?: boolean;
}

export interface PlacedPage {
  page: PartForm;
  /** From the page to the sheet, both in points from the upper left corner. */
  matrix: Matrix;
  /** The area of the sheet outside which nothing of the page shows. */
  area?: readonly Path[] | undefined;
}

/** Copies every page that a sheet needs, once, however often it is placed. Answers them in the order of `parts`. */
export function copyPages(writer: PdfWriter, parts: readonly PartPage[], rules: CopyingPages): PartForm[] {
  const forms: PartForm[] = [];
  for (const path of new Set(parts.map((part) => part.path))) {
    try {
      withPdf(path, (pdf) => {
        const wanted = parts.filter((part) => part.path === path).map(({ page }) => page);
        const copies = new PageCopier(writer, pdf, rules).copyPages(wanted);
        const isOurs = pdf.getMetaData('info:Title') === STICKER_TITLE;
        parts.forEach((part, index) => {
          if (part.path !== path) return;
          const copy = copies.get(part.page)!;
          forms[index] = isOurs ? { ...copy, isOurs, cutLines: copy.cutLines.map(asOurs) } : copy;
        });
      });
    } catch (error) {
      throw new Error(`${path}: ${messageOf(error)}`);
    }
  }
  return forms;
}

export function fontsMissingIn(pages: readonly PageForm[]): string[] {
  return [...new Set(pages.flatMap(({ missingFonts }) => missingFonts))];
}

export function drawPages(pages: readonly PlacedPage[], sheetHeight: number): Drawing {
  const flip = (height: number): Matrix => [1, 0, 0, -1, 0, height]; // In PDF files y points up.
  const names = new Map([...new Set(pages.map(({ page }) => page))].map((page, index) => [page, `Part${index}`]));
  const content = pages.map(({ page, matrix, area }) => {
    const placed = Matrix.concat(flip(page.height), Matrix.concat(matrix, flip(sheetHeight)));
    const clip = area ? `${area.map((path) => writeRing(path, sheetHeight)).join('')}W n\n` : '';
    const drawn = `q ${clip}${writeNumbers(...placed)} cm /${names.get(page)} Do Q\n`;
    return page.isOurs ? withFormerNames([OURS], drawn) : drawn;
  });
  return {
    content: content.join(''),
    resources: { XObject: Object.fromEntries([...names].map(([{ form }, name]) => [name, form])) },
  };
}

function writeRing(path: Path, sheetHeight: number): string {
  let text = '';
  for (let at = 0; at < path.length; at += 2) {
    text += `${writeNumbers(path[at]!, sheetHeight - path[at + 1]!)} ${at ? 'l' : 'm'} `;
  }
  return `${text}h\n`;
}
