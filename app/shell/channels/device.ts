import type { ShellContext } from '../context.ts';
import { getPublicKey, signNonce } from '../deviceKey.ts';

/** The key of this computer. Pages of the web service ask for proof of it when they run in our window. */
export function registerDeviceChannels({ desk, host }: ShellContext): void {
  desk.handle('device:signNonce', { from: ['mainWindow', 'webService'] }, (_sender, nonce) =>
    signNonce(host.credentials, nonce),
  );
  desk.answer('device:getPublicKey', () => getPublicKey(host.credentials));
}
