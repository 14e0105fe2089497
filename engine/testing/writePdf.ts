import { writeFileSync } from 'node:fs';

/** An object as it stands in a PDF; a stream has its dictionary's entries and its content. */
export type PdfObjectText = string | [entries: string, content: string];

/** Writes a PDF for a test. The objects are numbered from 1, and the first is the catalog. */
export function writePdf(path: string, ...objects: PdfObjectText[]): string {
  let file = '%PDF-1.7\n';
  const offsets = objects.map((object, at) => {
    const offset = file.length;
    const text =
      typeof object === 'string'
        ? object
        : `<<${object[0]}/Length ${object[1].length}>>\nstream\n${object[1]}\nendstream`;
    file += `${at + 1} 0 obj\n${text}\nendobj\n`;
    return `${String(offset).padStart(10, '0')} 00000 n \n`;
  });
  const size = objects.length + 1;
  file += `xref\n0 ${size}\n0000000000 65535 f \n${offsets.join('')}trailer\n<</Size ${size}/Root 1 0 R`;
  writeFileSync(path, `${file}/ID[<0a><0b>]>>\nstartxref\n${file.indexOf('xref\n0 ')}\n%%EOF\n`, 'latin1');
  return path;
}
