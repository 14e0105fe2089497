import { numberIn } from '../../../../../shared/impose/readValues.ts';

/** Millimetres with at most one decimal, halves rounded up. What is no number leaves nothing. */
export const mm = (value: unknown) => numberText(value, (number) => Math.round(number * 10) / 10);

/** With at most two decimals, as the engine writes them; */
export const mm2 = (value: unknown) => numberText(value, (number) => Number(number.toFixed(2)));

/** with three. */
export const mm3 = (value: unknown) => numberText(value, (number) => Number(number.toFixed(3)));

/** Texts with "×" in between name a size: "210×297". */
export const sizeText = (w: unknown, h: unknown) => `${mm(w)}×${mm(h)}`;

/** Zero for what is no number: texts choose their form by it. */
export function countIn(value: unknown): number {
  const count = numberIn(value);
  return Number.isFinite(count) ? count : 0;
}

function numberText(value: unknown, rounded: (number: number) => number): string {
  const number = numberIn(value);
  return Number.isFinite(number) ? String(rounded(number)) : '';
}
