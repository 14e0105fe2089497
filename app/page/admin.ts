/**
 * The admin pages tell the application of logins and logouts by messages to their own window. Only a message
 * that comes from the web service and knows the nonce of this view is passed on.
 */
import { publish, request, send } from './application.ts';

const webServiceOrigin = hostPage.argument('web-service-origin');
const givenNonce = hostPage.argument('qk-admin-nonce');
let nonce = givenNonce;

publish('qkAdmin', { nonce: givenNonce, getNonce });

window.addEventListener('message', async ({ origin, data }: MessageEvent<unknown>) => {
  if (origin !== webServiceOrigin || !isTyped(data)) return;
  const expected = await getNonce();
  if (expected && data.nonce === expected) send('admin:postMessage', { origin, data });
});

async function getNonce(): Promise<string> {
  nonce ||= (await request('admin:getNonce').catch(() => null)) ?? '';
  return nonce;
}

function isTyped(data: unknown): data is { type: string; nonce?: unknown } {
  return typeof data === 'object' && data !== null && Boolean((data as { type?: unknown }).type);
}
