import type { StickerProductionPdf } from '../../app/shared/engineCommands.ts';
import type { Cmyk } from '../pdf/color.ts';
import type { CutLine } from '../pdf/cutLines.ts';
import { drawCutLines, inSpotColor } from '../pdf/drawCutLines.ts';
import { type Drawing, NOTHING, onLayer } from '../pdf/drawing.ts';
import type { SheetLayers } from '../pdf/SheetLayers.ts';
import type { CutKinds } from './cutKinds.ts';
import { USUAL_CUT_NAMES, USUAL_KISS_NAME } from './cutLineNames.ts';

export interface StickerSheet {
  /** Of the page, in points. */
  height: number;
  image: Drawing;
  marks: Drawing;
  cuts: CutKinds;
}

const DIE_CUT: Cmyk = [1, 0, 0, 0];
const KISS_CUT: Cmyk = [0, 1, 0, 0];

/** All names by which cut lines of stickers are known. */
export function stickerCutNames({ die_name, kiss_name }: StickerProductionPdf): string[] {
  return [die_name, kiss_name, USUAL_KISS_NAME, ...USUAL_CUT_NAMES];
}

/** Puts the image, the marks and each kind of cut line on a layer of its own. */
export function layStickerSheet(
  layers: SheetLayers,
  { height, image, marks, cuts }: StickerSheet,
  production: StickerProductionPdf,
): Drawing[] {
  const { die_name, kiss_name, layer_names, include_kiss } = production;
  const draw = (name: string, color: Cmyk, lines: readonly CutLine[]) =>
    lines.length ? inInk(production.cut_mode, name, color, drawCutLines(lines, height)) : NOTHING;

  // From top to bottom, as people read them.
  const registerLayer = layers.add(layer_names.register);
  const dieLayer = layers.add(die_name);
  const kissLayer = include_kiss ? layers.add(kiss_name) : undefined;
  const imageLayer = layers.add(layer_names.image);
  return [
    onLayer(imageLayer, image),
    ...(kissLayer ? [onLayer(kissLayer, draw(kiss_name, KISS_CUT, cuts.kiss))] : []),
    onLayer(dieLayer, draw(die_name, DIE_CUT, cuts.die)),
    onLayer(registerLayer, marks),
  ];
}

function inInk(mode: StickerProductionPdf['cut_mode'], name: string, color: Cmyk, content: string): Drawing {
  if (mode === 'cmyk') return { content: `q ${color.join(' ')} K\n${content}Q\n`, resources: {} };
  return inSpotColor(name, color, content);
}
