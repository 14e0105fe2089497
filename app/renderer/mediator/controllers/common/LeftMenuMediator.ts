import { config } from '../../../../shared/mediator/Config.ts';
import type { SettingsRecords } from '../../../../shared/settingsRecords.ts';
import { systemLanguage, t } from '../../../i18nRenderer.ts';
import { elementIfThere } from '../../../widgets/element.ts';
import type { Controllers } from '../../AppMediator.ts';
import { ScreenMediator } from '../../ScreenMediator.ts';
import { HotfolderGuide } from './HotfolderGuide.ts';

type Category = 'keyring' | 'sticker' | 'preprocess';

interface DrawnMenu {
  readonly category: Category;
  readonly chooseSubtab?: () => void;
  readonly settingsText: string;
}

/** The menu items whose screens are drawn into the content area. */
const DRAWN_MENUS: Readonly<Record<string, DrawnMenu>> = {
  'keyring-irregular': {
    category: 'keyring',
    chooseSubtab: () => {
      config.currentNestSubtab = 'irregular';
    },
    settingsText: 'header.settingsNesting',
  },
  'keyring-sheet': {
    category: 'keyring',
    chooseSubtab: () => {
      config.currentNestSubtab = 'sheet';
    },
    settingsText: 'header.settingsSheet',
  },
  'sticker-diecut': {
    category: 'sticker',
    chooseSubtab: () => {
      config.currentStickerSubtab = 'diecut';
    },
    settingsText: 'header.settingsSticker',
  },
  'sticker-sheet': {
    category: 'sticker',
    chooseSubtab: () => {
      config.currentStickerSubtab = 'sheet';
    },
    settingsText: 'header.settingsStickerSheet',
  },
  preprocess: { category: 'preprocess', settingsText: 'header.settingsPreprocess' },
};

/** The side bar, and with it the way from screen to screen. */
export class LeftMenuMediator extends ScreenMediator {
  readonly hotfolderGuide = new HotfolderGuide({ getMediators: () => this.screens });

  override init(): void {
    config.menuType = 'customer-intake';
    showContent(false);
    this.#showLaterScreen(!this.screens.customerIntakeMediator);
    this.hotfolderGuide.init();
    this.#bindCollapsing();
    elementIfThere('settingsBtn')?.addEventListener('click', () => settingsOf(this.activeMenu(), this.screens)?.open());
    for (const item of menuItems()) item.addEventListener('click', () => this.#choose(item));
    void this.#bindLanguageSelect();
  }

  activeMenu(): string {
    return activeItem()?.dataset['menu'] ?? '';
  }

  syncPageTitle(): void {
    const [title, text] = [elementIfThere('pageTitle'), activeItem()?.querySelector('.menu-text')];
    if (title && text) title.textContent = text.textContent;
  }

  syncSettingsButton(): void {
    const [button, menu] = [elementIfThere('settingsBtn'), DRAWN_MENUS[this.activeMenu()]];
    if (button && menu) button.textContent = t(menu.settingsText);
  }

  respondToLanguageChanged(): void {
    this.syncPageTitle();
    this.syncSettingsButton();
    this.hotfolderGuide.retranslate();
  }

  respondToHotfolderSettingsSaved(): void {
    void this.hotfolderGuide.refresh(this.activeMenu());
  }

  #choose(item: HTMLElement): void {
    const menu = item.dataset['menu'] ?? '';
    const current = this.activeMenu();
    if (menu === 'sticker-group') {
      if (current !== 'sticker-diecut') itemOf('sticker-diecut')?.click();
      return;
    }
    if (menu === current) return;
    const { customerIntakeMediator, imposeMediator } = this.screens;
    if (current === 'customer-intake') customerIntakeMediator?.leave();
    if (current === 'impose') imposeMediator?.leave();

    for (const other of menuItems()) {
      other.classList.toggle('active', other === item);
      other.ariaCurrent = other === item ? 'page' : null;
    }
    this.syncPageTitle();
    this.screens.troubleMediator.show();
    const drawn = DRAWN_MENUS[menu];
    if (drawn) this.#drawScreen(menu, drawn);
    else this.#enterScreen(menu, menu === 'impose' ? imposeMediator : customerIntakeMediator);
  }

