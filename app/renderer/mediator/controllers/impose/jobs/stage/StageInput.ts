import { readWheel } from './readWheel.ts';
import type { SheetZoom } from './SheetZoom.ts';

const ZOOM_STEP = 1.2;
const PINCH_PER_PX = 0.01;
/** A swipe over the touchpad moves one sheet, however far it runs; it has ended when nothing came for a while. */
const SWIPE_PX = 120;
const SWIPE_QUIET_MS = 220;

/** Fields in which keys have a meaning of their own. */
const TYPED_IN = 'input:not([type=checkbox]), textarea, select, [contenteditable]';

/** Wheel, touchpad, drags and keys over the sheets. Beside the stage they do what they always do. */
export class StageInput {
  #column!: HTMLElement;
  /** In pixels, of the present swipe. */
  #swiped = 0;
  #hasMovedSheet = false;
  #swipeTimer: ReturnType<typeof setTimeout> | undefined;

  constructor(
    private readonly zoom: SheetZoom,
    private readonly goSheet: (by: number) => void,
  ) {
    document.addEventListener('keydown', (event) => this.#press(event));
  }

  /** The column is built anew in each language. */
  bind(column: HTMLElement): void {
    this.#column = column;
    column.addEventListener('wheel', (event) => this.#turnWheel(event), { passive: false });
    column.addEventListener('pointerdown', (event) => this.#drag(event));
  }

  #turnWheel(event: WheelEvent): void {
    if (!this.zoom.faces.length || !stageUnder(event)) return;
    event.preventDefault();
    const { pixels, steps } = readWheel(event, devicePixelRatio);
    if (event.ctrlKey || event.metaKey) {
      // A pinch comes as a wheel with Ctrl.
      const pinched = Math.min(Math.max(Math.exp(-pixels * PINCH_PER_PX), 0.5), 2);
      this.#zoomBy(steps ? ZOOM_STEP ** -steps : pinched, event);
    } else if (steps) {
      this.goSheet(steps);
    } else if (pixels) {
      this.#swipe(pixels);
    }
  }

  #swipe(pixels: number): void {
    clearTimeout(this.#swipeTimer);
    this.#swipeTimer = setTimeout(() => {
      [this.#swiped, this.#hasMovedSheet] = [0, false];
    }, SWIPE_QUIET_MS);
    this.#swiped += pixels;
    if (this.#hasMovedSheet || Math.abs(this.#swiped) < SWIPE_PX) return;
    this.#hasMovedSheet = true;
    this.goSheet(Math.sign(this.#swiped));
  }

  #press(event: KeyboardEvent): void {
    const { key, code, altKey, target } = event;
    const isHere = this.zoom.faces.length > 0 && this.#column.matches(':hover');
    if (!isHere || (target instanceof Element && target.closest(TYPED_IN))) return;
    const withControl = event.ctrlKey || event.metaKey;
    const by = { PageDown: 1, ArrowRight: 1, PageUp: -1, ArrowLeft: -1 }[key];
    if (withControl && (key === '0' || code === 'Numpad0')) this.zoom.zoomTo(1);
    else if (withControl && ['=', '+'].includes(key)) this.#zoomBy(ZOOM_STEP);
    else if (withControl && key === '-') this.#zoomBy(1 / ZOOM_STEP);
    else if (!withControl && !altKey && by) this.goSheet(by);
    else return;
    event.preventDefault(); // The window would zoom, too.
  }

  #zoomBy(factor: number, event?: MouseEvent): void {
    const face = event && this.zoom.faces.find(({ vp }) => vp.contains(event.target as Node));
    this.zoom.zoomTo(this.zoom.look.zoom * factor, face && { face, point: event });
  }

  #drag(event: PointerEvent): void {
    const stage = stageUnder(event);
    const isOnFace = (event.target as Element).closest('.imp-facevp');
    if (!stage || !isOnFace || event.button !== 0 || this.zoom.isFit) return;
    event.preventDefault();
    const { pan } = this.zoom.look;
    stage.setPointerCapture(event.pointerId);
    stage.classList.add('panning');
    const dragging = new AbortController();
    const whileDragging = { signal: dragging.signal };
    const drop = () => {
      dragging.abort();
      stage.classList.remove('panning');
    };
    stage.addEventListener(
      'pointermove',
      ({ x, y }) => this.zoom.moveTo({ x: pan.x + x - event.x, y: pan.y + y - event.y }),
      whileDragging,
    );
    stage.addEventListener('pointerup', drop, whileDragging);
    stage.addEventListener('pointercancel', drop, whileDragging);
  }
}

const stageUnder = ({ target }: Event) => (target as Element).closest<HTMLElement>('.imp-stage');
