/*
 * Replaces the operators that write text with paths, in page contents and in the forms, patterns,
 * soft masks and annotation looks they draw with. Content first passes through `Type3Text`, then
 * `#outline` tracks the state, renews what is drawn by name, asks the locator for the letters and
 * puts paths in place of the text. `#outlineStream` and `#outline` call each other for nested
 * streams and share `#streams`, so a result or a failure is reused. The caller applies the changes
 * that `outlinePage` returns, and calls `finish` after the last page.
 */
import { addStream } from '../pdf/changeStreams.ts';
import { applyEdits, type Edit, type Operation, readOperations } from '../pdf/contentStream.ts';
import { GraphicsState, operatorsFor, START, type State } from '../pdf/GraphicsState.ts';
import { isMissing } from '../pdf/missingFonts.ts';
import type * as mupdf from '../pdf/mupdf.ts';
import { entriesOf, isForm } from '../pdf/objects.ts';
import { readContent } from '../pdf/pageContent.ts';
import { SHOWS_TEXT } from '../pdf/textModes.ts';
import { writeNumber } from '../pdf/values.ts';
import type { LaterContents } from '../rewrite/Revisions.ts';
import type { ContentSpool } from './ContentSpool.ts';
import { drawLetters } from './drawLetters.ts';
import { GlyphShapes } from './GlyphShapes.ts';
import { KeptText } from './KeptText.ts';
import { TextLocator } from './TextLocator.ts';
import { type Content, Type3Text } from './Type3Text.ts';

/** Of all operators, those that matter for text or draw with other streams. */
const READ = operatorsFor(
  ['font', 'fontSize', 'letterSpace', 'wordSpace', 'stretch', 'leading', 'rise', 'textMode'],
  ['BT', 'ET', 'Tm', 'Td', 'TD', 'T*', 'Do', 'scn', 'SCN', ...SHOWS_TEXT],
);
/**
 * These operators are cut out of the content. `Do`, `gs` and `scn` do not match and stay where
 * they are.
 */
