/*
 * Cuts what stands on hidden layers out of the page contents, then demands that the printed
 * picture stays exactly the same. `takeOut` has `findHidden` walk the operators of each content
 * and collect cuts, applies them, and finally drops the emptied layers from the document's list.
 * `HiddenRegion` decides what must survive inside a cut piece, so that content behind it is still
 * drawn with the right state. A `FixFailure` from any content gives up the whole fix, not just one
 * page.
 */
import type { StructureAction } from '../../app/shared/intake/fixCommands.ts';
import { Layers } from '../inspect/Layers.ts';
import { applyEdits, type Edit, type Operation, readOperations } from '../pdf/contentStream.ts';
import type * as mupdf from '../pdf/mupdf.ts';
import { entriesOf, pagesOf, resourceNamed } from '../pdf/objects.ts';
import { comparePages } from '../rewrite/comparePages.ts';
import { editContents } from '../rewrite/editContents.ts';
import { FixFailure } from '../rewrite/FixFailure.ts';
import type { Revisions } from '../rewrite/Revisions.ts';
import { dropLayers } from './dropLayers.ts';
import { failureOf, type MendedPart } from './MendedPart.ts';
import { PAINTS } from './operators.ts';

/** Takes out what stands on layers that are not printed: some presses print them all the same. */
export function removeHiddenLayers(revisions: Revisions): MendedPart {
  try {
    const action = revisions.revise(
      (pdf) => {
        revisions.progress('hidden_layers');
        return takeOut(pdf);
      },
      (files, { pages = [] }) => {
        const different: number[] = [];
        // No tolerance here: what is cut was not printed, so even the smallest difference counts.
        // The pages are collected first, so that the failure names all of them.
        comparePages(files, pages, ({ page, most }) => {
          revisions.progress('hidden_check', page, pages.length);
          if (most > 0) different.push(page);
        });
        if (different.length)
          throw new FixFailure('render_mismatch', '지운 뒤 인쇄 그림이 달라짐', { pages: different });
      },
    );
    return action ? { actions: [action], verify: { hidden_pages: action.pages?.length } } : {};
  } catch (error) {
    return { hidden_layer_failed: failureOf(error, ['complex', 'unbalanced', 'render_mismatch']) };
  }
}

function takeOut(pdf: mupdf.PDFDocument): StructureAction | undefined {
  const layers = new Layers(pdf);
  const emptied = new Set<number>();
  let [regions, dos] = [0, 0];
  // Answers the object number of a hidden layer and 0 for one that prints. A complex rule matters
  // only when its layer is hidden now.
  const hiddenLayer = (layer: mupdf.PDFObject) => {
    const found = layers.find(layer);
    if (found?.isHidden && found.isComplex) throw new FixFailure('complex', '가시성 조건이 붙은 레이어');
    return found?.isHidden ? layer.asIndirect() : 0;
  };

  const pages = editContents(pdf, ({ content, resources }) => {
    const found = findHidden(content, ({ operator, operands: [first, second] }) => {
      // `findHidden` asks only about `BDC` and `Do`. The first names its layer through the
      // resources, the second draws an object that may carry a layer itself.
      if (operator === 'BDC') return first === '/OC' ? hiddenLayer(resourceNamed(resources, 'Properties', second)) : 0;
      const object = resourceNamed(resources, 'XObject', first);
      return object.isStream() ? hiddenLayer(object.get('OC')) : 0;
    });
    regions += found.regions;
    dos += found.dos;
    for (const layer of found.layers) emptied.add(layer);
    return found.edits.length ? applyEdits(content, found.edits) : undefined;
  });
  if (!emptied.size) return undefined;
  // A layer that annotations still use keeps its place in the list although its content is gone.
  // With three layers emptied and one of them still used, `count` is 3 and `ocgs` is 2.
  const stillUsed = layersOfAnnotations(pdf, layers);
  const unused = new Set([...emptied].filter((layer) => !stillUsed.has(layer)));
  dropLayers(pdf, unused);
  const counts = { count: emptied.size, pages, regions, dos, ocgs: unused.size };
  return { fix: 'hidden_layer_remove', kind: 'hidden_layers_removed', ...counts };
}

