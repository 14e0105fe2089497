import { randomUUID } from 'node:crypto';
import { escaped } from '../xmlText.ts';
import { type Drawing, inMatrix, stack } from './drawing.ts';
import { outputIntent, type Press } from './outputIntent.ts';
import { dateString, type PdfWriter } from './PdfWriter.ts';
import { type PdfDictionary, textString } from './values.ts';

/** One page to be printed or cut. Lengths are in points. */
export interface Sheet {
  width: number;
  height: number;
  /** From the lowest to the uppermost. */
  drawings: readonly Drawing[];
  layers?: PdfDictionary | undefined;
  /** Makes the file PDF/X-4, which presses take without questions, unless fonts are missing. */
  press?: Press | null | undefined;
  missingFonts?: readonly string[];
  title?: string;
  /** Further entries of the catalog. */
  catalog?: PdfDictionary;
}

/** Readers take no side that is longer, in the units of its page. */
const LONGEST_SIDE = 14_400;

/** Writes the page and ends the file. */
export function finishSheet(writer: PdfWriter, sheet: Sheet): void {
  // Sheets on a roll can be longer than readers take in points.
  const unit = Math.max(1, Math.ceil(Math.max(sheet.width, sheet.height) / LONGEST_SIDE));
  const drawing = stack(sheet.drawings);
  const { content, resources } = unit === 1 ? drawing : inMatrix([1 / unit, 0, 0, 1 / unit, 0, 0], drawing);
  const box = [0, 0, sheet.width / unit, sheet.height / unit];
  const pages = writer.reserve();
  const page = writer.add({
    Type: '/Page',
    Parent: pages,
    MediaBox: box,
    TrimBox: box,
    UserUnit: unit === 1 ? undefined : unit,
    Resources: resources,
    Contents: writer.addStream({}, content),
  });
  writer.add({ Type: '/Pages', Kids: [page], Count: 1 }, pages);

  const created = new Date();
  const title = sheet.title || 'Moxtrel sheet';
  const catalog = writer.add({
    Type: '/Catalog',
    Pages: pages,
    OCProperties: sheet.layers,
    ...(sheet.press && {
      OutputIntents: [outputIntent(writer, sheet.press)],
      Metadata: writer.addRawStream(
        { Type: '/Metadata', Subtype: '/XML' },
        Buffer.from(metadata(title, created, !sheet.missingFonts?.length)),
      ),
    }),
    ...sheet.catalog,
  });
  const date = dateString(created);
  writer.finish(catalog, { Title: textString(title), CreationDate: date, ModDate: date, Trapped: '/False' });
}

/** What PDF/X-4 wants to be told; it must agree with the document's properties. */
function metadata(title: string, created: Date, isPdfX: boolean): string {
  const date = created.toISOString().replace(/\.\d+/, '');
  const id = `uuid:${randomUUID()}`;
  const claim = isPdfX ? '\n   <pdfxid:GTS_PDFXVersion>PDF/X-4</pdfxid:GTS_PDFXVersion>' : '';
  return `<?xpacket begin="\ufeff" id="W5M0MpCehiHzreSzNTczkc9d"?>
<x:xmpmeta xmlns:x="adobe:ns:meta/">
 <rdf:RDF xmlns:rdf="http://www.w3.org/1999/02/22-rdf-syntax-ns#">
  <rdf:Description rdf:about=""
    xmlns:dc="http://purl.org/dc/elements/1.1/"
    xmlns:pdf="http://ns.adobe.com/pdf/1.3/"
    xmlns:pdfxid="http://www.npes.org/pdfx/ns/id/"
    xmlns:xmp="http://ns.adobe.com/xap/1.0/"
    xmlns:xmpMM="http://ns.adobe.com/xap/1.0/mm/">${claim}
   <pdf:Producer>Moxtrel Bridge</pdf:Producer>
   <pdf:Trapped>False</pdf:Trapped>
   <xmp:CreateDate>${date}</xmp:CreateDate>
   <xmp:ModifyDate>${date}</xmp:ModifyDate>
   <xmp:MetadataDate>${date}</xmp:MetadataDate>
   <xmpMM:DocumentID>${id}</xmpMM:DocumentID>
   <xmpMM:VersionID>1</xmpMM:VersionID>
   <xmpMM:RenditionClass>default</xmpMM:RenditionClass>
   <dc:title><rdf:Alt><rdf:li xml:lang="x-default">${escaped(title)}</rdf:li></rdf:Alt></dc:title>
  </rdf:Description>
 </rdf:RDF>
</x:xmpmeta>
<?xpacket end="w"?>`;
}
