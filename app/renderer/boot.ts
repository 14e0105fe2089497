import type { SettingsRecords } from '../shared/settingsRecords.ts';
import { changeLanguage, initRendererI18n, translateStaticDOM } from './i18nRenderer.ts';
import { selectNumbersOnClick } from './widgets/numberFields.ts';

void start();
keepStrayDropsOut();
selectNumbersOnClick();
if (window.env.NODE_ENV !== 'development') console.log = console.debug = console.info = () => undefined;

async function start(): Promise<void> {
  await initRendererI18n(await savedLanguage());
  // The window's frame is readable before its screens are there.
  translateStaticDOM();
  // Loading the module builds and initialises the screens; they translate in the chosen language.
  const { mediator } = await import('./mediator/AppMediator.ts');
  document.body.ariaBusy = null; // Until now nobody heard a click.
  translateStaticDOM();
  window.qk.onLanguageChanged(async (lang) => {
    await changeLanguage(lang);
    translateStaticDOM();
    mediator.notification('LanguageChanged', { lang });
  });
}

async function savedLanguage(): Promise<string> {
  try {
    const record = (await window.qk.invoke('settings:load', 'language')) as SettingsRecords['language'] | null;
    return record?.lang || 'ko'; // After a first start the side menu chooses the system's language.
  } catch {
    return 'ko'; // The window must open all the same; the choice can be made again at the foot of the side bar.
  }
}

/** A file dropped beside a drop zone must not open in place of the window's page; the pointer says so in advance. */
function keepStrayDropsOut(): void {
  for (const type of ['dragover', 'drop'] as const) {
    window.addEventListener(type, (event) => {
      if (event.defaultPrevented) return;
      event.preventDefault();
      if (event.dataTransfer) event.dataTransfer.dropEffect = 'none';
    });
  }
}
