/**
 * Follows the `GSUB` table from the features for vertical text to their lookups, and from there to
 * the single replacements, whether these stand directly in a lookup or behind an extension. All of
 * them end in one map, where the first form found for a glyph stays.
 */
const FEATURES = /^(vert|vrt2)$/;
const SINGLE = 1;
const EXTENSION = 7;

/** Reads from the table `GSUB` which glyphs have another form in vertical text: brackets, stops, long vowels. */
export function readVerticalForms(table: Buffer): Map<number, number> {
  const forms = new Map<number, number>();
  if (!table.length) return forms;
  const features = table.subarray(table.readUInt16BE(6));
  const lookups = table.subarray(table.readUInt16BE(8));
  // Several features may name the same lookup; the set has it read once, in the order of first
  // mention.
  const wanted = new Set<number>();
  for (let at = 2; at < 2 + 6 * features.readUInt16BE(0); at += 6) {
    if (!FEATURES.test(features.toString('latin1', at, at + 4))) continue;
    for (const lookup of listAt(features.subarray(features.readUInt16BE(at + 4)), 2)) wanted.add(lookup);
  }
  for (const number of wanted) {
    const lookup = lookups.subarray(lookups.readUInt16BE(2 + 2 * number));
    for (const offset of listAt(lookup, 4)) {
      const rule = lookup.subarray(offset);
      const kind = lookup.readUInt16BE(0);
      if (kind === SINGLE) readReplacements(rule, forms);
      else if (kind === EXTENSION && rule.readUInt16BE(2) === SINGLE) {
        // An extension only points to the real rule, with an offset of 32 bits that counts from
        // the extension itself.
        readReplacements(rule.subarray(rule.readUInt32BE(4)), forms);
      }
    }
  }
  return forms;
}

/** Numbers, with their count before them. */
const listAt = (table: Buffer, at: number) =>
  Array.from({ length: table.readUInt16BE(at) }, (_, entry) => table.readUInt16BE(at + 2 + 2 * entry));

function readReplacements(rule: Buffer, forms: Map<number, number>): void {
  const glyphs = readCoverage(rule.subarray(rule.readUInt16BE(2)));
  const hasList = rule.readUInt16BE(0) === 2;
  glyphs.forEach((glyph, at) => {
    // Either a list gives one form for each covered glyph, in the order of the coverage, or one
    // difference serves all: glyph 500 with 0xfff6 becomes 490.
    const form = hasList ? rule.readUInt16BE(6 + 2 * at) : (glyph + rule.readUInt16BE(4)) & 0xffff;
    if (!forms.has(glyph)) forms.set(glyph, form);
  });
}

function readCoverage(table: Buffer): number[] {
  if (table.readUInt16BE(0) === 1) return listAt(table, 2);
  const glyphs: number[] = [];
  // The third number of a range, the index of its first glyph, is not read: the position in
  // `glyphs` takes its place, which relies on ranges that follow one another in order.
  for (let at = 4; at < 4 + 6 * table.readUInt16BE(2); at += 6) {
    for (let glyph = table.readUInt16BE(at); glyph <= table.readUInt16BE(at + 2); glyph++) glyphs.push(glyph);
  }
  return glyphs;
}
