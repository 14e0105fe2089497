import type { Bounds } from '../../shared/geometry/polygon.ts';
import type { PlacementJob } from '../nesting/records.ts';

/** The gap of no-fit placement in nesting units; the scans that follow it keep the same. */
export function noFitGap({ placementAlgorithm }: PlacementJob): number {
  return placementAlgorithm.config.spacing;
}

type Size = Pick<Bounds, 'width' | 'height'>;

/** What a part needs together with the gap around it. */
export function areaWithGap(area: number, { width, height }: Size, gap: number): number {
  return area + gap * 2 * (width + height) + Math.PI * gap * gap;
}

/** Upright or lying, whatever turns are allowed. */
export function fitsBox({ width, height }: Size, box: Size): boolean {
  return (width <= box.width && height <= box.height) || (height <= box.width && width <= box.height);
}

/** Of a box that is turned, whatever part is in it. */
export function turnedSize({ width, height }: Size, degrees: number): Size {
  const cos = Math.abs(Math.cos((degrees * Math.PI) / 180));
  const sin = Math.abs(Math.sin((degrees * Math.PI) / 180));
  return { width: width * cos + height * sin, height: width * sin + height * cos };
}
