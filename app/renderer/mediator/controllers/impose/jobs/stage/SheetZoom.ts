import type { Area } from '../../../../../../shared/impose/imposeCommand.ts';
import type { BuiltFace } from '../../preview/buildFace.ts';

const ZOOM_MAX = 8;
/** Zooms that differ by less are the same. */
const TOLERANCE = 0.0001;

export interface Point {
  readonly x: number;
  readonly y: number;
}

/** How the faces on the stage are looked at: all of them alike, from the whole face to eight times that. */
export interface Look {
  readonly zoom: number;
  /** Where the top left corner of each face lies in its viewport. */
  readonly pan: Point;
}

const FIT: Look = { zoom: 1, pan: { x: 0, y: 0 } };

export class SheetZoom {
  #look = FIT;
  #faces: readonly BuiltFace[] = [];

  constructor(private readonly onChange: () => void) {}

  /** Another object after each change. */
  get look(): Look {
    return this.#look;
  }

  get isFit(): boolean {
    return this.#look.zoom <= 1 + TOLERANCE;
  }

  get faces(): readonly BuiltFace[] {
    return this.#faces;
  }

  /** New faces are looked at as those before: so one spot can be compared from sheet to sheet. */
  show(faces: readonly BuiltFace[]): void {
    this.#faces = faces;
    this.#change(this.#look);
  }

  reset(): void {
    this.#change(FIT);
  }

  /** What lies at that point of the screen stays there; without one, the middle of the first face does. */
  zoomTo(wanted: number, at?: { face: BuiltFace; point: Point }): void {
    const { zoom, pan } = this.#look;
    const next = Math.min(Math.max(wanted, 1), ZOOM_MAX);
    const face = at?.face ?? this.#faces[0];
    if (!face || Math.abs(next - zoom) < TOLERANCE) return;
    const { left, top } = face.vp.getBoundingClientRect();
    const still = at ? { x: at.point.x - left, y: at.point.y - top } : { x: face.whole.w / 2, y: face.whole.h / 2 };
    const moved = (axis: 'x' | 'y') => still[axis] - ((still[axis] - pan[axis]) / zoom) * next;
    this.#change({ zoom: next, pan: { x: moved('x'), y: moved('y') } });
  }

  moveTo(pan: Point): void {
    this.#change({ ...this.#look, pan });
  }

  /** What can be seen of the paper, in pixels at zoom 1 from its corner. Null: nothing. */
  visibleRegion({ paper, whole }: Pick<BuiltFace, 'paper' | 'whole'>): Area | null {
    const { zoom, pan } = this.#look;
    const x = Math.max(0, -pan.x / zoom - paper.x);
    const y = Math.max(0, -pan.y / zoom - paper.y);
    const w = Math.min(paper.w, (whole.w - pan.x) / zoom - paper.x) - x;
    const h = Math.min(paper.h, (whole.h - pan.y) / zoom - paper.y) - y;
    return w < 1 || h < 1 ? null : { x, y, w, h };
  }

  /** The face always fills its viewport. */
  #change({ zoom, pan }: Look): void {
    const [first] = this.#faces;
    const within = (value: number, length = 0) => Math.min(0, Math.max(value, length - length * zoom));
    this.#look = { zoom, pan: { x: within(pan.x, first?.whole.w), y: within(pan.y, first?.whole.h) } };
    const { x, y } = this.#look.pan;
    for (const { area } of this.#faces) {
      area.style.transform = this.isFit ? '' : `translate(${x}px, ${y}px) scale(${zoom})`;
      area.style.setProperty('--imp-z', String(zoom));
    }
    this.onChange();
  }
}
