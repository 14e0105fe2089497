import type { Menu, MenuItem, MenuRole } from '../index.ts';

/** What a key of the menu does. The rest of the menu (edit, zoom, full screen) the browser's window does by itself. */
export type MenuCommand = 'reload' | 'forceReload' | 'toggleDevTools' | 'quit' | 'minimize' | 'nothing';

const KEYS: Readonly<Partial<Record<MenuRole, Readonly<Record<string, MenuCommand>>>>> = {
  fileMenu: process.platform === 'win32' ? {} : { 'mod+q': 'quit' },
  windowMenu: { 'mod+m': 'minimize' },
  reload: { 'mod+r': 'reload' },
  forceReload: { 'mod+shift+r': 'forceReload' },
  toggleDevTools: { 'mod+shift+i': 'toggleDevTools' },
};

/** Keys with which the browser would open windows of its own, or show what it knows of the shell page. */
const BROWSER_KEYS = ['n', 't', 'h', 'j', 'o', 'u', 'd', 'shift+n', 'shift+t', 'shift+o', 'shift+d', 'shift+delete'];

export function menuKeys(menu: readonly Menu[]): Record<string, MenuCommand> {
  const roles = menu.flatMap(({ role, items = [] }) => [role, ...items.map(roleOf)]);
  return Object.assign(
    Object.fromEntries(
      [...BROWSER_KEYS.map((key) => `mod+${key}`), 'f1', 'f5', 'mod+f5'].map((key) => [key, 'nothing']),
    ),
    ...roles.map((role) => (role ? KEYS[role] : undefined)),
  );
}

function roleOf(item: MenuItem): MenuRole | undefined {
  return item === 'separator' ? undefined : item.role;
}
