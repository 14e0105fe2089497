import type * as mupdf from '../pdf/mupdf.ts';

/** How what is painted mixes with what lies below. */
export interface Effects {
  /** The name of the blend mode: "Normal" covers. */
  mode: string;
  overprintsFill: boolean;
  overprintsStroke: boolean;
}

/** Those that the settings of an `ExtGState` change. */
export function effectsIn(settings: mupdf.PDFObject): Partial<Effects> {
  if (!settings.isDictionary()) return {};
  const modes = settings.get('BM');
  const mode = (modes.isArray() ? modes.get(0) : modes).asName();
  const [strokes, fills] = [settings.get('OP'), settings.get('op')];
  const fillRule = fills.isBoolean() ? fills : strokes;
  return {
    ...(mode && { mode: mode === 'Compatible' ? 'Normal' : mode }),
    ...(strokes.isBoolean() && { overprintsStroke: strokes.asBoolean() }),
    ...(fillRule.isBoolean() && { overprintsFill: fillRule.asBoolean() }),
  };
}
