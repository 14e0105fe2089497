import { addStream } from '../pdf/changeStreams.ts';
import type * as mupdf from '../pdf/mupdf.ts';
import { entriesOf } from '../pdf/objects.ts';
import type { Refuse } from './pictures.ts';
import { toProcess } from './processColors.ts';
import type { SpotSpace } from './SpotSpace.ts';

const STEPS = Array.from({ length: 256 }, (_, step) => [step]);
const BY_PLACE = 1;
const FIRST_MESH = 4;
const MOST_INKS = 4;

/** Gives a gradient in spot colours process colours, in as many steps as a channel has. */
export function convertShading(
  pdf: mupdf.PDFDocument,
  shading: mupdf.PDFObject,
  space: SpotSpace,
  refuse: Refuse,
): void {
  const type = shading.get('ShadingType').asNumber();
  const original = shading.get('Function');
  const isMesh = type >= FIRST_MESH;
  if (type === BY_PLACE || space.amounts > MOST_INKS) refuse('바꿀 수 없는 그라디언트에 쓰임');
  if (original.isNull() && space.amounts > 1) refuse('여러 별색을 섞은 그라디언트 메시에 쓰임');
  const range = entriesOf(shading.get(isMesh ? 'Decode' : 'Domain')).map((entry) => entry.asNumber());
  const [from = 0, to = 1] = isMesh ? range.slice(4) : range;
  const colors = original.isNull()
    ? STEPS.map(([step = 0]) => [(from + (step / 255) * (to - from)) * 255])
    : sampleFunction(pdf, original, space.amounts, [from, to]);
  const background = shading.get('Background');
  if (background.isArray()) {
    const color = space.colorOf(entriesOf(background).map((entry) => entry.asNumber()));
    shading.put('Background', color.split(' ').map(Number));
  }
  const steps = { FunctionType: 0, Domain: [from, to], Range: [0, 1, 0, 1, 0, 1, 0, 1], Size: [256], BitsPerSample: 8 };
  shading.put('Function', addStream(pdf, space.convert(colors), steps));
  shading.put('ColorSpace', pdf.newName('DeviceCMYK'));
}

/**
 * The tints at each step, a byte each. The library has no call for functions, but it converts inks by them: this one
 * becomes the rule of an ink with four process colours, of which the first ones are its results.
 */
function sampleFunction(
  pdf: mupdf.PDFDocument,
  original: mupdf.PDFObject,
  amounts: number,
  range: readonly [number, number],
): number[][] {
  const sample = (each: mupdf.PDFObject) => {
    const rule = { FunctionType: 3, Domain: [0, 1], Functions: [each], Bounds: [], Encode: range };
    return toProcess(pdf, pdf.addObject(['Separation', 'Step', 'DeviceCMYK', rule]), STEPS);
  };
  if (!original.isArray()) {
    const results = sample(original);
    return STEPS.map((_, step) => [...results.subarray(step * 4, step * 4 + amounts)]);
  }
  const results = entriesOf(original).map(sample);
  return STEPS.map((_, step) => results.map((tints) => tints[step * 4]!));
}
