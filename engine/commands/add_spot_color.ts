/*
 * Rewrites a nested sheet so that its cut lines are drawn in a named spot colour on a layer of
 * their own, above the image. Names from the payload and remembered ones tell which lines are cut
 * lines. The count is taken inside the callback and returned once the sheet is rewritten.
 */
import { USUAL_KISS_NAME } from '../nesting/cutLineNames.ts';
import { rewriteSheet } from '../nesting/rewriteSheet.ts';
import type { Cmyk } from '../pdf/color.ts';
import { type CutLine, comparable, withFormerNames } from '../pdf/cutLines.ts';
import { drawCutLines, inSpotColor } from '../pdf/drawCutLines.ts';
import { onLayer } from '../pdf/drawing.ts';
import type { Command } from '../runCommand.ts';

export const run: Command<'add_spot_color'> = async (payload) => {
  const { input, output, layer_name, layer_names = [], spot_name, tint } = payload;
  const isKissName = (name: string) => comparable(name) === comparable(USUAL_KISS_NAME);
  const named = [layer_name, ...layer_names, spot_name];
  // The usual kiss name is dropped from the remembered names only; where the payload itself gives
  // it, it still counts.
  const cutNames = (remembered: string[]) => [...named, ...remembered.filter((name) => !isKissName(name))];
  let count = 0;
  rewriteSheet({ input, output, cutNames }, ({ height, image, cutLines }, layers) => {
    count = cutLines.length;
    // Lines with the same names are drawn together, so their former names are noted once for the
    // group.
    const content = byNames(cutLines).map((lines) => withFormerNames(lines[0]!.names, drawCutLines(lines, height)));
    // A tint of 0 or less means full strength here, and one above 1 is cut to 1.
    const drawing = inSpotColor(
      spot_name,
      readCmyk(payload.cmyk_values),
      content.join(''),
      tint > 0 ? Math.min(tint, 1) : 1,
    );
    return {
      drawings: count ? [image, onLayer(layers.add(layer_name), drawing)] : [image],
      layers: layers.properties(),
      title: 'Moxtrel nesting',
    };
  });
  return { output, count };
};

function byNames(lines: readonly CutLine[]): CutLine[][] {
  const groups = new Map<string, CutLine[]>();
  for (const line of lines) {
    // The order of the names counts: the same names in another order make another group.
    const key = line.names.join('\n');
    const group = groups.get(key);
    if (group) group.push(line);
    else groups.set(key, [line]);
  }
  return [...groups.values()];
}

function readCmyk(values: string): Cmyk {
  // Parts that are missing or no numbers become 0, and the rest is kept within 0 and 1: '0.2,x,3'
  // gives 0.2, 0, 1, 0.
  const [c = 0, m = 0, y = 0, k = 0] = values.split(',').map((value) => Math.min(1, Math.max(0, Number(value) || 0)));
  return [c, m, y, k];
}