  /** Customer intake and imposition bring their own view, and raise their menu event themselves. */
  #enterScreen(menu: string, screen: Controllers['imposeMediator']): void {
    this.hotfolderGuide.hide();
    config.menuType = menu;
    showContent(false);
    this.#showLaterScreen(!screen);
    screen?.enter();
  }

  #drawScreen(menu: string, { category, chooseSubtab }: DrawnMenu): void {
    chooseSubtab?.();
    config.currentProductType = category;
    config.menuType = category;
    window.qk.send('qk:admin:close');
    const page = this.#pageOf(category);
    showContent(Boolean(page));
    this.#showLaterScreen(!page);
    if (!page) {
      this.hotfolderGuide.hide();
      return;
    }

    elementIfThere('startNesting')?.classList.toggle('hidden', category === 'preprocess');
    this.screens.keyringNestMediator.showSettingsButton();
    this.syncSettingsButton();
    page.renderNestLayout();
    this.#announce(category);
    void this.hotfolderGuide.refresh(menu);
  }

  #pageOf(category: Category) {
    const { thumbnailMediator, stickerThumbMediator, preprocessThumbMediator } = this.screens;
    return { keyring: thumbnailMediator, sticker: stickerThumbMediator, preprocess: preprocessThumbMediator }[category];
  }

  /** Asks for what the page shows, and has the application nest with this product's settings. */
  #announce(category: Category): void {
    if (category === 'keyring') {
      this.tellApplication('HOTFOLDER.GET_QUEUED_LIST', { receive: 'HOTFOLDER.RECEIVE_QUEUED_LIST' });
      this.tellApplication('SETTINGS.SWITCH_NESTING_CONFIG', { productType: 'keyring' });
      this.notification('MenuChangedToKeyring');
    } else if (category === 'sticker') {
      this.tellApplication('HOTFOLDER.GET_STICKER_QUEUED_LIST', { receive: 'HOTFOLDER.RECEIVE_STICKER_QUEUED_LIST' });
      this.tellApplication('SETTINGS.SWITCH_NESTING_CONFIG', { productType: 'sticker' });
      this.notification('MenuChangedToSticker');
    } else {
      this.notification('MenuChangedToPreprocess');
    }
  }

  /** For menu items whose screens this version does not have yet: it says so, and shows no buttons that do nothing. */
  #showLaterScreen(on: boolean): void {
    elementIfThere('laterScreen')?.classList.toggle('show', on);
    if (on) this.screens.mainTopMenuMediator.showScreenButtons();
  }

  #bindCollapsing(): void {
    const [sidebar, button] = [elementIfThere('sidebar'), elementIfThere('toggleSidebar')];
    if (!sidebar || !button) return;
    button.addEventListener('click', () => {
      button.textContent = sidebar.classList.toggle('collapsed') ? '▶' : '◀';
    });
    document.addEventListener('keydown', (event) => {
      if (event.key !== 'b' || !(event.ctrlKey || event.metaKey)) return;
      event.preventDefault();
      sidebar.classList.toggle('collapsed');
    });
  }

  async #bindLanguageSelect(): Promise<void> {
    const select = elementIfThere<HTMLSelectElement>('sidebarLangSelect');
    if (!select) return;
    const switchTo = (language: string) =>
      window.qk
        .invoke('i18n:changeLanguage', language)
        .catch((error: unknown) => console.warn('[Menu] The language was not changed:', error));
    select.addEventListener('change', () => switchTo(select.value));
    try {
      const saved = (await window.qk.invoke('settings:load', 'language')) as SettingsRecords['language'] | null;
      select.value = saved?.lang || systemLanguage();
      if (!saved?.lang) await switchTo(select.value);
    } catch (error) {
      console.warn('[Menu] The saved language could not be read:', error);
    }
  }
}

function settingsOf(menu: string, screens: Controllers): { open(): unknown } | undefined {
  const category = DRAWN_MENUS[menu]?.category;
  if (category === 'sticker') return screens.stickerSettingsMediator;
  if (category === 'preprocess') return screens.preprocessSettingsMediator;
  const nesting = {
    irregular: screens.settingsMediator,
    sheet: screens.sheetNestSettingsMediator,
    jig: screens.jigPlacementSettingsMediator,
  };
  return nesting[(category && config.currentNestSubtab) || 'irregular'];
}

/** A page that another view covers stays as it is, but neither shows through nor takes the focus. */
function showContent(on: boolean): void {
  const content = document.querySelector<HTMLElement>('.content-body');
  if (content) content.inert = !on;
}

function menuItems(): HTMLElement[] {
  return [...document.querySelectorAll<HTMLElement>('.menu-item')];
}

function activeItem(): HTMLElement | null {
  return document.querySelector('.menu-item.active');
}

function itemOf(menu: string): HTMLElement | undefined {
  return menuItems().find((item) => item.dataset['menu'] === menu);
}
