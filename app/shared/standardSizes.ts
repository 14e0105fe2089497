export interface StandardSize {
  key: string;
  /** In millimetres, upright. */
  width: number;
  height: number;
  /** Books are cut after they are bound: their bleed is needed until then. */
  isBook?: boolean;
  /** Of sheets only, never of the pages of a book. */
  isSheet?: boolean;
}

/** Where two are equally near, the first one counts. Texts name them by their key. */
const STANDARD_SIZES: readonly StandardSize[] = [
  { key: 'A3', width: 297, height: 420 },
  { key: 'A4', width: 210, height: 297 },
  { key: 'A5', width: 148, height: 210 },
  { key: 'A6', width: 105, height: 148 },
  { key: 'B4', width: 257, height: 364 },
  { key: 'B5', width: 182, height: 257 },
  { key: 'B6', width: 128, height: 182 },
  { key: 'SHINGUK', width: 152, height: 225, isBook: true },
  { key: 'CROWN', width: 176, height: 248, isBook: true },
  { key: '46BAE', width: 188, height: 257, isBook: true },
  { key: '46', width: 127, height: 188, isBook: true },
  { key: '8JEOL', width: 270, height: 390, isSheet: true },
  { key: '16JEOL', width: 195, height: 270, isSheet: true },
];

/** Each as pages may lie: upright and across. */
export function* standardSizes(): Generator<StandardSize, void> {
  for (const size of STANDARD_SIZES) {
    yield size;
    yield { ...size, width: size.height, height: size.width };
  }
}
