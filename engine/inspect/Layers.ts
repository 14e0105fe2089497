import type * as mupdf from '../pdf/mupdf.ts';
import { entriesOf } from '../pdf/objects.ts';

/** What a part of a page's content stands on. */
export interface Layer {
  /** The names of the layers by their object numbers: several may have the same. */
  names: ReadonlyMap<number, string>;
  isHidden: boolean;
  /** A rule over several layers decides whether it is shown. */
  isComplex: boolean;
  /** Crop marks that were added to the finished PDF. */
  isPrinterMarks: boolean;
}

/** As the programs name it that add crop marks, in the languages of our customers. */
const PRINTER_MARKS = /^(printer[’']?s? marks|프린터 표시|인쇄 표시|プリンターマーク|トンボ)$/i;

/** The layers of a document as they are when it is printed. */
export class Layers {
  readonly #hidden = new Set<number>();
  readonly #found = new Map<number, Layer>();

  constructor(pdf: mupdf.PDFDocument) {
    const properties = pdf.getTrailer().get('Root', 'OCProperties');
    if (!properties.isDictionary()) return;
    const areHiddenAtFirst = properties.get('D', 'BaseState').asName() === 'OFF';
    if (areHiddenAtFirst) for (const group of numbersOf(properties.get('OCGs'))) this.#hidden.add(group);
    for (const group of numbersOf(properties.get('D', 'ON'))) this.#hidden.delete(group);
    for (const group of numbersOf(properties.get('D', 'OFF'))) this.#hidden.add(group);
    for (const rule of entriesOf(properties.get('D', 'AS'))) {
      if (rule.get('Event').asName() !== 'Print') continue;
      for (const group of entriesOf(rule.get('OCGs'))) this.#applyUsage(group);
    }
  }

  /** Nothing for what is no layer. */
  find(layer: mupdf.PDFObject): Layer | undefined {
    if (!layer.isDictionary()) return undefined;
    const number = layer.isIndirect() ? layer.asIndirect() : 0;
    let found = this.#found.get(number);
    if (!found || !number) {
      found = this.#read(layer);
      this.#found.set(number, found);
    }
    return found;
  }

  #applyUsage(group: mupdf.PDFObject): void {
    const state = group.get('Usage', 'Print', 'PrintState').asName();
    if (state === 'OFF') this.#hidden.add(group.asIndirect());
    if (state === 'ON') this.#hidden.delete(group.asIndirect());
  }

  #read(layer: mupdf.PDFObject): Layer {
    const isRule = layer.get('Type').asName() === 'OCMD';
    const groups = isRule ? groupsOf(layer) : [layer];
    const names = new Map(groups.map((group) => [group.asIndirect(), textOf(group.get('Name'))]));
    return {
      names,
      isHidden: isRule ? !this.#isShownByRule(layer) : this.#hidden.has(layer.asIndirect()),
      isComplex: isRule,
      isPrinterMarks: [...names.values()].some((name) => PRINTER_MARKS.test(name.trim())),
    };
  }

  #isShownByRule(rule: mupdf.PDFObject): boolean {
    const expression = rule.get('VE');
    if (expression.isArray()) return this.#isTrue(expression);
    const shown = groupsOf(rule).map((group) => !this.#hidden.has(group.asIndirect()));
    if (!shown.length) return true;
    switch (rule.get('P').asName()) {
      case 'AllOn':
        return shown.every(Boolean);
      case 'AnyOff':
        return !shown.every(Boolean);
      case 'AllOff':
        return !shown.some(Boolean);
      default:
        return shown.some(Boolean);
    }
  }

  #isTrue(expression: mupdf.PDFObject, depth = 0): boolean {
    if (!expression.isArray()) return !this.#hidden.has(expression.asIndirect());
    if (depth > 20) return true;
    const [operator, ...operands] = entriesOf(expression);
    const isTrue = (operand: mupdf.PDFObject) => this.#isTrue(operand, depth + 1);
    if (operator?.asName() === 'Not') return !operands.every(isTrue);
    return operator?.asName() === 'Or' ? operands.some(isTrue) : operands.every(isTrue);
  }
}

const textOf = (value: mupdf.PDFObject) => (value.isString() ? value.asString() : '');
const numbersOf = (list: mupdf.PDFObject) => entriesOf(list).map((group) => group.asIndirect());

function groupsOf(rule: mupdf.PDFObject): mupdf.PDFObject[] {
  const groups = rule.get('OCGs');
  return groups.isArray() ? entriesOf(groups) : groups.isDictionary() ? [groups] : [];
}
