import { request } from './application.ts';

/**
 * Proves to pages of the web service, and to nobody else, that they run in this installation: they send a
 * nonce and get it back signed with the key of this computer.
 */
export function answerProofRequests(webServiceOrigin: string): void {
  window.addEventListener(
    'message',
    async ({ origin, data }: MessageEvent<{ type?: unknown; nonce?: unknown } | null>) => {
      if (!webServiceOrigin || origin !== webServiceOrigin) return;
      if (data?.type !== 'QK_HELLO' || typeof data.nonce !== 'string') return;
      const answer = await request('device:signNonce', data.nonce).then(
        (signature) => ({ signature }),
        () => ({ error: 'SIGN_FAIL' }),
      );
      window.postMessage({ type: 'QK_PROOF', ...answer }, webServiceOrigin);
    },
  );
}
