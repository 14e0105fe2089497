import { readFile } from 'node:fs/promises';

/** In the renderer's code, where it has read a graphics state. */
const PLACE = `    await promise;
    if (gStateObj.length > 0) {
      operatorList.addOp(OPS.setGState, [gStateObj]);`;

const ADDED = `
function showOverprint(state, resources, changes) {
  const overprint = state.get("op") ?? state.get("OP");
  const mode = state.get("BM");
  const spaces = resources?.get("ColorSpace");
  if (typeof overprint !== "boolean" || (mode && !isName(mode, "Normal")) || !(spaces instanceof Dict)) return;
  for (const [, space] of spaces) {
    if (!Array.isArray(space) || !(isName(space[0], "Separation") || isName(space[0], "DeviceN"))) continue;
    changes.push(["BM", overprint ? "multiply" : "source-over"]);
    return;
  }
}
`;

/**
 * Lets the renderer of the previews show inks that overprint as the engine does (engine/pdf/showOverprint.ts): it has no
 * way to be told from outside.
 * @type {import('esbuild').Plugin}
 */
export const showOverprint = {
  name: 'show-overprint',
  setup(build) {
    build.onLoad({ filter: /pdf\.worker\.mjs$/ }, async ({ path }) => {
      const source = await readFile(path, 'utf8');
      if (!source.includes(PLACE)) throw new Error('The PDF renderer has changed: see tools/showOverprint.js');
      return { contents: source.replace(PLACE, `    showOverprint(gState, resources, gStateObj);\n${PLACE}`) + ADDED };
    });
  },
};
