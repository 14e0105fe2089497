import { FacilityUnavailable } from '../host/index.ts';
import { messageOf } from '../shared/errors.ts';
import type { ShellContext } from './context.ts';

/** Without a window the user would see nothing at all: a box of the system tells what to do, in the user's language. */
export async function tellWindowFailure(
  { host, services, translation }: Pick<ShellContext, 'host' | 'services' | 'translation'>,
  error: unknown,
): Promise<void> {
  const { t, changeLanguage } = translation;
  const saved = await services.get('settings')?.loadSettings('language');
  await changeLanguage(saved?.lang || host.desktop.locale.slice(0, 2));
  const hasNoBrowser = error instanceof FacilityUnavailable;
  const message = hasNoBrowser ? t('main.windowNeedsChrome') : t('main.windowFailed', { reason: messageOf(error) });
  await host.dialogs.tellFailure(message);
}
