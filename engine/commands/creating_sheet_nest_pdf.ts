import { resolve } from 'node:path';
import type { SheetItem, SheetPdf } from '../../app/shared/engineCommands.ts';
import { reasonOf } from '../messages.ts';
import { type LayerSettings, layerProperties } from '../pdf/layers.ts';
import { withPdf } from '../pdf/openPdf.ts';
import { outputIntent } from '../pdf/outputIntent.ts';
import { PageCopier, type PageForm } from '../pdf/PageCopier.ts';
import { PdfWriter } from '../pdf/PdfWriter.ts';
import { drawRegisterMarks } from '../pdf/registerMarks.ts';
import { writeNumbers } from '../pdf/values.ts';
import type { Command } from '../runCommand.ts';

const POINTS_PER_MM = 72 / 25.4;

export const run: Command<'creating_sheet_nest_pdf'> = async (sheet) => {
  const writer = new PdfWriter(sheet.output_path);
  try {
    writeSheet(writer, sheet);
  } catch (error) {
    writer.discard();
    throw error;
  }
  return { output: sheet.output_path, count: sheet.items.length };
};

function writeSheet(writer: PdfWriter, sheet: SheetPdf): void {
  const { forms, layers } = copyPages(writer, sheet.items);
  const { sheet_w_mm: width, sheet_h_mm: height } = sheet;
  const marks = drawRegisterMarks(sheet.register_mark, sheet.white_under, width, height);

  const names = new Map([...forms.values()].map((form, index) => [form, `Part${index}`]));
  const placed = sheet.items.map((item) => {
    const form = forms.get(keyOf(item))!;
    return `q ${writeNumbers(...boxMatrix(item, form))} cm /${names.get(form)} Do Q\n`;
  });
  // From here on the content speaks in millimetres from the top-left corner, as the sheet does.
  const toSheet = writeNumbers(POINTS_PER_MM, 0, 0, -POINTS_PER_MM, 0, height * POINTS_PER_MM);
  const content = writer.addStream({}, `${toSheet} cm\n${placed.join('')}${marks.content}`);

  const pages = writer.reserve();
  const page = writer.add({
    Type: '/Page',
    Parent: pages,
    MediaBox: [0, 0, width * POINTS_PER_MM, height * POINTS_PER_MM],
    TrimBox: [0, 0, width * POINTS_PER_MM, height * POINTS_PER_MM],
    Resources: { ...marks.resources, XObject: Object.fromEntries([...names].map(([{ form }, name]) => [name, form])) },
    Contents: content,
  });
  writer.add({ Type: '/Pages', Kids: [page], Count: 1 }, pages);
  writer.finish(
    writer.add({
      Type: '/Catalog',
      Pages: pages,
      OCProperties: layerProperties(layers),
      OutputIntents: sheet.output_profile ? [outputIntent(writer, sheet.output_profile)] : undefined,
    }),
  );
}

/** Every page that the sheet needs, once, however often it is placed. */
function copyPages(writer: PdfWriter, items: readonly SheetItem[]) {
  const forms = new Map<string, PageForm>();
  const layers: LayerSettings[] = [];
  for (const path of new Set(items.map(pathOf))) {
    try {
      withPdf(path, (pdf) => {
        const pages = new PageCopier(writer, pdf);
        for (const item of items) if (pathOf(item) === path) forms.set(keyOf(item), pages.copyPage(item.page ?? 0));
        layers.push(pages.layers());
      });
    } catch (error) {
      throw new Error(`${path}: ${reasonOf(error)}`);
    }
  }
  return { forms, layers };
}

const pathOf = (item: SheetItem) => resolve(item.folder, item.file);
const keyOf = (item: SheetItem) => `${item.page ?? 0} ${pathOf(item)}`;

/** Puts a form, whose y axis points up, into the item's box on the sheet, whose y axis points down. */
function boxMatrix({ x, y, w, h, rot, rotated }: SheetItem, { width, height }: PageForm) {
  return (rot ?? (rotated ? 90 : 0)) === 90
    ? ([0, h / width, w / height, 0, x, y] as const)
    : ([w / width, 0, 0, -h / height, x, y + h] as const);
}
