import type { Screen } from '../Screen.ts';

const entry = (id: string, icon: string, text: string, feature: string) => ({ id, icon, text, feature });

/** Screens that the menu names already. Each goes from here into a folder of its own. */
export const comingScreens = {
  impose: { menu: entry('impose', 'booklet', 'menu.impose', 'impose') },
} satisfies Record<string, Screen>;
