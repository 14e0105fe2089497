import { customerIntake } from './controllers/customerIntake/screen.ts';
import { imposition } from './controllers/impose/screen.ts';
import { jigPlacement } from './controllers/jigPlacement/screen.ts';
import { freeformNesting } from './controllers/keyring/screen.ts';
import { preprocessing } from './controllers/preprocess/screen.ts';
import { sheetNesting } from './controllers/sheetNesting/screen.ts';
import { dieCutStickers, stickerSheets } from './controllers/sticker/screen.ts';
import type { Screen } from './Screen.ts';

/** Every screen, in the order of the side menu. */
export const screens: readonly Screen[] = [
  customerIntake,
  imposition,
  freeformNesting,
  sheetNesting,
  dieCutStickers,
  stickerSheets,
  preprocessing,
  jigPlacement,
];

export function screenOf(menu: string): Screen | undefined {
  return screens.find((screen) => screen.menu?.id === menu);
}
