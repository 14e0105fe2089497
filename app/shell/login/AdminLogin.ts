import { authLog, shortId } from '../../service/link/authLog.ts';
import type { LoginAcknowledgement, LoginCompletion } from '../../service/link/QKIdentityService.ts';
import { isWebAddress } from '../../shared/address.ts';
import type { LoginFailure, RequestChannels } from '../../shared/channels/index.ts';
import type { IdentityRecord } from '../../shared/mediator/events.ts';
import { answerWithin, TimeLimitExceeded } from '../../shared/timeLimit.ts';
import type { ShellContext } from '../context.ts';
import { AcknowledgementWaits } from './AcknowledgementWaits.ts';
import type { LoginSession } from './LoginSession.ts';
import { LOGIN_LIFETIME_MS, PendingLogins } from './PendingLogins.ts';

const IDENTITY_LIMIT_MS = 10_000;
const TOKEN_LIMIT_MS = 5000;
const TOKEN_CHECK_MS = 200;
const BROWSER_LIMIT_MS = 10_000;

/** The company and the identity that the manager page works for. */
export interface HandoffIdentity {
  /** The empty text when unknown. */
  companyId: string;
  qkId: string | null;
}

type LoginAnswer = ReturnType<RequestChannels['qk:auth:loginAdmin']>;

class LoginError extends Error {
  constructor(readonly failure: LoginFailure) {
    super(failure);
  }
}

/**
 * The login to the web service. It happens in the user's own browser: a state value, which the web service
 * has to know before the browser opens, ties what the user does there to this application.
 */
export class AdminLogin {
  handoff: HandoffIdentity = { companyId: '', qkId: null };

  readonly #pending = new PendingLogins();
  readonly #acknowledgements = new AcknowledgementWaits();

  constructor(
    private readonly shell: ShellContext,
    private readonly session: LoginSession,
    private readonly loginPage: string,
    private readonly showRedirect: (address: string) => void,
  ) {}

  async begin(): Promise<LoginAnswer> {
    const elapsed = stopwatch();
    try {
      const state = await this.start();
      authLog('login_result', { code: 'ok', ms: elapsed() });
      return { ok: true, state };
    } catch (error) {
      if (!(error instanceof LoginError)) throw error;
      authLog('login_result', { code: error.failure, ms: elapsed() });
      return { ok: false, error: error.failure };
    }
  }

  acknowledge(acknowledgement: LoginAcknowledgement): void {
    this.#acknowledgements.resolve(acknowledgement);
  }

  /** The web service reports that the user has logged in. Only a login that was started here counts, and only once. */
  async complete(completion: LoginCompletion): Promise<void> {
    const { state } = completion;
    const verdict = typeof state === 'string' && state ? this.#pending.redeem(state) : 'no_state';
    if (verdict !== 'accepted') {
      authLog('login_complete', { accepted: false, reason: verdict });
      return;
    }
    const { companyId, qkId } = completion;
    this.handoff = { companyId: typeof companyId === 'string' ? companyId : '', qkId: qkId ?? null };
    const user = completion.user ?? null;
    const redirectUrl = isWebAddress(completion.redirectUrl) ? completion.redirectUrl : null;
    const sessionSaved = user && (await this.session.remember({ ...this.handoff, user, savedAt: Date.now() }));
    authLog('login_complete', {
      accepted: true,
      has_user: user !== null,
      has_company: this.handoff.companyId !== '',
      session_saved: sessionSaved,
    });
    if (redirectUrl) this.showRedirect(redirectUrl);
    this.shell.stage.mainWindow?.page.send('qk:auth:complete', { user, redirectUrl, sessionSaved });
  }

  private async start(): Promise<string> {
    this.#pending.prune();
    const socket = this.shell.services.get('socket');
    authLog('login_start', { socket: Boolean(socket?.connected), socket_token: Boolean(socket?.identity?.token) });
    if (!socket?.connected) throw new LoginError('socket_not_connected');

    const { qk_id } = await this.identity();
    const token = await this.token();
    const state = this.#pending.begin();
    try {
      // The answer can come while the message is still being sent.
      const acknowledged = this.#acknowledgements.begin(qk_id);
      this.announce(qk_id, token, state);
      await this.confirmed(acknowledged);
      await this.openBrowser(state);
    } catch (error) {
      // The browser may still open after its time limit; the user can then log in all the same.
      if (!(error instanceof LoginError && error.failure === 'open_timeout')) this.#pending.forget(state);
      throw error;
    }
    return state;
  }

