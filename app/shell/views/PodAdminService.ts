import { Service, type ServiceContext } from '../../service/base/Service.ts';
import { messageOf } from '../../shared/errors.ts';
import type { Payload, Responds } from '../../shared/mediator/events.ts';
import { webService } from '../../shared/webService.ts';

/** Tells the web service's gateway of logins on its admin pages, and leads a user who is logged in to the own shop. */
export class PodAdminService extends Service implements Responds<'AdminPostMessage' | 'AdminLoginStatus'> {
  constructor(
    ctx: ServiceContext,
    /** From the cookies of the admin pages: what a page says of itself is no proof. */
    private readonly loginId: () => Promise<string | null>,
  ) {
    super(ctx);
  }

  respondToAdminPostMessage({ data }: Payload<'AdminPostMessage'>): void {
    if (data?.type === 'QK_ADMIN_LOGOUT') this.#tellLogout();
    const { userId } = (data?.['payload'] ?? {}) as { userId?: unknown };
    if (data?.type !== 'QK_ADMIN_LOGIN_SUCCESS' || !userId) return;
    void this.#tellLogin(userId);
    void this.navigateToShop();
  }

  async respondToAdminLoginStatus({ loggedIn }: Payload<'AdminLoginStatus'>): Promise<void> {
    this.logger.log('[Admin] Login status:', Boolean(loggedIn));
    if (loggedIn) await this.navigateToShop();
  }

  async navigateToShop(): Promise<void> {
    try {
      const id = await this.loginId();
      if (!id) return;
      const url = `${webService.shopPages}?t=100&id=${encodeURIComponent(id)}`;
      this.logger.log(`[PodAdminService] Navigating to: ${webService.shopPages}`);
      this.mediator.notification('AdminNavigate', { url });
    } catch (error) {
      this.logger.warn(`[PodAdminService] Failed to navigate: ${messageOf(error)}`);
    }
  }

  async #tellLogin(userId: unknown): Promise<void> {
    try {
      const identity = await this.mediator.request('GetQkIdentity');
      const payload = { userId, qk_id: identity?.qk_id ?? null };
      this.mediator.notification('SocketClientToServer', { type: 'CLIENT.LOGIN', payload });
      this.mediator.notification('SocketClientToServer', { type: 'QK.COMMON', action: 'login', login_id: userId });
    } catch (error) {
      this.logger.warn(`[PodAdminService] Failed to send login: ${messageOf(error)}`);
    }
  }

  #tellLogout(): void {
    const ts = Date.now();
    this.mediator.notification('AdminLoginStatus', { loggedIn: false, ts });
    this.mediator.notification('AdminLogout', { ts });
    this.mediator.notification('SocketClientToServer', { type: 'QK.COMMON', action: 'logout' });
  }
}
