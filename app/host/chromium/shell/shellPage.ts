import { APP_ORIGIN } from '../../../shared/address.ts';

/**
 * The shell page: an isolated web app that shows nothing of its own. Every page of the application, embedded
 * views included, is a controlled frame in it, which gives each its own process and cookie store.
 */

const NAME = 'Moxtrel Bridge';
const BACKGROUND = '#111111';

export const shellManifest = JSON.stringify({
  name: NAME,
  short_name: NAME,
  version: '1.0.0',
  id: '/',
  scope: '/',
  start_url: '/',
  display: 'standalone',
  isolated_storage: true,
  background_color: BACKGROUND,
  theme_color: BACKGROUND,
  launch_handler: { client_mode: 'navigate-new' },
  permissions_policy: {
    'controlled-frame': ['self'],
    'cross-origin-isolated': ['self'],
    'window-management': ['self'],
  },
  icons: [{ src: '/icon.png', sizes: '256x256', type: 'image/png', purpose: 'any' }],
});

export const shellDocument = `<!doctype html>
<meta charset="utf-8">
<title>${NAME}</title>
<style>
  html, body { margin: 0; height: 100%; overflow: hidden; background: ${BACKGROUND}; }
  controlledframe { position: absolute; border: 0; inset: 0; width: 100%; height: 100%; }
  /* A frame off the screen would stop painting; one that can't be seen goes on. */
  controlledframe.hidden { opacity: 0; z-index: -1 !important; pointer-events: none; }
  dialog { max-width: 28em; border: 1px solid #3a3a3a; border-radius: 8px; padding: 20px; background: #1c1c1c;
    color: #f2f2f2; font: 14px/1.5 system-ui, sans-serif; white-space: pre-wrap; overflow-wrap: anywhere; }
  dialog::backdrop { background: rgb(0 0 0 / 50%); }
  dialog h1 { margin: 0 0 8px; color: #a0a0a0; font: inherit; font-size: 12px; }
  dialog p { margin: 0 0 20px; }
  dialog form { display: flex; flex-direction: row-reverse; gap: 8px; }
  dialog button { min-width: 80px; padding: 6px 14px; border: 0; border-radius: 6px; background: #333; color: inherit;
    font: inherit; }
  dialog button[value=ok] { background: #3d7eff; }
</style>
<script src="/shell.js"></script>
`;

/** What the host calls in the shell page, and what the shell page tells it through `toHost`. */
export const shellScript = `'use strict';
const frames = new Map();
/** What a frame's page is asking. */
const dialogs = new Map();
/** Its page can't be answered any more. */
const GONE = 'gone';
/** The frame that fills the window; it has the keys whenever no view has them. */
let mainFrame = null;
// Not to read the clipboard: the browser would ask the user, and nobody could.
const ALLOWED = ['download', 'fullscreen', 'clipboardSanitizedWrite'];
const tell = (kind, detail) => globalThis.toHost?.(JSON.stringify({ kind, ...detail }));

const shell = {
  add(id, partition) {
    const frame = document.createElement('controlledframe');
    frame.partition = partition;
    frame.src = 'about:blank';
    frame.className = 'hidden';
    frame.addEventListener('newwindow', (event) => {
      event.preventDefault();
      event.window.discard();
      tell('newWindow', { id, address: event.targetUrl });
    });
    frame.addEventListener('permissionrequest', (event) => {
      // The host learns of a download once it has begun, and cancels it then.
      if (ALLOWED.includes(event.permission)) event.request.allow();
      else event.request.deny();
    });
    frame.addEventListener('dialog', (event) => {
      event.preventDefault();
      // Nobody would know why the window stands still.
      if (frame.classList.contains('hidden')) event.dialog.cancel();
      else showDialog(frame, event);
    });
    // What a page has asked ends with it. Unanswered it would hold up the next page.
    frame.addEventListener('loadstart', ({ isTopLevel }) => isTopLevel && dialogs.get(frame)?.close());
    frame.addEventListener('loadcommit', ({ isTopLevel }) => isTopLevel && dialogs.get(frame)?.close(GONE));
    frame.addEventListener('exit', () => dialogs.get(frame)?.close(GONE));
    frames.set(id, frame);
    document.body.append(frame);
  },
  /** Without bounds the frame fills the window. */
  place(id, bounds) {
    const { style } = frames.get(id);
    style.zIndex = bounds ? 1 : 0;
    style.left = (bounds?.x ?? 0) + 'px';
    style.top = (bounds?.y ?? 0) + 'px';
    style.width = bounds ? bounds.width + 'px' : '100%';
    style.height = bounds ? bounds.height + 'px' : '100%';
  },
  show(id, visible) {
    const frame = frames.get(id);
    if (visible) mainFrame ??= frame;
    frame.classList.toggle('hidden', !visible);
    if (!visible) dialogs.get(frame)?.close();
    if (frame === mainFrame || (!visible && document.activeElement === frame)) mainFrame?.focus();
  },
  reload(id) {
    frames.get(id).reload();
  },
  remove(id) {
    const frame = frames.get(id);
    dialogs.get(frame)?.close(GONE);
    frame?.remove();
    frames.delete(id);
  },
  setTitle(title) {
    document.title = title;
  },
  /** Work areas of the screens, the window's own first. */
  async screens() {
    const area = ({ availLeft = 0, availTop = 0, availWidth, availHeight }) =>
      ({ x: availLeft, y: availTop, width: availWidth, height: availHeight });
    try {
      const { screens, currentScreen } = await getScreenDetails();
      return [currentScreen, ...screens.filter((other) => other !== currentScreen)].map(area);
    } catch {
      return [area(screen)];
    }
  },
  state() {
    return { width: innerWidth, height: innerHeight };
  },
};

function nameOf(url) {
  if (!URL.canParse(url)) return url;
  const { origin, host, protocol } = new URL(url);
  return origin === '${APP_ORIGIN}' ? '${NAME}' : host || protocol;
}

/** What a page says or asks with alert() or confirm(), under its name. The page stands still until it is answered. */
function showDialog(frame, { url, messageType, messageText, dialog: answer }) {
  const box = document.createElement('dialog');
  const name = document.createElement('h1');
  const message = document.createElement('p');
  const buttons = document.createElement('form');
  const [ok, cancel] = { ko: ['확인', '취소'], ja: ['OK', 'キャンセル'] }[navigator.language.slice(0, 2)] ?? ['OK', 'Cancel'];
  const button = (label, value) => Object.assign(document.createElement('button'), { textContent: label, value });
  name.textContent = nameOf(url);
  message.textContent = messageText;
  buttons.method = 'dialog';
  buttons.append(button(ok, 'ok'));
  if (messageType !== 'alert') buttons.append(button(cancel, ''));
  box.append(name, message, buttons);
  box.addEventListener('close', () => {
    dialogs.delete(frame);
    box.remove();
    if (box.returnValue === 'ok') answer.ok('');
    else if (box.returnValue !== GONE) answer.cancel();
  });
  dialogs.set(frame, box);
  document.body.append(box);
  box.showModal();
}

const tellState = () => tell('state', shell.state());
addEventListener('resize', tellState);
addEventListener('focus', () => {
  if (document.activeElement === document.body) mainFrame?.focus();
});
// The browser tells of no change of the window's place.
let place = [screenX, screenY].join();
setInterval(() => {
  const now = [screenX, screenY].join();
  if (now !== place) tellState();
  place = now;
}, 1000);
`;
