/*
 * Turns what was collected about a document's fonts into findings. The use of fonts must be
 * gathered beforehand: it maps a font to the pages that write with it, directly or inside forms,
 * and says whether the text is seen. The checks don't depend on each other and may run in any
 * order. Fonts are told by name, so several dictionaries with one name make a single entry, while
 * counts of dictionaries and copies go by the objects themselves.
 */
import type { Finding } from '../../app/shared/intake/inspectCommand.ts';
import { entriesOf } from '../pdf/objects.ts';
import type { DocumentUse, FontPages } from './DocumentUse.ts';
import { pageList } from './findings.ts';
import type { PageFont } from './PageFont.ts';

/** Fonts that the file does not hold; another one takes their place on the press. */
export function checkFonts(fonts: readonly PageFont[], use: DocumentUse): Finding[] {
  const missing = fonts.filter((font) => !font.isEmbedded);
  // A font that nobody writes with has no entry and counts as unseen. The lookup goes by the
  // object, so the list must hold the same PageFont objects as the use.
  const isSeen = (font: PageFont) => use.fonts.get(font)?.isSeen === true;
  const findings: Finding[] = [];
  const printed = byName(missing.filter(isSeen));
  if (printed.size) {
    const described = [...printed].map(([name, same]) => ({
      name,
      forms: [...new Set(same.flatMap(({ forms }) => forms))],
      identity: same.some(({ isIdentity }) => isIdentity),
    }));
    findings.push({ code: 'fonts_not_embedded', level: 'caution', fonts: described });
  }
  // A name that is printed through one dictionary is not called unused because of another
  // dictionary with that name.
  const names = [...byName(missing).keys()].filter((name) => !printed.has(name));
  // Where something could not be followed to the end, a font that seems unused may still be
  // needed, so nothing is claimed.
  const isUseKnown = !use.incomplete.length;
  if (names.length && isUseKnown)
    findings.push({ code: 'unused_font_refs', level: 'info', names, count: names.length });
  return findings;
}

/** Fonts whose letters are drawings. They can stop a press, and programs that make outlines of text. */
export function checkType3(use: DocumentUse): Finding[] {
  const fonts = [...use.fonts].filter(([font, { isSeen }]) => font.isType3 && isSeen);
  if (!fonts.length) return [];
  const glyphs = fonts.reduce((sum, [{ object }]) => sum + countOf(object.get('CharProcs')), 0);
  // Here dicts can exceed count: two dictionaries of one name give 2 and 1.
  const findings: Finding[] = [
    { code: 'type3_fonts', level: 'caution', dicts: fonts.length, glyphs, ...namesAndPages(fonts) },
  ];
  // Copies are what it takes to give each page a font of its own: one used directly on pages 1, 2
  // and 5 needs two more.
  const shared = fonts.filter(([, { direct }]) => direct.length > 1);
  if (shared.length) {
    const copies = shared.reduce((sum, [, { direct }]) => sum + direct.length - 1, 0);
    const pages = pageList(shared.flatMap(([, { direct }]) => direct));
    findings.push({ code: 'type3_shared', level: 'info', fonts: shared.length, copies, ...pages });
  }
  const sharedInForms = fonts.filter(([, { inForms }]) => inForms.length > 1);
  if (sharedInForms.length) {
    const pages = pageList(sharedInForms.flatMap(([, { inForms }]) => inForms));
    findings.push({ code: 'type3_shared_form', level: 'info', fonts: sharedInForms.length, ...pages });
  }
  return findings;
}

/** The press converts RGB as it likes, and some outline programs stop at such letters. */
export function checkType3Colors(use: DocumentUse): Finding[] {
  if (!use.glyphColors.size) return [];
  // The keys are colours as text: "1 0 0" becomes [1, 0, 0]. Sorting by use comes before the cut,
  // so the rarest are dropped.
  const colors = [...use.glyphColors]
    .map(([rgb, uses]) => ({ rgb: rgb.split(' ').map(Number), uses }))
    .sort((a, b) => b.uses - a.uses);
  // Summed over all colours, also those that the list leaves out.
  const count = colors.reduce((sum, { uses }) => sum + uses, 0);
  const pages = pageList(use.withGlyphColors);
  return [{ code: 'type3_rgb_text', level: 'caution', count, colors: colors.slice(0, MOST_COLORS), ...pages }];
}

const MOST_COLORS = 20;

/** Peculiarities of fonts from Apple's systems, for whoever looks for the reason of odd letters. */
export function checkAppleFonts(use: DocumentUse): Finding[] {
  // Unlike the checks above, this one does not ask whether the text is seen.
  const fonts = [...use.fonts];
  const withHeader = fonts.filter(([font]) => startsWithTrue(font));
  const ofSystem = fonts.filter(([{ name }]) => name.startsWith('.'));
  return [
    ...(withHeader.length
      ? [{ code: 'apple_truetype_header' as const, level: 'info' as const, ...namesAndPages(withHeader) }]
      : []),
    ...(ofSystem.length
      ? [{ code: 'apple_system_fonts' as const, level: 'info' as const, ...namesAndPages(ofSystem) }]
      : []),
  ];
}

function startsWithTrue(font: PageFont): boolean {
  const program = font.descendant('FontDescriptor', 'FontFile2');
  if (!program.isStream()) return false;
  const buffer = program.readStream();
  // The text has to be taken out before destroy frees the buffer.
  const start = Buffer.from(buffer.asUint8Array().subarray(0, 4)).toString('latin1');
  buffer.destroy();
  return start === 'true';
}

function namesAndPages(fonts: readonly [PageFont, FontPages][]) {
  const names = [...byName(fonts.map(([font]) => font)).keys()];
  // A page that uses a font both directly and in a form counts once.
  const pages = new Set(fonts.flatMap(([, { direct, inForms }]) => [...direct, ...inForms]));
  return { count: names.length, fonts: names, page_count: pages.size, ...pageList(pages) };
}

function byName(fonts: readonly PageFont[]): Map<string, PageFont[]> {
  const named = new Map<string, PageFont[]>();
  // The map keeps the order in which names first appear, and the lists in the findings follow it.
  for (const font of fonts) named.set(font.name, [...(named.get(font.name) ?? []), font]);
  return named;
}

function countOf(dictionary: PageFont['object']): number {
  return entriesOf(dictionary).length;
}
