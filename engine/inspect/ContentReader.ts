/*
 * Walks through the content of pages and forms and gathers in a `Usage` which inks, fonts,
 * pictures, layers and effects they use. A page's streams are unpacked, joined and read operator
 * by operator, while a `GraphicsState` follows the colours, font and modes. Forms, soft masks,
 * patterns and drawn letters are read by the same loop, and their results are added to that of the
 * content that draws them. Fonts, inks and forms are remembered across pages, so one reader should
 * serve the whole document.
 */
import { type Operation, readOperations } from '../pdf/contentStream.ts';
import { GraphicsState, type Interpreter, operatorsFor, START, type State } from '../pdf/GraphicsState.ts';
import type * as mupdf from '../pdf/mupdf.ts';
import { entriesOf, identityOf, isForm, resourceNamed } from '../pdf/objects.ts';
import { contentStreams, joinContents } from '../pdf/pageContent.ts';
import { CLIPS_ONLY, INVISIBLE, SHOWS_TEXT } from '../pdf/textModes.ts';
import type { PdfValue } from '../pdf/values.ts';
import { type Ink, PROCESS, RGB, readInk } from './inks.ts';
import type { Layer, Layers } from './Layers.ts';
import { PageFont } from './PageFont.ts';
import { readCodes } from './readCodes.ts';
import { count, Usage } from './Usage.ts';
import { MOST_CONTENT, type Unpacked, unpack } from './unpack.ts';

interface Paint {
  ink: Ink;
  /** What set the colour; nothing for the one that its space begins with. */
  color?: Operation;
}

type PaintState = State<Paint, PageFont>;

const SETS_RGB = new Set(['rg', 'RG']);
/**
 * Stands for the colours that are set directly in grey or CMYK, which need no further record, and
 * for the colour that content begins with.
 */
const PLAIN: Paint = { ink: PROCESS };
const BEGINNING: PaintState = { ...START, fill: PLAIN, stroke: PLAIN };

const DEEPEST_FORM = 60;
const MOST_REMEMBERED = 10_000;

/** All but those that build paths and place text. */
const OPERATORS = operatorsFor(
  ['fill', 'stroke', 'font', 'textMode'],
  [...SHOWS_TEXT, ...'BMC BDC EMC Do sh BI f F f* S s B B* b b*'.split(' ')],
);

