import type { PushChannels, UserRecord } from '../../../../shared/channels/index.ts';
import type { Notifications } from '../../../../shared/mediator/events.ts';
import { t } from '../../../i18nRenderer.ts';
import { elementIfThere } from '../../../widgets/element.ts';
import { html, Markup } from '../../../widgets/markup.ts';
import { ScreenMediator } from '../../ScreenMediator.ts';
import { AccountMenu } from './AccountMenu.ts';
import { notifyLoginResult, showLoginToast } from './loginToast.ts';

const SCREEN_BUTTONS = [
  'startNesting',
  'illuStatus',
  'settingsBtn',
  'intakeSettingsBtn',
  'intakeDirectAddBtn',
  'intakeJobsChip',
] as const;
export type HeaderButton = (typeof SCREEN_BUTTONS)[number];

/**
 * The header: buttons that suit the screen, the Illustrator light, and the server light, which is also the login
 * button and opens the account menu. The server light tells whether a user is logged in, not whether the link is up.
 */
export class MainTopMenuMediator extends ScreenMediator {
  moxtrelConnected = false;
  currentUser: UserRecord | null = null;

  #illustratorConnected = false;
  #startedLogins = 0;
  #account: AccountMenu | undefined;

  override init(): void {
    this.#account = new AccountMenu({
      address: () => displayAddress(this.currentUser),
      onLogout: () => void this.#logOut(),
    });
    elementIfThere('illuStatus')?.addEventListener('click', () => this.tellApplication('ILLUSTRATOR.CONNECT', {}));
    elementIfThere('moxtrelStatus')?.addEventListener('click', () => {
      if (this.moxtrelConnected) this.#account?.toggle();
      else void this.logIn();
    });
    window.qk.on('qk:auth:complete', ({ user, sessionSaved }: PushChannels['qk:auth:complete']) => {
      this._setMoxtrelConnected(user);
      if (sessionSaved === false) showLoginToast('account.sessionSaveFailed');
    });
    // The link may have changed before the window listened: all that show it hear of it now.
    window.qk.invoke('illustrator:getStatus').then(
      (status) => this.notification('IllustratorStatusChanged', status),
      (error: unknown) => console.warn('[Header] The state of the Illustrator link is not known:', error),
    );
  }

  /** Shows a login kept from an earlier run. */
  async restoreCachedAuth(): Promise<void> {
    try {
      const { user } = await window.qk.invoke('qk:auth:getCached');
      this._setMoxtrelConnected(user);
    } catch (error) {
      console.warn('[Header] No kept login could be read:', error);
    }
  }

  /** A user without any address to show counts as none. */
  _setMoxtrelConnected(user: UserRecord | null | undefined): void {
    const address = displayAddress(user);
    this.moxtrelConnected = address !== null;
    this.currentUser = this.moxtrelConnected ? (user ?? null) : null;
    showLight('moxtrelStatus', this.moxtrelConnected, {
      text: address ?? t('moxtrel.disconnected'),
      title: address ?? t('moxtrel.disconnectedTitle'),
    });
    if (this.moxtrelConnected) this.#account?.showAddress();
    else this.#account?.close();
  }

  respondToIllustratorStatusChanged(status: Notifications['IllustratorStatusChanged']): void {
    this.#illustratorConnected = status?.connected === true;
    const state = this.#illustratorConnected ? 'connected' : 'disconnected';
    document.body.classList.toggle('with-illustrator', this.#illustratorConnected);
    showLight('illuStatus', this.#illustratorConnected, { text: t(`illu.${state}`), title: t(`illu.${state}Title`) });
  }

  respondToLanguageChanged(): void {
    this.respondToIllustratorStatusChanged({ connected: this.#illustratorConnected });
    this._setMoxtrelConnected(this.currentUser);
  }

  respondToMenuChangedToCustomerIntake(): void {
    this.showButtonsOfScreen();
  }

  respondToMenuChangedToImpose(): void {
    this.showButtonsOfScreen();
  }

  respondToMenuChangedToKeyring(): void {
    this.showButtonsOfScreen();
  }

  respondToMenuChangedToSticker(): void {
    this.showButtonsOfScreen();
  }

  respondToMenuChangedToPreprocess(): void {
    this.showButtonsOfScreen();
  }

  respondToMenuChangedToAdmin(): void {
    this.showScreenButtons();
  }

  showButtonsOfScreen(): void {
    this.showScreenButtons(...(this.screens.leftMenuMediator.activeScreen()?.buttons ?? []));
  }

  /** Shows these buttons of the header and hides the others; the server light always stays. */
  showScreenButtons(...shown: HeaderButton[]): void {
    for (const id of SCREEN_BUTTONS) elementIfThere(id)?.classList.toggle('hidden', !shown.includes(id));
  }

  /** The application opens the login page in the browser; `qk:auth:complete` follows when the user is through. */
  async logIn(): Promise<void> {
    this.#startedLogins += 1;
    const login = this.#startedLogins;
    const answer = await window.qk.invoke('qk:auth:loginAdmin').catch((error: unknown) => {
      console.error('[Header] The login could not be started:', error);
      return null;
    });
    if (answer?.ok === false) console.warn(`[Header] The login could not be started: ${answer.error}`);
    // After a double click the second login takes the place of the first, which is no failure.
    if (login === this.#startedLogins) notifyLoginResult(answer);
  }

  async #logOut(): Promise<void> {
    try {
      const answer = await window.qk.invoke('qk:auth:logout');
      if (!answer.ok) console.warn(`[Header] Logging out: ${answer.error}`);
    } catch (error) {
      console.warn('[Header] Logging out:', error);
    }
    this._setMoxtrelConnected(null);
    this.notification('LoggedOut');
  }
}

/** An address may only be broken before its @. */
const WORD_BREAK = new Markup('<wbr>');

function displayAddress(user: UserRecord | null | undefined): string | null {
  const address = user?.['email'] || user?.['userEmail'] || user?.['name'];
  return address ? String(address) : null;
}

function showLight(id: string, connected: boolean, { text, title }: { text: string; title: string }): void {
  const light = elementIfThere(id);
  if (!light) return;
  light.classList.toggle('connected', connected);
  light.classList.toggle('disconnected', !connected);
  const label = light.querySelector<HTMLElement>('.illu-status-text')!;
  light.title = title;
  label.innerHTML = html`${text.split(/(?=@)/).map((part, index) => [index > 0 && WORD_BREAK, part])}`.text;
  // From here on the state decides about both texts, not the page's keys.
  for (const element of [light, label]) delete element.dataset['i18n'];
}