const ONLY_FOR_TEXT = /^(BT|ET|T[fmdDczwLsrjJ*]|'|")$/;

type TextState = State<undefined, mupdf.PDFObject>;

/** Streams that content draws with, by the part of the resources in which they are named. */
type Named = Map<string, Map<string, mupdf.PDFObject>>;

/** A new entry of a page or of an annotation. */
export interface Change {
  object: mupdf.PDFObject;
  key: string;
  value: mupdf.PDFObject | object;
}

/** Turns the text of pages into paths, with that of all that the pages draw. What others share is copied first. */
export class ContentOutliner {
  readonly #pdf: mupdf.PDFDocument;
  readonly #later: LaterContents;
  readonly #spool: ContentSpool;
  /**
   * It puts a page of its own at the end of the document as soon as it is made, so the page count
   * is one higher until `finish`.
   */
  readonly #locator: TextLocator;
  readonly #shapes = new GlyphShapes();
  readonly #type3: Type3Text;
  /** What became of each stream; null where it has no text. */
  readonly #streams = new Map<string, mupdf.PDFObject | KeptText | null>();

  constructor(pdf: mupdf.PDFDocument, later: LaterContents, spool: ContentSpool) {
    this.#pdf = pdf;
    this.#later = later;
    this.#spool = spool;
    this.#locator = new TextLocator(pdf);
    this.#type3 = new Type3Text(pdf);
  }

  finish(): void {
    this.#locator.finish();
  }

  /** What has to change for a page without text. Throws a `KeptText` where some of it cannot become paths. */
  outlinePage(page: mupdf.PDFObject): Change[] {
    const resources = page.getInheritable('Resources');
    const drawn = this.#type3.draw('page', readContent(page.get('Contents')), resources);
    const outlined = this.#outline(drawn, START);
    // Annotations are looked at even if the page's own content has no text. The page's resources
    // serve looks that have none.
    const annotations = entriesOf(page.get('Annots')).flatMap((annotation) =>
      this.#outlineLooks(annotation, resources),
    );
    if (!outlined) return annotations;
    return [
      { object: page, key: 'Contents', value: this.#addLater(outlined.content, {}) },
      { object: page, key: 'Resources', value: outlined.resources },
      ...annotations,
    ];
  }

  #outlineLooks(annotation: mupdf.PDFObject, resources: mupdf.PDFObject): Change[] {
    const looks = annotation.isDictionary() ? annotation.get('AP', 'N') : annotation;
    // The value takes the place of the whole `AP`, with `N` as its one entry.
    const change = (look: mupdf.PDFObject): Change => ({ object: annotation, key: 'AP', value: { N: look } });
    try {
      if (looks.isStream()) {
        const outlined = this.#outlineStream(looks, resources);
        return outlined ? [change(outlined)] : [];
      }
      const outlined = streamsIn(looks).flatMap(([state, look]) => {
        const outlined = this.#outlineStream(look, resources);
        return outlined ? [[state, outlined] as const] : [];
      });
      if (!outlined.length) return [];
      const states = this.#copyDictionary(looks); // A field has a look for each of its states.
      // States without text keep their former look, which the copy already holds.
      for (const [state, look] of outlined) states.put(state, look);
      return [change(states)];
    } catch (error) {
      // The prefix sets these reasons apart from those of the page's own content. The error still
      // leaves `outlinePage`, so the page gets no changes at all.
      throw error instanceof KeptText ? new KeptText(`left: ${error.reason}`) : error;
    }
  }

  /** A copy of the stream with paths; nothing where it has no text. */
  #outlineStream(
    stream: mupdf.PDFObject,
    outer: mupdf.PDFObject,
    state: TextState = START,
  ): mupdf.PDFObject | undefined {
    // The same form gives other paths in another text mode or spacing, so both belong to the key:
    // form 12 in mode 0 with a letter space of 2 has `12 0 2 Tc `.
    const key = `${stream.asIndirect()} ${state.textMode} ${spacingOf(state)}`;
    const known = this.#streams.get(key);
    if (known instanceof KeptText) throw known;
    // Null means no text was found, or that the stream is still being worked on; undefined means
    // it has not been met. A form that draws itself finds the null and the recursion ends.
    if (known !== undefined) return known ?? undefined;
    this.#streams.set(key, null); // It may draw itself.
    try {
      const own = stream.get('Resources');
      const drawn = this.#type3.draw('form', readContent(stream), own.isDictionary() ? own : outer);
      // A form goes on with the text mode and spacing of what draws it, but has to choose its own
      // font.
      const outlined = this.#outline(drawn, { ...state, font: undefined });
      if (!outlined) return undefined;
      const dictionary: Record<string, mupdf.PDFObject> = {};
      stream.forEach((value, name) => {
        // Entries such as `BBox` and `Matrix` are kept. Those on length and filters described the
        // old bytes and would make the new ones unreadable.
        if (!ABOUT_DATA.test(String(name))) dictionary[name] = value;
      });
      const copy = this.#addLater(outlined.content, { ...dictionary, Resources: outlined.resources });
      this.#streams.set(key, copy);
      return copy;
    } catch (error) {
      if (error instanceof KeptText) this.#streams.set(key, error);
      throw error;
    }
  }

  #addLater(content: Uint8Array, dictionary: object): mupdf.PDFObject {
    const stream = addStream(this.#pdf, '', dictionary);
    // The stream stays empty in the document until the later contents are fetched by its object
    // number, so that the paths need not stay in memory.
    this.#later.set(stream.asIndirect(), this.#spool.keep(content));
    return stream;
  }

  /** Nothing where neither the content nor what it draws has text. */
  #outline({ content, resources, isNew }: Content, start: TextState): Content | undefined {
    const state = new GraphicsState(resources, start, { fontOf: (font) => font });
    const operations = [...readOperations(content, READ)];
    // One entry for each operation that shows text, in the same order as `letters`; `next` walks
    // through both.
    const texts: Pick<TextState, 'font' | 'textMode'>[] = [];
    const renewed: Named = new Map();
    for (const operation of operations) {
      state.apply(operation);
      if (SHOWS_TEXT.has(operation.operator)) {
        const { font, textMode } = state.now;
        texts.push({ font, textMode });
      } else if (!ONLY_FOR_TEXT.test(operation.operator)) {
        this.#renew(operation, resources, state.now, renewed);
      }
    }
    // Where letters of drawings have already become forms, the content is new and must be written
    // even if no text is left.
    if (!texts.length && !renewed.size && !isNew) return undefined;
    // The locator is not told the text mode, so it finds letters that are not filled, too.
    // `drawLetters` applies the mode afterwards.
    const letters = texts.length ? this.#locator.locate(content, operations, resources, spacingOf(start)) : [];
    const edits: Edit[] = [];
    let [next, edge] = [0, ''];
    for (const { operator, start, end } of operations) {
      if (!ONLY_FOR_TEXT.test(operator)) continue;
      let text = '';
      if (SHOWS_TEXT.has(operator)) {
        const { textMode, font } = texts[next]!;
        const drawn = drawLetters(letters[next]!, textMode, this.#shapes);
        // A missing font matters only if its letters leave a mark or clip something.
        if (drawn.ink || drawn.edge) checkFont(font);
        next++;
        text = drawn.ink;
        edge += drawn.edge;
      } else if (operator === 'ET' && edge) {
        // PDF clips at `ET` to all letters of the text object together. Hence their outlines are
        // gathered into one path: a `W n` after each piece would leave only where the pieces
        // overlap.
        text = `${edge}W n\n`;
        edge = '';
      }
      // Text operators that show nothing get an empty text and so vanish.
      edits.push({ from: start, to: end, text });
    }
    return { content: applyEdits(content, edits), resources: this.#renewResources(resources, renewed), isNew: true };
  }

  /** What the operation draws with, if that has text. */
  #renew(operation: Operation, resources: mupdf.PDFObject, state: TextState, renewed: Named): void {
    const kind = KINDS[operation.operator];
    // A pattern's name comes last, after any colour values: `0.5 /P1 scn` gives `P1`. With `0.2
    // 0.4 0.6 scn` the last operand is a number, and nothing is renewed.
    const name = kind && operation.operands.at(-1);
    if (!kind || typeof name !== 'string' || !resources.isDictionary()) return;
    const outlined = this.#outlineNamed(kind, resources.get(kind, name.slice(1)), resources, state);
    if (!outlined) return;
    const objects = renewed.get(kind) ?? new Map<string, mupdf.PDFObject>();
    // A name can stand for only one copy. Forms are compared by identity, which works because
    // `#streams` hands out the same copy for the same state. Settings get a fresh copy each time,
    // so the check leaves them out.
    const known = objects.get(name.slice(1));
    // The same form looks different where the page goes on in another state.
    if (kind === 'XObject' && known && known !== outlined) throw new KeptText('form in several states');
    renewed.set(kind, objects.set(name.slice(1), outlined));
  }

  #outlineNamed(
    kind: string,
    object: mupdf.PDFObject,
    resources: mupdf.PDFObject,
    state: TextState,
  ): mupdf.PDFObject | undefined {
    if (kind === 'XObject') return isForm(object) ? this.#outlineStream(object, resources, state) : undefined;
    // Patterns begin in the start state, whatever the content has set. Shadings are plain
    // dictionaries and are passed over.
    if (kind === 'Pattern') return object.isStream() ? this.#outlineStream(object, resources) : undefined;
    const group = object.isDictionary() ? object.get('SMask', 'G') : object;
    const outlined = group.isStream() ? this.#outlineStream(group, resources) : undefined;
    if (!outlined) return undefined;
    const copy = this.#copyDictionary(object);
    // Both levels are copied, since other content may use the same settings or mask.
    copy.put('SMask', this.#copyDictionary(object.get('SMask')));
    copy.get('SMask').put('G', outlined);
    return copy;
  }

  /** Without the fonts, which nothing uses any more. */
  #renewResources(resources: mupdf.PDFObject, renewed: Named): mupdf.PDFObject {
    const copy = this.#copyDictionary(resources);
    copy.delete('Font');
    for (const [kind, objects] of renewed) {
      // Only parts with renewed entries are copied; the rest still point to the former objects.
      const entries = this.#copyDictionary(resources.get(kind));
      for (const [name, object] of objects) entries.put(name, object);
      copy.put(kind, entries);
    }
    return copy;
  }

  /**
   * The copy is shallow: its values are those of the original. Anything but a dictionary gives an
   * empty one.
   */
  #copyDictionary(dictionary: mupdf.PDFObject): mupdf.PDFObject {
    const copy = this.#pdf.newDictionary();
    if (dictionary.isDictionary()) dictionary.forEach((value, key) => void copy.put(key, value));
    return copy;
  }
}

