import type { Screen } from '../Screen.ts';

const entry = (id: string, icon: string, text: string, feature: string) => ({ id, icon, text, feature });

const STICKERS_NEED = ['hotfolder-sticker', 'jobs', 'engine'] as const;

/** Screens that the menu names already. Each goes from here into a folder of its own. */
export const comingScreens = {
  customerIntake: {
    menu: entry('customer-intake', 'intake', 'menu.customerIntake', 'intake'),
    buttons: ['intakeSettingsBtn'],
  },
  impose: { menu: entry('impose', 'booklet', 'menu.impose', 'impose') },
  dieCut: {
    menu: { ...entry('sticker-diecut', 'diecut', 'menu.dieCut', 'free_sticker'), isSticker: true },
    dependsOn: STICKERS_NEED,
    buttons: ['startNesting', 'illuStatus', 'settingsBtn'],
  },
  stickerSheet: {
    menu: { ...entry('sticker-sheet', 'stickersheet', 'menu.stickerSheet', 'sheet_sticker'), isSticker: true },
    dependsOn: STICKERS_NEED,
    buttons: ['illuStatus', 'settingsBtn'],
  },
  preprocess: {
    menu: entry('preprocess', 'preprocess', 'menu.preprocess', 'ai_prepress'),
    buttons: ['illuStatus', 'settingsBtn'],
  },
} satisfies Record<string, Screen>;
