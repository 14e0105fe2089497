import type { Area, Extent, ImposeFace, ImposeLayout } from '../../../../../shared/impose/imposeCommand.ts';
import { build, html } from '../../../../widgets/markup.ts';
import { type Marks, marksOf } from './faceMarks.ts';

/** One side of a sheet on the screen: white paper with the marks of its pages, ready for its picture. */
export interface BuiltFace {
  /** In the layout's `sheets`: the output shows it on page `index + 1`. */
  index: number;
  el: HTMLElement;
  /** It stays as large as the whole face at zoom 1, and cuts off the rest at any other. */
  vp: HTMLElement;
  /** What zoom and pan move. */
  area: HTMLElement;
  /** The paper, */
  sheet: HTMLElement;
  /** and what is printed on it, below the marks. */
  pictures: HTMLElement;
  /** The paper in the area, and the area itself, in pixels at zoom 1. */
  paper: Area;
  whole: Extent;
}

export interface FaceOptions extends Marks {
  /** Pixels to a millimetre. */
  k: number;
  caption?: string;
}

export function buildFace(layout: ImposeLayout, index: number, { k, caption, ...marks }: FaceOptions): BuiltFace {
  const face = layout.sheets[index]!;
  const bounds = faceBounds(layout, face);
  const whole = { w: bounds.w * k, h: bounds.h * k };
  const paper = { x: -bounds.x * k, y: -bounds.y * k, w: layout.sheet.w * k, h: layout.sheet.h * k };
  const sheet = build(html`
    <div class="imp-sheet ${marks.stopped && 'ghost'}"
      style="left: ${paper.x}px; top: ${paper.y}px; width: ${paper.w}px; height: ${paper.h}px">${marksOf(layout, face, marks)}</div>`);
  const pictures = build(html`<div class="imp-pictures"></div>`);
  sheet.prepend(pictures);
  const area = build(html`<div class="imp-face-area" style="--imp-mark: ${markScale(k)}"></div>`);
  const vp = build(html`<div class="imp-facevp" style="width: ${whole.w}px; height: ${whole.h}px"></div>`);
  const el = build(html`<figure class="imp-face">${caption && html`<figcaption>${caption}</figcaption>`}</figure>`);
  area.append(sheet);
  vp.append(area);
  el.append(vp);
  return { index, el, vp, area, sheet, pictures, paper, whole };
}

/** Marks keep their size at every zoom, but on small sheets they would cover the pages. */
const markScale = (k: number) => Math.min(Math.max(2 * k, 0.6), 1);

/** The sheet, with what would stand out of it if it were imposed. */
export function faceBounds({ sheet }: ImposeLayout, { cells }: ImposeFace): Area {
  const areas = [
    { x: 0, y: 0, ...sheet },
    ...cells,
    ...cells.flatMap(({ problem, place }) => (problem && place) || []),
  ];
  const [x, y] = [Math.min(...areas.map((area) => area.x)), Math.min(...areas.map((area) => area.y))];
  return {
    x,
    y,
    w: Math.max(...areas.map((area) => area.x + area.w)) - x,
    h: Math.max(...areas.map((area) => area.y + area.h)) - y,
  };
}
