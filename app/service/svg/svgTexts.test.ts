import { expect, it } from 'vitest';
import { extractPathAreas, extractPolygon } from './flattenedSvg.ts';
import { drawPlacement } from './placementSvg.ts';

it('reads the outline and its area', () => {
  const svg = (inner: string) => `<svg xmlns="http://www.w3.org/2000/svg">${inner}</svg>`;
  expect(extractPolygon(svg('<g><polygon points=" 0,0 10 , 0\n10,5.5 7 "/></g><polygon points="9,9"/>'))).toEqual([
    { x: 0, y: 0 },
    { x: 10, y: 0 },
    { x: 10, y: 5.5 },
  ]);
  expect(() => extractPolygon(svg('<path/>'))).toThrow('No polygon elements found in SVG');
  expect(() => extractPolygon(svg('<polygon/>'))).toThrow('Polygon element has no points attribute');

  const areas = '<pathAreas total_svg_units2="12.5" total_abs_pt2="1250"/>';
  expect(extractPathAreas(svg(areas))).toEqual({ totalSvgUnits2: 12.5, totalMm2: 0, totalPt2: 1250 });
  expect([extractPathAreas(svg('')), extractPathAreas('<svg'), extractPathAreas('')]).toEqual([null, null, null]);
});

const triangle = [
  { x: 0, y: 0 },
  { x: 10, y: 0 },
  { x: 10, y: 5 },
];

it('writes a nested sheet as the later steps read it', () => {
  const placed = { polygon: triangle, x: 2.5, y: 1, rotation: 180, uuid: 'a' };
  const rowed = { polygon: [], x: 0, y: 1 / 3, rowNumber: 2, partIndexInRow: 4 };
  const text = drawPlacement(
    { polygons: [placed, rowed], groupIndex: 1 },
    { sheetWidth: 100.5, sheetHeight: 50 },
    triangle,
  );
  expect(text).toBe(`<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 100.5 50" width="100.5" height="50">
\t<rect x="0" y="0" width="100.5" height="50" fill="none" stroke="#ccc" stroke-width="0.1"/>
\t<!-- Nesting Bin (actual nesting area) -->
\t<polygon points="0.0000,0.0000 10.0000,0.0000 10.0000,5.0000" fill="none" stroke="#0066cc" stroke-width="0.5"/>
\t<polygon points="2.5,1 12.5,1 12.5,6" data-uuid="a" data-rotation="180" data-x="2.5000" data-y="1.0000" fill="none" stroke="#000" stroke-width="0.1"/>
\t<text x="7.50" y="3.50" font-size="2" fill="red" text-anchor="middle" dominant-baseline="middle">g2-1-1</text>
\t<polygon points="" data-rotation="0" data-x="0.0000" data-y="0.3333" fill="none" stroke="#000" stroke-width="0.1"/>
\t<text x="0.00" y="0.00" font-size="2" fill="red" text-anchor="middle" dominant-baseline="middle">g2-3-5</text>
</svg>`);
});

it('marks the free edge where no area is given', () => {
  const sheet = { sheetWidth: 100, sheetHeight: 50 };
  expect(drawPlacement({ polygons: [] }, { ...sheet, sheetPadding: 0 })).not.toContain('#0066cc');
  expect(drawPlacement({ polygons: [] }, sheet)).toMatch(
    /<!-- Nesting Safe Area \(with 5mm padding = 1\.4173 SVG units\) -->\n\t<rect x="1\.4173\d+" y="1\.4173\d+" width="97\.16\d+" height="47\.16\d+" fill/,
  );
});
