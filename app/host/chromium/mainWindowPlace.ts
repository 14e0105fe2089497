import type { DesktopParts } from '../desktop/index.ts';
import type { Rectangle } from '../index.ts';
import type { ShellWindow } from './shell/ShellWindow.ts';

type Memory = DesktopParts['windowPlace'];

/** Puts the window where it was in the last run, and remembers from then on where the user puts it. */
export async function keepWindowPlace(window: ShellWindow, memory: Memory): Promise<void> {
  const place = await memory.recall((await window.call('screens')) as Rectangle[]);
  const { x: left, y: top, width, height } = place;
  await window.setBounds({ left, top, width, height });
  if (place.maximized) await window.setBounds({ windowState: 'maximized' });

  let normal: Rectangle = place;
  window.onStateChanged(async () => {
    try {
      const { windowState, ...bounds } = await window.bounds();
      if (windowState === 'normal') {
        normal = { x: bounds.left ?? 0, y: bounds.top ?? 0, width: bounds.width ?? 0, height: bounds.height ?? 0 };
      }
      if (windowState === 'normal' || windowState === 'maximized') {
        memory.remember({ ...normal, maximized: windowState === 'maximized' });
      }
    } catch {
      // The window has closed meanwhile; its last place is remembered.
    }
  });
}
