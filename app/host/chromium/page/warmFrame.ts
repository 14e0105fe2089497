import { APP_ORIGIN } from '../../../shared/address.ts';
import { type Target, TargetGone } from '../protocol/Connection.ts';
import type { ShellFrame } from '../shell/ShellWindow.ts';

const EMPTY_PAGE = `${APP_ORIGIN}/`;

/**
 * The browser gives the application's own pages a process of their own, and starts it when it loads the first of
 * them. An empty page has it ready while other things are still being prepared for the real one.
 */
export async function warmFrame(browser: Target, frame: ShellFrame): Promise<ShellFrame> {
  const { target } = frame;
  const stopAnswering = target.on('Fetch.requestPaused', ({ requestId }) => {
    target.send('Fetch.fulfillRequest', { requestId, responseCode: 200 }).catch(() => undefined); // The frame has gone.
  });
  let stopWaiting = () => undefined as unknown;
  const shown = new Promise<void>((resolve, reject) => {
    const ends = [
      browser.on('Target.targetInfoChanged', ({ targetInfo: { targetId, url } }) => {
        if (targetId === target.id && url === EMPTY_PAGE) resolve();
      }),
      target.onGone(() => reject(new TargetGone('The window closed while it opened'))),
    ];
    stopWaiting = () => ends.map((end) => end());
  });
  try {
    await Promise.all([
      target.send('Fetch.enable', { patterns: [{ urlPattern: EMPTY_PAGE }] }),
      target.send('Page.navigate', { url: EMPTY_PAGE }),
      shown,
    ]);
    return frame;
  } finally {
    stopAnswering();
    stopWaiting();
  }
}
