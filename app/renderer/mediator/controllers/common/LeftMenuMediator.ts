/*
 * Moves the renderer from screen to screen when an item of the side bar is clicked. The `active`
 * class in the markup is the record of the chosen item: title, settings button and header buttons
 * read it back through `activeMenu`, so a switch moves the class first and updates them
 * afterwards. A view with `draw` fills the content area, while another kind is started with
 * `enter`, makes that area inert and is told to `leave` if it can. Either way the shared
 * `config.menuType` follows the switch.
 */
import { config } from '../../../../shared/mediator/Config.ts';
import type { SettingsRecords } from '../../../../shared/settingsRecords.ts';
import { systemLanguage, t } from '../../../i18nRenderer.ts';
import { elementIfThere } from '../../../widgets/element.ts';
import type { DrawnPage, Screen } from '../../Screen.ts';
import { ScreenMediator } from '../../ScreenMediator.ts';
import { screenOf } from '../../screens.ts';
import { HotfolderGuide } from './HotfolderGuide.ts';
import { STICKER_GROUP } from './sideMenu.ts';

/** The side bar, and with it the way from screen to screen. */
export class LeftMenuMediator extends ScreenMediator {
  /**
   * Passed as a function, so `screens` is read when the guide asks for it and not while this field
   * is being set.
   */
  readonly hotfolderGuide = new HotfolderGuide({ getMediators: () => this.screens });

  override init(): void {
    config.menuType = this.activeMenu();
    showContent(false);
    this.hotfolderGuide.init();
    this.#bindCollapsing();
    // The screen is looked up at the click, so one handler per button serves whichever screen is
    // active then.
    for (const id of ['settingsBtn', 'intakeSettingsBtn'])
      elementIfThere(id)?.addEventListener('click', () => this.activeScreen()?.settings?.open(this.screens));
    for (const item of menuItems()) item.addEventListener('click', () => this.#choose(item));
    // Not awaited: the saved language arrives later, and the menu works meanwhile.
    void this.#bindLanguageSelect();
  }

  activeMenu(): string {
    return activeItem()?.dataset['menu'] ?? '';
  }

  activeScreen(): Screen | undefined {
    return screenOf(this.activeMenu());
  }

  syncPageTitle(): void {
    const [title, text] = [elementIfThere('pageTitle'), activeItem()?.querySelector('.menu-text')];
    if (title && text) title.textContent = text.textContent;
  }

  /**
   * A screen without settings leaves the caption as it was.
   */
  syncSettingsButton(): void {
    const [button, settings] = [elementIfThere('settingsBtn'), this.activeScreen()?.settings];
    if (button && settings) button.textContent = t(settings.text);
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
    // The group item has no screen of its own. It clicks the item after it in document order,
    // which runs this method again with that item; if that one is active already, nothing happens.
    if (menu === STICKER_GROUP) {
      const first = menuItems()[menuItems().indexOf(item) + 1];
      if (current !== first?.dataset['menu']) first?.click();
      return;
    }
    if (menu === current) return;
    // Must be read before the classes move, since `activeScreen` would then answer with the new
    // screen and the old view would never be left.
    const left = this.activeScreen()?.view;
    if (left && 'leave' in left) left.leave(this.screens);

    for (const other of menuItems()) {
      other.classList.toggle('active', other === item);
      other.ariaCurrent = other === item ? 'page' : null;
    }
    // These calls find the new screen through the `active` class, so they have to follow the loop.
    this.syncPageTitle();
    this.screens.mainTopMenuMediator.showButtonsOfScreen();
    this.screens.troubleMediator.show();
    const view = this.activeScreen()?.view;
    if (view && 'draw' in view) {
      this.#drawPage(view);
      return;
    }
    this.hotfolderGuide.hide();
    config.menuType = menu;
    showContent(false);
    view?.enter(this.screens);
  }

  #drawPage(page: DrawnPage): void {
    page.chooseSubtab?.();
    config.currentProductType = page.product;
    config.menuType = page.product;
    window.qk.send('qk:admin:close');
    showContent(true);
    this.syncSettingsButton();
    page.draw(this.screens);
    this.#announce(page);
    // The guide is asked by menu name, whereas `config.menuType` now holds the product.
    void this.hotfolderGuide.refresh(this.activeMenu());
  }

  #announce({ product, list, event }: DrawnPage): void {
    if (list) {
      this.tellApplication(list, {});
      this.tellApplication('SETTINGS.SWITCH_NESTING_CONFIG', { productType: product });
    }
    if (event) this.notification(event);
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
    select.disabled = true; // What is chosen now would be replaced by the saved language.
    try {
      const saved = (await window.qk.invoke('settings:load', 'language')) as SettingsRecords['language'] | null;
      // Setting `value` from code fires no `change`, so a system language taken for want of a
      // saved one is sent on explicitly below.
      select.value = saved?.lang || systemLanguage();
      if (!saved?.lang) await switchTo(select.value);
    } catch (error) {
      console.warn('[Menu] The saved language could not be read:', error);
    }
    // Reached after a failure too, because the error is caught above; the user can still choose by
    // hand.
    select.disabled = false;
  }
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
