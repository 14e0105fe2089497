import type * as mupdf from './mupdf.ts';
import { entriesOf } from './objects.ts';
import type { PdfWriter } from './PdfWriter.ts';
import { type PdfDictionary, type PdfValue, type Reference, textString } from './values.ts';

interface Layer {
  name: string;
  isHidden: boolean;
  reference: Reference;
}

/**
 * The layers of one sheet. Parts come with layers of their own; those of the same name become one, so that a sheet
 * of many parts has few.
 */
export class SheetLayers {
  readonly #writer: PdfWriter;
  readonly #own: Layer[] = [];
  readonly #ofParts: Layer[] = [];
  /** Names of the parts' layers as their documents list them, from top to bottom. */
  readonly #order: string[] = [];

  constructor(writer: PdfWriter) {
    this.#writer = writer;
  }

  /** A layer of the sheet itself; each lies below the ones added before. */
  add(name: string): Reference {
    const layer = this.#create(name, false);
    this.#own.push(layer);
    return layer.reference;
  }

  /** Answers, for an object of a part's document that is a layer, the sheet's layer in its place. */
  of(source: mupdf.PDFDocument, isLeftOut: (name: string) => boolean): (object: number) => PdfValue | undefined {
    const properties = source.getTrailer().get('Root', 'OCProperties');
    if (!properties.isDictionary()) return () => undefined;
    const layers = new Map(
      entriesOf(properties.get('OCGs')).map((layer) => [layer.asIndirect(), layer.get('Name').asString()]),
    );
    const hidden = hiddenLayers(properties, 'Print');
    for (const number of [...numbersIn(properties.get('D', 'Order')), ...layers.keys()]) {
      const name = layers.get(number);
      if (name !== undefined && !this.#order.includes(name)) this.#order.push(name);
    }
    return (object) => {
      const name = layers.get(object);
      if (name === undefined) return undefined;
      return isLeftOut(name) ? null : this.#ofPart(name, hidden.has(object));
    };
  }

  /** From top to bottom. */
  get names(): string[] {
    return [...new Set([...this.#own, ...this.#sorted()].map(({ name }) => name))];
  }

  /** The catalog's entry; nothing without layers. `areInside` lists the parts' layers below the last own one. */
  properties({ areInside = false } = {}): PdfDictionary | undefined {
    const own = this.#own.map(({ reference }) => reference);
    const ofParts = this.#sorted();
    const references = ofParts.map(({ reference }) => reference);
    if (!own.length && !ofParts.length) return undefined;
    return {
      OCGs: [...own, ...references],
      D: {
        Name: textString('Layers'),
        Order: areInside && references.length ? [...own, references] : [...own, ...references],
        OFF: ofParts.filter(({ isHidden }) => isHidden).map(({ reference }) => reference),
      },
    };
  }

  #ofPart(name: string, isHidden: boolean): Reference {
    let layer = this.#ofParts.find((one) => one.name === name && one.isHidden === isHidden);
    if (!layer) {
      layer = this.#create(name, isHidden);
      this.#ofParts.push(layer);
    }
    return layer.reference;
  }

  #create(name: string, isHidden: boolean): Layer {
    return { name, isHidden, reference: this.#writer.add({ Type: '/OCG', Name: textString(name) }) };
  }

  #sorted(): Layer[] {
    return this.#ofParts.toSorted((one, other) => this.#order.indexOf(one.name) - this.#order.indexOf(other.name));
  }
}

/** By object number. A document may show other layers on screen than it prints. */
export function hiddenLayers(properties: mupdf.PDFObject, use: 'Print' | 'View'): Set<number> {
  const hidden = new Set(
    properties.get('D', 'BaseState').toString() === '/OFF' ? entriesOf(properties.get('OCGs')).map(numberOf) : [],
  );
  for (const layer of entriesOf(properties.get('D', 'ON'))) hidden.delete(numberOf(layer));
  for (const layer of entriesOf(properties.get('D', 'OFF'))) hidden.add(numberOf(layer));
  for (const rule of entriesOf(properties.get('D', 'AS'))) {
    if (rule.get('Event').toString() !== `/${use}`) continue;
    for (const layer of entriesOf(rule.get('OCGs'))) {
      const state = layer.get('Usage', use, `${use}State`).toString();
      if (state === '/OFF') hidden.add(numberOf(layer));
      if (state === '/ON') hidden.delete(numberOf(layer));
    }
  }
  return hidden;
}

const numberOf = (object: mupdf.PDFObject) => object.asIndirect();

/** The list of layers may hold lists, each with a title. */
function numbersIn(list: mupdf.PDFObject): number[] {
  return entriesOf(list).flatMap((entry) =>
    entry.isArray() ? numbersIn(entry) : entry.isIndirect() ? numberOf(entry) : [],
  );
}
