import type { Extent, ImposeCell, ImposeFace, ImposeLayout } from '../../../../../shared/impose/imposeCommand.ts';
import { t } from '../../../../i18nRenderer.ts';
import { html, type Markup } from '../../../../widgets/markup.ts';

/** What is drawn over the pages of a sheet. */
export interface Marks {
  /** "spine": only where the pages are bound. */
  showLabels: boolean | 'spine';
  /** Nothing was imposed: cells are outlined, and pages that don't fit have a frame. */
  stopped?: boolean;
}

/** How far spine lines reach beyond the pages. */
const SPINE_OVERHANG_MM = 4;

export function marksOf(layout: ImposeLayout, face: ImposeFace, { showLabels, stopped }: Marks): Markup {
  const { sheet, stops } = layout;
  const { cells } = face;
  const isTooSmall = stops.some(({ code }) => code === 'sheet_too_small');
  const spines = showLabels && !isTooSmall ? spineLines(face) : [];
  return html`
    <div class="imp-ov">
      <svg viewBox="0 0 ${sheet.w} ${sheet.h}">
        ${stopped && cells.map((cell) => outlineOf(cell, isTooSmall))}
        ${spines.map(lineOf)}
      </svg>
      ${showLabels === true && spines.map((line) => tagOf(line, sheet))}
      ${stopped && cells.map((cell) => problemOf(cell, sheet))}
      ${showLabels === true && cells.map((cell) => labelOf(cell, sheet))}
    </div>`;
}

export interface SpineLine {
  /** Vertical. */
  v: boolean;
  x: number;
  y: number;
  len: number;
}

/** Where pages are bound; those bound back to back share a line. */
export function spineLines({ cells }: Pick<ImposeFace, 'cells'>): SpineLine[] {
  const lines = new Map<string, SpineLine>();
  for (const { x, y, w, h, spine } of cells) {
    if (!spine) continue;
    const v = spine === 'l' || spine === 'r';
    const line = { v, x: spine === 'r' ? x + w : x, y: spine === 'b' ? y + h : y, len: v ? h : w };
    const key = `${v} ${line.x.toFixed(2)} ${line.y.toFixed(2)}`;
    if (!lines.has(key)) lines.set(key, line);
  }
  return [...lines.values()];
}

function lineOf({ v, x, y, len }: SpineLine): Markup {
  const [from, to] = [-SPINE_OVERHANG_MM, len + SPINE_OVERHANG_MM];
  return v
    ? html`<line class="imp-spine" x1="${x}" x2="${x}" y1="${y + from}" y2="${y + to}"/>`
    : html`<line class="imp-spine" x1="${x + from}" x2="${x + to}" y1="${y}" y2="${y}"/>`;
}

/** Within the trimmed page, clear of its label and of what stands below the sheet. */
function tagOf({ v, x, y, len }: SpineLine, sheet: Extent): Markup {
  const place = v ? { x, y: y + len } : { x: x + len / 2, y };
  return html`<span class="imp-spinetag ${v ? 'v' : 'h'}" style="${placeOn(sheet, place)}">${t('impose.preview.spine')}</span>`;
}

function labelOf(cell: ImposeCell, sheet: Extent): Markup {
  const { page, rotate } = cell;
  const text = page === null ? t('impose.preview.blank') : `p${page}${rotate ? ` · ${rotate}°` : ''}`;
  return html`<span class="imp-lab ${page === null && 'blank'}" style="${placeOn(sheet, cell)}">${text}</span>`;
}

function outlineOf({ x, y, w, h }: ImposeCell, isTooSmall: boolean): Markup {
  return html`<rect class="imp-cell ${isTooSmall && 'stop'}" x="${x}" y="${y}" width="${w}" height="${h}"/>`;
}

/** A frame that waits for the picture of its page. The names of two frames beside each other keep apart. */
function problemOf({ page, place, problem, rotate = 0, overflow }: ImposeCell, sheet: Extent): Markup | null {
  if (!problem || !page || !place) return null;
  const isOnRight = place.x + place.w / 2 > sheet.w / 2;
  const size = `width: ${(place.w / sheet.w) * 100}%; height: ${(place.h / sheet.h) * 100}%`;
  return html`
    <div class="imp-prob ${!overflow && 'minor'} ${isOnRight && 'right'}" data-page="${page}"
      style="${placeOn(sheet, place)}; ${size}; --turn: ${rotate}deg">
      <span>${t(overflow ? 'impose.preview.overflow' : 'impose.preview.otherSize')}</span>
    </div>`;
}

/** In shares of the sheet, whatever its size on the screen. */
const placeOn = (sheet: Extent, { x, y }: { x: number; y: number }) =>
  `left: ${(x / sheet.w) * 100}%; top: ${(y / sheet.h) * 100}%`;