const KINDS: Record<string, string> = { Do: 'XObject', scn: 'Pattern', SCN: 'Pattern', gs: 'ExtGState' };

/** What a dictionary says of how its stream's bytes are stored. */
const ABOUT_DATA = /^(Length|Filter|DecodeParms|DL|F|FFilter|FDecodeParms|Resources)$/;

function checkFont(font: mupdf.PDFObject | null | undefined): void {
  // No font was chosen before the text, in this stream itself.
  if (!font) throw new KeptText('font unknown');
  if (isMissing(font)) throw new KeptText('font not embedded');
}

/** The operators that set letter space, word space, width, leading and rise, where they differ from the start. */
function spacingOf({ letterSpace, wordSpace, stretch, leading, rise }: TextState): string {
  const set = (value: number, operator: string) => (value ? `${writeNumber(value)} ${operator} ` : '');
  // `Tz` counts in percent: a stretch of 0.8 and a letter space of 2 give `80 Tz 2 Tc `. The
  // result serves both as part of a key and as the operators the locator starts with.
  const width = stretch === 1 ? '' : `${writeNumber(100 * stretch)} Tz `;
  return width + set(letterSpace, 'Tc') + set(wordSpace, 'Tw') + set(leading, 'TL') + set(rise, 'Ts');
}

function streamsIn(dictionary: mupdf.PDFObject): [name: string, stream: mupdf.PDFObject][] {
  const streams: [string, mupdf.PDFObject][] = [];
  if (dictionary.isDictionary()) {
    dictionary.forEach((value, name) => void (value.isStream() && streams.push([String(name), value])));
  }
  return streams;
}
