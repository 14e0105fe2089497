import { APP_ORIGIN } from '../../../shared/address.ts';
import { answerWithin, TimeLimitExceeded } from '../../../shared/timeLimit.ts';
import type { Unsubscribe } from '../../index.ts';
import { type Target, TargetGone } from '../protocol/Connection.ts';
import type { ShellFrame } from '../shell/ShellWindow.ts';

const EMPTY_PAGE = `${APP_ORIGIN}/`;

/** After this long the real page may as well begin cold. */
const LIMIT_MS = 15_000;

/**
 * The browser gives the application's own pages a process of their own, and starts it when it loads the first of
 * them. An empty page has it ready while other things are still being prepared for the real one.
 */
export async function warmFrame(browser: Target, frame: ShellFrame, limitMs = LIMIT_MS): Promise<ShellFrame> {
  const { target } = frame;
  // Even after the limit: without its answer the frame would take no other page either, and the window stay away.
  const stopAnswering = target.on('Fetch.requestPaused', ({ requestId, request }) => {
    if (request.url !== EMPTY_PAGE) return;
    stopAnswering();
    target.send('Fetch.fulfillRequest', { requestId, responseCode: 200 }).catch(() => undefined); // The frame has gone.
  });
  const ends: Unsubscribe[] = [];
  const shown = new Promise<void>((resolve, reject) => {
    ends.push(
      browser.on('Target.targetInfoChanged', ({ targetInfo: { targetId, url } }) => {
        if (targetId === target.id && url === EMPTY_PAGE) resolve();
      }),
      target.onGone(() => reject(new TargetGone('The window closed while it opened'))),
    );
  });
  const steps = [
    target.send('Fetch.enable', { patterns: [{ urlPattern: EMPTY_PAGE }] }),
    target.send('Page.navigate', { url: EMPTY_PAGE }),
    shown,
  ];
  try {
    await answerWithin(limitMs, Promise.all(steps));
  } catch (error) {
    if (!(error instanceof TimeLimitExceeded)) throw error;
  } finally {
    for (const end of ends) end();
  }
  return frame;
}
