import { join } from 'node:path';
import { readText, replaceFile } from '../../node/files.ts';
import type { Rectangle } from '../index.ts';

/** Where the main window was and how large. */
export interface WindowPlace extends Rectangle {
  /** The rectangle is then the one to go back to. */
  readonly maximized: boolean;
}

const DEFAULT_SIZE = { width: 1400, height: 1080 };
const REST_MS = 200;

/** Remembers the main window's place from run to run. */
export class WindowPlaceMemory {
  readonly #path: string;
  #unwritten: WindowPlace | undefined;
  #timer: NodeJS.Timeout | undefined;

  constructor(
    userDataDir: string,
    private readonly log: (message: string) => void,
  ) {
    this.#path = join(userDataDir, 'window-place.json');
  }

  /**
   * The place for a new main window: the last one, moved and shrunk so that it lies whole on one of the screens.
   * `screens` are their work areas, the main one first.
   */
  async recall(screens: readonly Rectangle[]): Promise<WindowPlace> {
    return placeOn(screens, await this.#read());
  }

  /** Call it as often as the window moves: the file is written when it has come to rest. */
  remember(place: WindowPlace): void {
    this.#unwritten = place;
    clearTimeout(this.#timer);
    this.#timer = setTimeout(() => void this.flush(), REST_MS);
  }

  /** Writes at once what is still to be written. */
  async flush(): Promise<void> {
    clearTimeout(this.#timer);
    const place = this.#unwritten;
    this.#unwritten = undefined;
    if (!place) return;
    const { x, y, width, height, maximized } = place;
    await replaceFile(this.#path, JSON.stringify({ x, y, width, height, maximized })).catch((error) =>
      this.log(`The window's place could not be kept: ${error}`),
    );
  }

  async #read(): Promise<WindowPlace | null> {
    try {
      const kept = JSON.parse((await readText(this.#path)) ?? '{}') as WindowPlace;
      const { x, y, width, height, maximized } = kept;
      const sound = [x, y, width, height].every(Number.isFinite) && width > 0 && height > 0;
      return sound ? { x, y, width, height, maximized: maximized === true } : null;
    } catch {
      // The first run, or a damaged file: the window opens at its usual place.
      return null;
    }
  }
}

export function placeOn(screens: readonly Rectangle[], last: WindowPlace | null): WindowPlace {
  const [mainScreen = { x: 0, y: 0, ...DEFAULT_SIZE }] = screens;
  const wanted = last ?? { ...centred(mainScreen), maximized: false };
  const [screen] = [...screens].sort((a, b) => sharedArea(b, wanted) - sharedArea(a, wanted));
  if (!screen) return wanted;

  const width = Math.min(wanted.width, screen.width);
  const height = Math.min(wanted.height, screen.height);
  return {
    x: clamp(wanted.x, screen.x, screen.x + screen.width - width),
    y: clamp(wanted.y, screen.y, screen.y + screen.height - height),
    width,
    height,
    maximized: wanted.maximized,
  };
}

function centred(screen: Rectangle): Rectangle {
  const { width, height } = DEFAULT_SIZE;
  const x = Math.round(screen.x + (screen.width - width) / 2);
  const y = Math.round(screen.y + (screen.height - height) / 2);
  return { x, y, width, height };
}

function sharedArea(a: Rectangle, b: Rectangle): number {
  const width = Math.min(a.x + a.width, b.x + b.width) - Math.max(a.x, b.x);
  const height = Math.min(a.y + a.height, b.y + b.height) - Math.max(a.y, b.y);
  return Math.max(0, width) * Math.max(0, height);
}

function clamp(value: number, least: number, most: number): number {
  return Math.max(least, Math.min(value, most));
}
