import { randomBytes } from 'node:crypto';
import type { HostPage } from '../../host/index.ts';
import { isWebAddress, originOf } from '../../shared/address.ts';
import type { CookieFacts, OneWayChannels } from '../../shared/channels/index.ts';
import type { SerialQueue } from '../../shared/serial.ts';
import { webService } from '../../shared/webService.ts';
import type { ShellContext } from '../context.ts';
import type { AdminCookies } from './AdminCookies.ts';
import { reportAdminLoginStatus } from './adminLoginStatus.ts';
import { ADMIN_PARTITION } from './adminPartition.ts';
import { boundsWithin, PAGE_INSETS } from './layout.ts';
import { keepWindowsInside, loadQuietly, VIEW_USER_AGENT } from './outside.ts';

/** The admin pages set their cookies a moment after they are shown. */
const COOKIES_SETTLE_MS = 800;

/** The web service's admin pages inside the main window. */
export class AdminView {
  /** Proves that a message comes from the page of this view; null without a view. */
  nonce: string | null = null;
  /** Where a user who is logged in belongs; a way back to the login page leads here. */
  #shopPage: string | null = null;
  /** Loads asked for here and not finished; where their redirects lead is the web service's business. */
  #loads = 0;
  #stopWatching: () => void = () => undefined;

  constructor(
    private readonly shell: ShellContext,
    private readonly cookies: AdminCookies,
    private readonly steps: SerialQueue,
  ) {}

  async openInLanguage(): Promise<void> {
    if (this.shell.stage.adminView) return;
    await this.open(await this.loginPage());
    await this.reportStatus();
  }

  async toggle(): Promise<void> {
    if (this.shell.stage.adminView) return this.close();
    await this.open(webService.adminPage);
    await this.reportStatus();
  }

  close(): Promise<void> {
    return this.steps.run(async () => {
      const { mainWindow, adminView } = this.shell.stage;
      if (!mainWindow || !adminView) return;
      mainWindow.detachView(adminView);
      this.shell.stage.adminView = null;
      this.nonce = null;
      this.#stopWatching();
      await adminView.page.destroy();
    });
  }

  layOut(): void {
    const { mainWindow, adminView } = this.shell.stage;
    if (mainWindow) adminView?.setBounds(boundsWithin(mainWindow.contentSize, PAGE_INSETS));
  }

  /** A service sends the user to a page of the shop. */
  async navigate(address: unknown): Promise<void> {
    if (!isWebAddress(address)) return;
    this.#shopPage ??= address;
    const shown = this.shell.stage.adminView?.page;
    if (!shown) await this.open(address);
    else if (shown.url !== address && !(isShopPage(shown.url) && isShopPage(address))) await this.load(shown, address);
  }

  async logOut(): Promise<void> {
    this.#shopPage = null;
    await this.cookies.clear();
  }

  forwardMessage(message: OneWayChannels['admin:postMessage']): void {
    this.shell.bus.notification('AdminPostMessage', message);
    const type = message?.data?.type;
    if (type === 'QK_ADMIN_LOGIN_SUCCESS' || type === 'QK_ADMIN_LOGOUT') this.reportStatusSoon();
  }

  async cookieFacts(): Promise<CookieFacts[]> {
    const cookies = await this.cookies.ofHost();
    return cookies.map(({ value: _, ...facts }) => facts);
  }

  private open(address: string): Promise<void> {
    return this.steps.run(async () => {
      const { host, stage } = this.shell;
      if (!stage.mainWindow || stage.adminView) return;
      await this.cookies.ready();
      this.nonce = randomBytes(16).toString('hex');
      const view = await host.createView({
        script: 'admin',
        arguments: { 'qk-admin-nonce': this.nonce, 'web-service-origin': webService.origin },
        partition: ADMIN_PARTITION,
        userAgent: VIEW_USER_AGENT,
      });
      stage.adminView = view;
      stage.mainWindow?.attachView(view);
      this.layOut();
      this.#stopWatching(); // The last view may have ended in a crash.
      this.#stopWatching = this.cookies.watch();
      view.page.onLoaded(() => this.reportStatusSoon());
      view.page.setNavigationRule((target) => this.mayNavigate(view.page, target));
      keepWindowsInside(this.shell, view.page, webService.origin);
      void this.load(view.page, address);
    });
  }

  private mayNavigate(page: HostPage, target: string): boolean {
    const leadsToLogin = target.includes('/login') && !target.includes('logout=1');
    if (this.#loads > 0 || !this.#shopPage || !leadsToLogin) return true;
    void this.load(page, this.#shopPage);
    return false;
  }

  private async load(page: HostPage, address: string): Promise<void> {
    this.#loads += 1;
    await loadQuietly(page, address);
    this.#loads -= 1;
  }

  private async loginPage(): Promise<string> {
    const language = await this.savedLanguage().catch(() => undefined);
    return language && language !== 'ko' ? `${webService.adminPage}&l=${language}` : webService.adminPage;
  }

  private async savedLanguage(): Promise<string | undefined> {
    const settings = await this.shell.waitForSettingsService();
    return (await settings.loadSettings('language'))?.lang;
  }

  private reportStatus(): Promise<void> {
    return reportAdminLoginStatus(this.shell, this.cookies);
  }

  /** Who is logged in is led to the shop then: a view that was closed meanwhile must not come back for that. */
  private reportStatusSoon(): void {
    setTimeout(() => this.shell.stage.adminView && this.reportStatus(), COOKIES_SETTLE_MS);
  }
}

function isShopPage(address: string): boolean {
  const shop = new URL(webService.shopPages);
  return originOf(address) === shop.origin && new URL(address).pathname.startsWith(shop.pathname);
}
