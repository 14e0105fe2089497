import type { DeviceChannels } from '../../shared/channels/login.ts';
import type { Answers } from '../ChannelDesk.ts';
import type { ShellContext } from '../context.ts';
import { getPublicKey, signNonce } from '../deviceKey.ts';

/** The key of this computer. Pages of the web service ask for proof of it when they run in our window. */
export function deviceAnswers({ host }: ShellContext): Answers<DeviceChannels> {
  return {
    'device:signNonce': {
      from: ['mainWindow', 'webService'],
      answer: (nonce) => signNonce(host.credentials, nonce),
    },
    'device:getPublicKey': () => getPublicKey(host.credentials),
  };
}