/** They would show if their layer were gone from the list. */
function layersOfAnnotations(pdf: mupdf.PDFDocument, layers: Layers): Set<number> {
  const annotations = pagesOf(pdf).flatMap((page) => entriesOf(page.get('Annots')));
  const found = annotations.map((annotation) => annotation.isDictionary() && layers.find(annotation.get('OC')));
  return new Set(found.flatMap((layer) => (layer ? [...layer.names.keys()] : [])));
}

interface Hidden {
  edits: Edit[];
  /** Numbers of the layers that something was found on. */
  layers: Set<number>;
  regions: number;
  dos: number;
}

/** These go on behind the layer's end, where nothing puts the former state back. */
const SETS_STATE = /^(g|G|rg|RG|k|K|cs|CS|sc|SC|scn|SCN|gs|w|J|j|M|d|ri|i|cm|Tf|Tc|Tw|Tz|TL|Ts|Tr)$/;
/**
 * Kept only for a region that begins inside a text object: the text behind it may be placed
 * relative to these moves.
 */
const MOVES_TEXT = /^(Td|TD|Tm|T\*)$/;

/** `layerOf` answers the hidden layer that a marked piece or an object to draw belongs to, or 0. */
function findHidden(content: Uint8Array, layerOf: (operation: Operation) => number): Hidden {
  const found: Hidden = { edits: [], layers: new Set(), regions: 0, dos: 0 };
  // Depth of marked pieces. It rises before the region is looked at and falls after, so a region
  // and its own `EMC` see the same number: opened at 1, a nested piece begins and ends at 2, and
  // the next `EMC` at 1 closes the region.
  let marked = 0;
  let isText = false;
  let region: HiddenRegion | undefined;
  for (const operation of readOperations(content)) {
    const { operator, start, end } = operation;
    if (operator === 'BT' || operator === 'ET') isText = operator === 'BT';
    if (operator === 'BMC' || operator === 'BDC') marked++;
    if (region) {
      const isEnd = operator === 'EMC' && marked === region.marked;
      // `keeps` also counts what it sees, so it has to be asked once for each operator inside, in
      // order.
      if (isEnd || !region.keeps(operator)) found.edits.push({ from: start, to: end, text: '' });
      if (isEnd) {
        region.end(isText);
        // A region that paints nothing does not count as a find, though its cuts are collected.
        if (region.paints) {
          found.regions++;
          found.layers.add(region.layer);
        }
        region = undefined;
      }
    } else if (operator === 'BDC' || operator === 'Do') {
      const layer = layerOf(operation);
      if (layer && operator === 'BDC') region = new HiddenRegion(layer, marked, isText);
      if (layer && operator === 'Do') {
        found.dos++;
        found.layers.add(layer);
      }
      if (layer) found.edits.push({ from: start, to: end, text: '' });
    }
    if (operator === 'EMC') marked--;
  }
  if (region) throw unbalanced();
  // Where nothing was found, those cuts are thrown away and the content stays as it was.
  return found.layers.size ? found : { ...found, edits: [] };
}

const unbalanced = () => new FixFailure('unbalanced', '레이어 표시 구역 짝이 맞지 않음');

/** What lies between the beginning and the end of a layer's content. */
class HiddenRegion {
  paints = false;
  /**
   * How many `q` inside the region still wait for their `Q`.
   */
  #saved = 0;

  constructor(
    readonly layer: number,
    readonly marked: number,
    readonly isInText: boolean,
  ) {}

  /**
   * State set between `q` and `Q` is undone by the `Q`, so the whole pair can go: of `q 1 0 0 rg Q
   * 0.5 g` only `0.5 g` stays. A `Q` without a `q` in the region would bring back a state saved
   * before it, and cutting that would change what follows.
   */
  keeps(operator: string): boolean {
    this.paints ||= PAINTS.test(operator);
    if (operator === 'q') this.#saved++;
    if (operator === 'Q' && --this.#saved < 0) throw unbalanced();
    return this.#saved === 0 && (SETS_STATE.test(operator) || (this.isInText && MOVES_TEXT.test(operator)));
  }

  /**
   * An open `q`, or a text object begun or ended inside, would leave its other half alone behind
   * the cut.
   */
  end(isInText: boolean): void {
    if (this.#saved || isInText !== this.isInText) throw unbalanced();
  }
}
