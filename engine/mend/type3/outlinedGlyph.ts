import type * as mupdf from '../../pdf/mupdf.ts';

/**
 * A form that draws one letter of a former Type 3 font is marked in the file, so that later work still finds the text.
 * `ink` says whose colour it has: that of the text, or its own.
 */
export type GlyphInk = 'Text' | 'Own';

export const glyphMark = (ink: GlyphInk) => ({ MoxtrelBridge: { Private: { OutlinedGlyph: ink } } });

/** Nothing for any other object. */
export function outlinedGlyphInk(form: mupdf.PDFObject): GlyphInk | undefined {
  const ink = form.isStream() ? form.get('PieceInfo', 'MoxtrelBridge', 'Private', 'OutlinedGlyph').toString() : '';
  return ink === '/Text' ? 'Text' : ink === '/Own' ? 'Own' : undefined;
}
