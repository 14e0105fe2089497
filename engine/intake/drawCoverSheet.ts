/*
 * Makes a PDF of one page in memory, with a title and a smaller subtitle below it, and answers its
 * bytes. The lines are laid out first, at the largest size tried that lets them all fit; then the
 * fonts are embedded, the page is added, unused glyphs are dropped and the producer is entered
 * before saving. The text setters and the document are destroyed at the end, even after a failure.
 */
import { type Line, TextSetter, widthOf } from '../fonts/TextSetter.ts';
import * as mupdf from '../pdf/mupdf.ts';
import { escaped } from '../xmlText.ts';

interface CoverSheet {
  /** In points. */
  size: readonly [width: number, height: number];
  title: string;
  subtitle: string;
  /** For the subtitle. */
  fontPath: string;
  boldFontPath: string;
  producer: string;
}

/** As parts of the page's shorter side. */
const FONT_SIZE = 0.07;
const MARGIN = 0.06;

/** As parts of the title's font size. */
const LINE_HEIGHT = 1.35;
const SUBTITLE_SIZE = 0.5;

/** A page with its title at the top, in the middle: it lies between the prints of two customers. */
export function drawCoverSheet(sheet: CoverSheet): Uint8Array {
  const [width, height] = sheet.size;
  const pdf = new mupdf.PDFDocument();
  const title = new TextSetter('Title', sheet.boldFontPath);
  const subtitle = new TextSetter('Subtitle', sheet.fontPath);
  try {
    const blocks = [
      { text: title, content: sheet.title, scale: 1 },
      { text: subtitle, content: sheet.subtitle, scale: SUBTITLE_SIZE },
    ];
    const content = layOut(blocks, width, height);
    const fonts = Object.assign({}, ...blocks.map(({ text }) => text.embed(pdf)));
    // Black ink alone, on every press.
    pdf.insertPage(-1, pdf.addPage([0, 0, width, height], 0, { Font: fonts }, `0 g\n${content}`));
    // Comes after the page is in place, since the library keeps the glyphs that it finds used on
    // the pages.
    pdf.subsetFonts();
    nameProducer(pdf, sheet);
    // Copied out of the library's memory, as the document is destroyed before the caller gets to
    // the bytes.
    return pdf.saveToBuffer('garbage=2,compress').asUint8Array().slice();
  } finally {
    title.destroy();
    subtitle.destroy();
    pdf.destroy();
  }
}

interface Block {
  text: TextSetter;
  content: string;
  scale: number;
}

/** Text that does not fit on the page becomes smaller until it does. */
function layOut(blocks: readonly Block[], width: number, height: number): string {
  const margin = MARGIN * Math.min(width, height);
  for (let size = FONT_SIZE * Math.min(width, height); ; size *= 0.9) {
    const lines = blocks.flatMap(({ text, content, scale }) => {
      const fontSize = size * scale;
      // The width is given in multiples of the font size. On an upright page the title starts with
      // 0.88 / 0.07, about 12.6, and the subtitle with twice that.
      return text.lines(content, (width - 2 * margin) / fontSize).map((line) => ({ text, line, fontSize }));
    });
    const total = lines.reduce((sum, { fontSize }) => sum + fontSize * LINE_HEIGHT, 0);
    if (total > height - 2 * margin) continue;
    let y = height - margin;
    return lines
      .map(({ text, line, fontSize }) => {
        // PDF counts y from the bottom, so it falls from line to line. At 40 points a line takes
        // 54, and its baseline lies 14 above the lower edge.
        y -= fontSize * LINE_HEIGHT;
        return text.draw(line, fontSize, centred(line, fontSize, width), y + (LINE_HEIGHT - 1) * fontSize);
      })
      .join('');
  }
}

const centred = (line: Line, fontSize: number, width: number) => (width - widthOf(line) * fontSize) / 2;

/**
 * The title goes into the Info dictionary alone, the producer into the XMP metadata too.
 */
function nameProducer(pdf: mupdf.PDFDocument, { title, producer }: CoverSheet): void {
  const trailer = pdf.getTrailer();
  const catalog = trailer.get('Root');
  const names = { Title: title, Creator: producer, Producer: producer };
  const information = Object.entries(names).map(([name, text]) => [name, pdf.newString(text)]);
  trailer.put('Info', pdf.addObject(Object.fromEntries(information)));
  catalog.delete('Info'); // The library puts its own there, where no reader looks.
  catalog.put('Metadata', pdf.addRawStream(metadata(producer), { Type: 'Metadata', Subtype: 'XML' }));
}

const metadata = (producer: string) => `<?xpacket begin="\ufeff" id="W5M0MpCehiHzreSzNTczkc9d"?>
<x:xmpmeta xmlns:x="adobe:ns:meta/">
 <rdf:RDF xmlns:rdf="http://www.w3.org/1999/02/22-rdf-syntax-ns#">
  <rdf:Description rdf:about="" xmlns:pdf="http://ns.adobe.com/pdf/1.3/" xmlns:xmp="http://ns.adobe.com/xap/1.0/">
   <pdf:Producer>${escaped(producer)}</pdf:Producer>
   <xmp:CreatorTool>${escaped(producer)}</xmp:CreatorTool>
  </rdf:Description>
 </rdf:RDF>
</x:xmpmeta>
<?xpacket end="w"?>`;
