/*
 * Takes one `SheetZoom` through zooming, moving and new faces, and checks the pan and the visible
 * paper after each step. The steps within a test build on each other, since zooming starts from
 * the pan left before. The faces are plain objects with just the fields that are read, so no DOM
 * is needed.
 */
import { expect, it } from 'vitest';
import type { BuiltFace } from '../../preview/buildFace.ts';
import { SheetZoom } from './SheetZoom.ts';

/** A viewport of 400 × 300 at (50, 20) of the screen. Its paper begins 40 to the right, since a page stands out. */
function stagedFace(): BuiltFace {
  const vp = { getBoundingClientRect: () => ({ left: 50, top: 20 }) };
  const area = { style: { transform: '', setProperty: () => undefined } };
  return { vp, area, whole: { w: 400, h: 300 }, paper: { x: 40, y: 0, w: 360, h: 300 } } as unknown as BuiltFace;
}

it('keeps the point under the pointer, and the viewport filled', () => {
  const zoom = new SheetZoom(() => undefined);
  const face = stagedFace();
  zoom.show([face]);
  // The pointer is at (100, 75) in the viewport, so doubling gives a pan of 100 - 200 = -100 and
  // 75 - 150 = -75.
  zoom.zoomTo(2, { face, point: { x: 150, y: 95 } });
  expect(zoom.look).toEqual({ zoom: 2, pan: { x: -100, y: -75 } });
  zoom.zoomTo(4, { face, point: { x: 150, y: 95 } });
  expect(zoom.look.pan).toEqual({ x: -300, y: -225 });
  expect(zoom.visibleRegion(face)).toEqual({ x: 35, y: 56.25, w: 100, h: 75 });

  // At zoom 4 the face is 1200 high, so y stops at 300 - 1200 = -900; x may not exceed 0.
  zoom.moveTo({ x: 50, y: -5000 });
  expect(zoom.look.pan).toEqual({ x: 0, y: -900 });
  expect(zoom.visibleRegion(face)).toEqual({ x: 0, y: 225, w: 60, h: 75 });

  zoom.show([stagedFace()]); // The next sheet.
  expect(zoom.look).toEqual({ zoom: 4, pan: { x: 0, y: -900 } });
});

it('ends at eight times the sheet, and at the whole of it', () => {
  const zoom = new SheetZoom(() => undefined);
  zoom.zoomTo(3); // Nothing is on the stage.
  expect(zoom.isFit).toBe(true);
  const face = stagedFace();
  zoom.show([face]);
  // Held at 8, around the middle (200, 150): 200 - 1600 = -1400.
  zoom.zoomTo(20);
  expect(zoom.look).toEqual({ zoom: 8, pan: { x: -1400, y: -1050 } });
  zoom.zoomTo(0.5);
  expect(zoom.isFit).toBe(true);
  expect(zoom.look.pan).toEqual({ x: 0, y: 0 });
  expect(face.area.style.transform).toBe('');
});