/** Finds out what the pages of one document use. What several pages draw is read once. */
export class ContentReader {
  readonly layers: Layers;
  /**
   * Keyed by the identity of the font object, so pages that share a font also share one
   * `PageFont`, in which the codes from all of them come together.
   */
  readonly #fonts = new Map<number, PageFont>();
  readonly #inks = new Map<number, Ink>();
  readonly #forms = new Map<string, Usage>();
  readonly #interpreter: Interpreter<Paint, PageFont> = {
    inks: {
      of: (operation) => (SETS_RGB.has(operation.operator) ? { ink: RGB, color: operation } : PLAIN),
      // A space that the resources do not hold is judged by its name alone.
      in: (space, { operands }) => ({ ink: space.isNull() ? inkNamed(operands[0]) : this.#ink(space) }),
      mixed: ({ ink }, operation) => ({ ink, color: operation }),
    },
    fontOf: (font) => this.#font(font),
  };
  #depth = 0;

  constructor(layers: Layers) {
    this.layers = layers;
  }

  /** Of all pages read so far, also those that no text is written in. */
  get fonts(): PageFont[] {
    return [...this.#fonts.values()];
  }

  readPage(page: mupdf.PDFObject): Usage {
    // Emptied only before a page begins: during the reading, the entries also stop forms that draw
    // themselves.
    if (this.#forms.size > MOST_REMEMBERED) this.#forms.clear();
    const usage = new Usage();
    const resources = page.getInheritable('Resources');
    entriesOf(resources.isDictionary() ? resources.get('Font') : resources).forEach((font) => void this.#font(font));
    const parts: Uint8Array[] = [];
    for (const stream of contentStreams(page.get('Contents'))) {
      const part = this.#unpack(stream, usage);
      // The limit holds for all streams of the page together. The stream that passes it is left
      // out, and what came before is still read. A stream that could not be unpacked ends the loop
      // as well.
      usage.length += part.length;
      usage.isIncomplete ||= usage.length > MOST_CONTENT;
      if (usage.isIncomplete) break;
      parts.push(part);
    }
    // Read as one piece, since the graphics state runs on from one stream into the next.
    this.#read(joinContents(parts), resources, BEGINNING, usage, true);
    return usage;
  }

  /** What a form uses that is drawn on its own, such as the look of a stamp. */
  readForm(form: mupdf.PDFObject): Usage {
    return this.#form(form, form, BEGINNING);
  }

  /**
   * Does not throw on a stream that cannot be unpacked: it gives no bytes and marks the usage as
   * incomplete. Damaged content that still yields bytes is read, with the damage noted.
   */
  #unpack(stream: mupdf.PDFObject, usage: Usage): Uint8Array {
    let unpacked: Unpacked;
    try {
      unpacked = unpack(stream);
    } catch {
      // It is too large, or packed in a way that the library cannot read; others may.
      usage.isIncomplete = true;
      return new Uint8Array();
    }
    if (unpacked.damage) usage.damage.add(unpacked.damage);
    usage.isTailCut ||= unpacked.isTailCut === true;
    return unpacked.bytes;
  }

  #read(content: Uint8Array, resources: mupdf.PDFObject, start: PaintState, usage: Usage, isPage: boolean): void {
    const state = new GraphicsState(resources, start, this.#interpreter);
    // One entry for each open `BMC` or `BDC`, even without a layer, so that every `EMC` takes off
    // its own.
    const marked: (Layer | undefined)[] = [];
    // The outermost hidden layer that is open, and how many marks were open with it. `paints`
    // tells whether it hides anything at all.
    let hiddenBy: { layer: Layer; depth: number; paints: boolean } | undefined;
    let printerMarks = 0;

    // Names mean something only within these resources, so this lives no longer than one run.
    // `/GS0` is kept as `ExtGState/GS0`.
    const found = new Map<string, mupdf.PDFObject>();
    const named = (kind: string, value: PdfValue | undefined) => {
      const key = kind + value;
      let object = found.get(key);
      if (!object) {
        object = resourceNamed(resources, kind, value);
        found.set(key, object);
      }
      return object;
    };
    /** Whether what is painted here is printed. */
    const paint = () => {
      if (hiddenBy) hiddenBy.paints = true;
      else usage.paints = true;
      if (printerMarks && !hiddenBy) usage.hasPrinterMarks = true;
      if (!hiddenBy && hasEffect(state.now)) usage.hasEffects = true;
      return !hiddenBy;
    };
    // An amount of 0 leaves no ink, so that spot is not noted. A missing amount counts as 1:
    // pictures and shadings pass none, and all their spots are taken as used.
    const noteSpots = (ink: Ink, amounts: readonly number[]) => {
      ink.spots.forEach((name, at) => {
        if (name && !hiddenBy && (amounts[at] ?? 1) > 0) usage.spots.add(name);
      });
    };
    const useColor = (operation: Operation, { ink }: Paint) => {
      // A pattern is named last, as in `/P1 scn`. Longer operations are taken for amounts without
      // a look at their operands.
      const isPattern = operation.end - operation.start < 200 && String(operation.operands.at(-1)).startsWith('/');
      if (isPattern) {
        const pattern = named('Pattern', operation.operands.at(-1));
        // Under a hidden layer the findings go into a usage that is thrown away.
        this.#usePattern(pattern, resources, state.now, hiddenBy ? new Usage() : usage);
      } else if (ink.spots.length) noteSpots(ink, operation.numbers);
    };

    for (const operation of readOperations(content, OPERATORS)) {
      switch (operation.operator) {
        case 'sc':
        case 'scn':
          state.apply(operation);
          useColor(operation, state.now.fill);
          break;
        case 'SC':
        case 'SCN':
          state.apply(operation);
          useColor(operation, state.now.stroke);
          break;
        case 'gs': {
          state.apply(operation);
          const settings = named('ExtGState', operation.operands[0]);
          // The group of a soft mask is drawn like a form, but starts from the beginning state and
          // not from the current one.
          const mask = settings.isDictionary() ? settings.get('SMask', 'G') : settings;
          if (mask.isStream()) usage.add(this.#form(mask, resources, BEGINNING));
          break;
        }
        case 'Tj':
        case 'TJ':
        case "'":
        case '"':
          usage.textLength += operation.end - operation.start;
          if (state.now.textMode === CLIPS_ONLY || !hasLetters(operation, state.now.font)) break;
          // Invisible text is noted as unseen but does not count as painting, so it makes neither
          // the page nor a hidden layer look painted.
          if (state.now.textMode === INVISIBLE) {
            if (!hiddenBy) this.#noteText(operation, state.now, usage, isPage);
          } else if (paint()) {
            this.#noteText(operation, state.now, usage, isPage);
          }
          break;
        case 'BMC':
          marked.push(undefined);
          break;
        case 'BDC': {
          const [tag, properties] = operation.operands;
          const layer = tag === '/OC' ? this.layers.find(named('Properties', properties)) : undefined;
          marked.push(layer);
          if (layer?.isPrinterMarks) printerMarks++;
          // Set after the push, and kept when another hidden layer opens inside. If the outer one
          // has depth 2 and the inner one 3, only the `EMC` that finds two open marks ends the
          // hiding.
          if (layer?.isHidden) hiddenBy ??= { layer, depth: marked.length, paints: false };
          break;
        }
        case 'EMC':
          // Must compare before the mark is popped below, as `depth` includes the layer's own
          // mark.
          if (hiddenBy?.depth === marked.length) {
            if (hiddenBy.paints) count(usage.hiddenLayers, hiddenBy.layer);
            hiddenBy = undefined;
          }
          if (marked.pop()?.isPrinterMarks) printerMarks--;
          break;
        case 'Do': {
          const object = named('XObject', operation.operands[0]);
          if (!object.isStream()) break;
          const layer = this.layers.find(object.get('OC'));
          // A hidden object is counted without being read. Inside content that is hidden already
          // it goes on below, where `paint` credits the outer layer.
          if (layer?.isHidden && !hiddenBy) count(usage.hiddenLayers, layer);
          else if (isForm(object)) {
            const form = this.#form(object, resources, state.now);
            // Says that something is painted here, also when a layer hides it; the form's own
            // findings are added only if it is visible.
            if (form.paints) paint();
            if (!hiddenBy) usage.add(form);
          } else if (paint()) {
            usage.pictures.add(object.asIndirect());
            noteSpots(this.#ink(object.get('ColorSpace')), []);
          }
          break;
        }
        case 'sh':
          if (paint()) noteSpots(this.#shadingInk(named('Shading', operation.operands[0])), []);
          break;
        case 'BI':
        case 'f':
        case 'F':
        case 'f*':
        case 'S':
        case 's':
        case 'B':
        case 'B*':
        case 'b':
        case 'b*':
          paint();
          break;
        default:
          state.apply(operation);
      }
    }
    // The content may end before the hidden layer is closed.
    if (hiddenBy?.paints) count(usage.hiddenLayers, hiddenBy.layer);
  }

  #noteText(operation: Operation, { font, textMode, fill }: PaintState, usage: Usage, isPage: boolean): void {
    if (!font) return;
    if (font.isType3) usage.add(this.#glyphs(font));
    const use = usage.font(font);
    // Stays true once the font was used in the page's own content and not just in a form.
    use.isDirect ||= isPage;
    const isSeen = textMode !== INVISIBLE;
    if (isSeen) use.seen++;
    else use.unseen++;
    if (font.codes) {
      const codes = isSeen ? font.codes.seen : font.codes.unseen;
      for (const text of stringsOf(operation)) for (const code of readCodes(text, font)) codes.add(code);
    }
    // Letters drawn in the text colour take on its RGB value: after `1 0 0 rg` the key is `1 0 0`.
    // An RGB space in which no colour was set begins with black.
    if (font.isType3 && isSeen && fill.ink.isRgb && font.isDrawnInTextColor) {
      count(usage.glyphColors, fill.color?.numbers.slice(0, 3).join(' ') ?? '0 0 0');
    }
  }

  #form(form: mupdf.PDFObject, outerResources: mupdf.PDFObject, state: PaintState): Usage {
    const { fill, stroke, blendMode, overprintsFill, overprintsStroke, textMode, font } = state;
    // What a form takes over from outside can change its findings, so it is part of the key: a
    // form drawn once in `Normal` and once in `Multiply` is read twice. The RGB amounts matter
    // only for drawn letters.
    const colors = [fill.ink.spots, stroke.ink.spots, fill.ink.isRgb && fill.color?.numbers];
    const inherited = [...colors, blendMode, overprintsFill, overprintsStroke, textMode, font?.number];
    const key = `${form.asIndirect()} ${JSON.stringify(inherited)}`;
    const known = this.#forms.get(key);
    if (known) return known;
    const usage = new Usage();
    this.#forms.set(key, usage); // Also for a form that draws itself.
    if (this.#depth >= DEEPEST_FORM) {
      usage.isIncomplete = true;
      return usage;
    }
    const own = form.get('Resources');
    // A form without resources of its own uses those of the content that draws it.
    const resources = own.isDictionary() ? own : outerResources;
    this.#depth++;
    this.#read(this.#unpack(form, usage), resources, state, usage, false);
    this.#depth--;
    return usage;
  }

  /** What the letters use that are drawings themselves. Most of them are plain shapes and need not be read. */
  #glyphs(font: PageFont): Usage {
    const key = `letters ${font.number}`;
    const known = this.#forms.get(key);
    if (known) return known;
    const usage = new Usage();
    // Stored before the letters are read, so a letter that writes in its own font finds this entry
    // and the reading ends.
    this.#forms.set(key, usage);
    const resources = font.object.get('Resources');
    if (entriesOf(resources).some((named) => entriesOf(named).length > 0)) {
      for (const glyph of entriesOf(font.object.get('CharProcs'))) {
        if (glyph.isStream()) usage.add(this.#form(glyph, resources, BEGINNING));
      }
    }
    return usage;
  }

  #usePattern(pattern: mupdf.PDFObject, resources: mupdf.PDFObject, state: PaintState, usage: Usage): void {
    // A tiling pattern is a stream and is read like a form. A shading pattern has no content, only
    // a colour space whose spots count.
    if (pattern.isStream()) usage.add(this.#form(pattern, resources, state));
    else if (pattern.isDictionary()) {
      for (const name of this.#shadingInk(pattern.get('Shading')).spots) if (name) usage.spots.add(name);
    }
  }

  #font(object: mupdf.PDFObject): PageFont {
    const number = identityOf(object);
    let font = this.#fonts.get(number);
    if (!font) this.#fonts.set(number, (font = new PageFont(object)));
    return font;
  }

  #ink(space: mupdf.PDFObject): Ink {
    // Only arrays are remembered; a space that is a mere name is read anew each time.
    if (!space.isArray()) return readInk(space);
    const number = identityOf(space);
    let ink = this.#inks.get(number);
    if (!ink) this.#inks.set(number, (ink = readInk(space)));
    return ink;
  }

  #shadingInk(shading: mupdf.PDFObject): Ink {
    return shading.isDictionary() ? this.#ink(shading.get('ColorSpace')) : PROCESS;
  }
}

const inkNamed = (name: PdfValue | undefined) => (name === '/DeviceRGB' ? RGB : PROCESS);

const hasEffect = ({ blendMode, overprintsFill, overprintsStroke }: PaintState) =>
  blendMode !== 'Normal' || overprintsFill || overprintsStroke;

const BLANK = 0x20;

/** A blank leaves no ink. In a font of many characters it may have any code. */
export function hasLetters(operation: Operation, font: PageFont | null | undefined): boolean {
  // Without known codes, blanks cannot be told apart, so the length decides: `()Tj` has 4 bytes
  // and shows nothing, `(a)Tj` has 5.
  if (font?.isEmbedded && !font.codes) return operation.end - operation.start > 4;
  const isLetter = (byte: number) => font?.isComposite || byte !== BLANK;
  return stringsOf(operation).some((text) => text.some(isLetter));
}

function stringsOf(operation: Operation): Uint8Array[] {
  // `TJ` holds its strings in an array between numbers: `[(A) -120 (B)] TJ` gives the two strings.
  return operation.operands.flat().filter((value) => value instanceof Uint8Array);
}
