import { execFileSync } from 'node:child_process';
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { Image } from 'mupdf';
import { afterAll, expect, test } from 'vitest';

const folder = mkdtempSync(join(tmpdir(), 'scans-'));
afterAll(() => rmSync(folder, { recursive: true }));

/** A black square of half the size on white, refined from one that is a little wider. */
const PICTURE =
  'AAAAADAAAQAAABMAAAAQAAAAEAAAAAAAAAAAAAAAAAAAASQAAQAAACgAAAAQAAAAEAAAAAAAAAAAAAAD//3/Av7+/qADFJojTdAj/1j6rf+sAAAAAiogAQEAAAAaAAAAEAAAABAAAAAAAAAAAAABp4dczyV//6w=';

test('a scan that is refined step by step shows in the thumbnail', () => {
  const picture = Buffer.from(PICTURE, 'base64').toString('latin1');
  const entries = '/Subtype/Image/Width 16/Height 16/BitsPerComponent 1/ColorSpace/DeviceGray/Filter/JBIG2Decode';
  const objects = [
    '<</Type/Catalog/Pages 2 0 R>>',
    '<</Type/Pages/Count 1/Kids[3 0 R]>>',
    '<</Type/Page/Parent 2 0 R/MediaBox[0 0 16 16]/Contents 4 0 R/Resources<</XObject<</Scan 5 0 R>>>>>>',
    '<</Length 25>>stream\n16 0 0 16 0 0 cm /Scan Do\nendstream',
    `<<${entries}/Length ${picture.length}>>stream\n${picture}\nendstream`,
  ];
  const body = objects.map((object, at) => `${at + 1} 0 obj\n${object}\nendobj\n`).join('');
  const [pdf_path, output_path] = [join(folder, 'scan.pdf'), join(folder, 'scan.png')];
  writeFileSync(pdf_path, `%PDF-1.7\n${body}trailer\n<</Root 1 0 R>>\n%%EOF`, 'latin1');

  const engine = resolve(import.meta.dirname, '../../dist/resources/python/engine.js');
  const thumbnail = { type: 'pdf_thumb', pdf_path, output_path, width: 16 };
  execFileSync(process.execPath, [engine, 'convert', '--json', JSON.stringify(thumbnail)]);
  const pixels = new Image(readFileSync(output_path)).toPixmap().getPixels();
  const grayAt = (x: number, y: number) => pixels[3 * (16 * y + x)];
  expect([grayAt(1, 8), grayAt(8, 8), grayAt(14, 8)]).toEqual([255, 0, 255]);
});
