import type { HostPage, WindowOpenDecision } from '../../host/index.ts';
import { APP_ORIGIN, isWebAddress, originOf } from '../../shared/address.ts';
import type { ShellContext } from '../context.ts';

/** Hands a link of a page to the user's own browser. Nothing but web addresses: others could start programs. */
export function openOutside({ host }: ShellContext, address: string): void {
  if (!isWebAddress(address)) return;
  host.desktop.openAddress(address).catch((error: Error) => console.warn('[Shell] No browser opened:', error.message));
}

/** An embedded view opens no windows: pages of its own site replace the one on show, all others go to the browser. */
export function keepWindowsInside(shell: ShellContext, page: HostPage, origin: string): void {
  page.setWindowOpenRule((address): WindowOpenDecision => {
    if (originOf(address) === origin) void loadQuietly(page, address);
    else openOutside(shell, address);
    return { action: 'deny' };
  });
}

/**
 * Shows an address of the web service's choice, which is never a file of ours. A page that can't be loaded says so
 * itself.
 */
export async function loadQuietly(page: HostPage, address: string): Promise<void> {
  if (originOf(address) !== APP_ORIGIN) await page.load(address).catch(() => undefined);
}

/** What the web service takes the embedded views for. */
export const VIEW_USER_AGENT =
  'Mozilla/5.0 (Windows NT 10.0; Win64; x64) AppleWebKit/537.36 (KHTML, like Gecko) Chrome/120.0.0.0 Safari/537.36';
