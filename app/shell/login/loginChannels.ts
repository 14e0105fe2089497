import { shortId } from '../../service/link/authLog.ts';
import type { LoginChannels, RequestChannels } from '../../shared/channels/index.ts';
import { messageOf } from '../../shared/errors.ts';
import type { Answers } from '../ChannelDesk.ts';
import type { ShellContext } from '../context.ts';
import type { AdminLogin } from './AdminLogin.ts';
import type { LoginSession } from './LoginSession.ts';

type Answer<C extends keyof RequestChannels> = ReturnType<RequestChannels[C]>;

export function loginAnswers(
  { services }: ShellContext,
  login: AdminLogin,
  session: LoginSession,
  clearAdminLogin: () => Promise<void>,
): Answers<LoginChannels> {
  return {
    'qk:auth:loginAdmin': () => login.begin(),
    'qk:auth:getCached': cachedUser,
    'qk:auth:logout': logOut,
    'qk:account:getInfo': accountInfo,
  };

  function cachedUser(): Answer<'qk:auth:getCached'> {
    const { current } = session;
    if (!current) return { user: null };
    login.handoff = {
      companyId: current.companyId || login.handoff.companyId,
      qkId: current.qkId || login.handoff.qkId,
    };
    return { user: current.user };
  }

  /** Whatever fails, the rest of the login ends all the same. */
  async function logOut(): Promise<Answer<'qk:auth:logout'>> {
    login.handoff = { companyId: '', qkId: null };
    const steps = await Promise.allSettled([session.forget(), clearAdminLogin()]);
    const failed = steps.find((step) => step.status === 'rejected');
    return failed ? { ok: false, error: messageOf(failed.reason) || 'logout_failed' } : { ok: true };
  }

  async function accountInfo(): Promise<Answer<'qk:account:getInfo'>> {
    const identity = await services
      .get('identity')
      ?.ensureIdentity()
      .catch(() => null); // Without an identity the screen shows the user alone.
    const user = session.current?.user;
    const email = user?.['email'] || user?.['userEmail'] || user?.['name'];
    return {
      email: email ? String(email) : null,
      hostname: identity?.hostname ?? null,
      qkId: shortId(identity?.qk_id),
    };
  }
}