  private async identity(): Promise<IdentityRecord> {
    const elapsed = stopwatch();
    const service = this.shell.services.get('identity');
    try {
      const identity = service && (await answerWithin(IDENTITY_LIMIT_MS, service.ensureIdentity()));
      if (identity?.qk_id) {
        const has_token = Boolean(this.currentToken());
        authLog('login_identity', { ms: elapsed(), qk_id: shortId(identity.qk_id), has_token });
        return identity;
      }
    } catch (error) {
      const code = error instanceof TimeLimitExceeded ? 'identity_timeout' : codeOf(error);
      authLog('login_identity_fail', { ms: elapsed(), code });
    }
    throw new LoginError('qk_id_unavailable');
  }

  /** The web service may confirm the token only a moment after the link is up. */
  private async token(): Promise<string> {
    let token = this.currentToken();
    if (token) return token;
    const elapsed = stopwatch();
    while (!token && elapsed() < TOKEN_LIMIT_MS) {
      await new Promise((resolve) => setTimeout(resolve, TOKEN_CHECK_MS));
      token = this.currentToken();
    }
    authLog('login_token_wait', { ms: elapsed(), got: Boolean(token) });
    if (!token) throw new LoginError('token_missing');
    return token;
  }

  /** The link alone follows every new token. While none is saved, the one that it still has counts no longer. */
  private currentToken(): string {
    const { services } = this.shell;
    const saved = services.get('identity')?.identity?.token;
    return (saved && services.get('socket')?.identity?.token) || saved || '';
  }

  private announce(qk_id: string, token: string, state: string): void {
    const socket = this.shell.services.get('socket');
    try {
      socket?.send({
        type: 'QK.COMMON',
        action: 'auth_init',
        qk_id,
        token,
        state,
        purpose: 'admin_login',
        ttl_seconds: LOGIN_LIFETIME_MS / 1000,
      });
    } catch (error) {
      this.#acknowledgements.cancel(qk_id);
      authLog('login_send_fail', { code: codeOf(error) });
      throw new LoginError('auth_init_failed');
    }
    authLog('login_send', { queued: !socket?.connected });
  }

  private async confirmed(acknowledged: Promise<LoginAcknowledgement | null>): Promise<void> {
    const elapsed = stopwatch();
    const acknowledgement = await acknowledged;
    if (acknowledgement) authLog('login_ack', { ms: elapsed(), ok: acknowledgement.ok });
    else authLog('login_ack_timeout', { ms: elapsed() });
    if (!acknowledgement?.ok) throw new LoginError('auth_init_unconfirmed');
  }

  private async openBrowser(state: string): Promise<void> {
    const address = new URL(this.loginPage);
    address.searchParams.set('state', state);
    address.searchParams.set('source', 'desktop');
    address.searchParams.set('lang', this.shell.translation.currentLanguage() || 'ko');
    const elapsed = stopwatch();
    try {
      await answerWithin(BROWSER_LIMIT_MS, this.openAddress(address.href));
    } catch (error) {
      const late = error instanceof TimeLimitExceeded;
      authLog(late ? 'login_open_timeout' : 'login_open_fail', { ms: elapsed() });
      throw new LoginError(late ? 'open_timeout' : 'open_failed');
    }
    authLog('login_open', { ms: elapsed() });
  }

  /** `QK_TEST_OPEN_EXTERNAL` lets a development run play a browser that fails, never answers, or is left closed. */
  private async openAddress(address: string): Promise<void> {
    const played = this.shell.runtime.isPackaged ? undefined : process.env['QK_TEST_OPEN_EXTERNAL'];
    if (played === 'fail') throw new Error('The browser was played to fail');
    if (played === 'hang') return new Promise(() => {});
    if (played !== 'skip') await this.shell.host.desktop.openAddress(address);
  }
}

function stopwatch(): () => number {
  const startedAt = performance.now();
  return () => Math.round(performance.now() - startedAt);
}

function codeOf(error: unknown): string {
  return String((error as { code?: unknown } | null)?.code ?? 'error');
}
