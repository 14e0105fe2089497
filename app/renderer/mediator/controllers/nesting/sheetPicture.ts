import { t } from '../../../i18nRenderer.ts';
import { build, html } from '../../../widgets/markup.ts';
import { pngSize } from './png.ts';

/** All cut lines of a sheet in one path; the page's width and height are in the path's own units. */
export interface CutLines {
  readonly width: number;
  readonly height: number;
  readonly path: string;
}

/** Reads the drawing that the nesting leaves beside its PDFs; null when there is nothing to draw. */
export function readCutLines(svg: string): CutLines | null {
  const drawing = new DOMParser().parseFromString(svg, 'image/svg+xml').documentElement;
  const [, , width = Number.NaN, height = Number.NaN] = (drawing.getAttribute('viewBox') ?? '')
    .trim()
    .split(/\s+/)
    .map(Number);
  const path = drawing.querySelector('path')?.getAttribute('d');
  return path && width > 0 && height > 0 ? { width, height, path } : null;
}

/** The sheet as large as its place allows, but never larger than its pixels; with cut lines that can be hidden. */
export function sheetPicture(png: string, cutLines: CutLines | null): HTMLElement[] {
  const address = `data:image/png;base64,${png}`;
  if (!cutLines) return [build(html`<img class="sheet" src="${address}" alt="">`)];

  const { width, height, path } = cutLines;
  const ratio = width / height;
  const size = pngSize(png);
  const ownWidth = size ? `, ${Math.min(size.width, size.height * ratio)}px` : '';
  const drawing = build(html`
    <svg class="sheet" viewBox="0 0 ${width} ${height}"
      style="width: min(100cqw, ${ratio} * 100cqh${ownWidth}); aspect-ratio: ${ratio}; max-height: none">
      <image href="${address}" width="${width}" height="${height}" preserveAspectRatio="none"/>
      <path d="${path}" fill="none" stroke="#ff0000" stroke-width="1" vector-effect="non-scaling-stroke"/>
    </svg>`);
  const toggle = build(html`
    <label class="check over-right">
      <input type="checkbox" id="nestCutOverlayToggle" checked><span data-i18n="nest.cutOverlay">${t('nest.cutOverlay')}</span>
    </label>`);
  toggle.querySelector('input')!.addEventListener('change', ({ target }) => {
    drawing.querySelector('path')!.style.display = (target as HTMLInputElement).checked ? '' : 'none';
  });
  return [drawing, toggle];
}
