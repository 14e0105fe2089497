import type { PageGlobals } from './dom.ts';

/**
 * Tells the host of the keys that belong to the application's menu, and keeps the browser from taking them for its
 * own window. The page still hears every key. Runs beside the page, in a world that the page can't reach, and may
 * use nothing from outside itself.
 */
export function watchMenuKeys(
  page: PageGlobals,
  toHost: (command: string) => void,
  commands: Readonly<Record<string, string>>,
): void {
  page.addEventListener(
    'keydown',
    (event) => {
      const { key = '', ctrlKey, metaKey, shiftKey, altKey } = event;
      const held = `${ctrlKey || metaKey ? 'mod+' : ''}${altKey ? 'alt+' : ''}${shiftKey ? 'shift+' : ''}`;
      const command = commands[held + key.toLowerCase()];
      if (command === undefined || !event.isTrusted) return;
      event.preventDefault();
      toHost(command);
    },
    true,
  );
}
