import { type TextKey, t } from '../../../i18nRenderer.ts';
import { showToast } from '../../../widgets/toast.ts';

const LOGIN_TOAST_MS = 6000;

export function showLoginToast(key: TextKey = 'account.loginStartFailed', ms = LOGIN_TOAST_MS): void {
  showToast(t(key), 'error', ms);
}

/** Says so when a login could not be started. The answer goes on unchanged, so this fits into a chain of promises. */
export function notifyLoginResult<A extends { ok: boolean } | null | undefined>(answer: A): A {
  if (answer?.ok !== true) showLoginToast();
  return answer;
}
