/**
 * The shell page: an isolated web app that shows nothing of its own. Every page of the application, embedded
 * views included, is a controlled frame in it, which gives each its own process and cookie store.
 */

const BACKGROUND = '#111111';

export const shellManifest = JSON.stringify({
  name: 'Moxtrel Bridge',
  short_name: 'Moxtrel Bridge',
  version: '1.0.0',
  id: '/',
  scope: '/',
  start_url: '/',
  display: 'standalone',
  isolated_storage: true,
  background_color: BACKGROUND,
  theme_color: BACKGROUND,
  launch_handler: { client_mode: 'navigate-new' },
  permissions_policy: { 'controlled-frame': ['self'], 'cross-origin-isolated': ['self'] },
  icons: [{ src: '/icon.png', sizes: '256x256', type: 'image/png', purpose: 'any' }],
});

export const shellDocument = `<!doctype html>
<meta charset="utf-8">
<title>Moxtrel Bridge</title>
<style>
  html, body { margin: 0; height: 100%; overflow: hidden; background: ${BACKGROUND}; }
  controlledframe { position: absolute; border: 0; }
  /* A frame off the screen would stop painting; one that can't be seen goes on. */
  controlledframe.hidden { opacity: 0; z-index: -1; pointer-events: none; }
</style>
<script src="/shell.js"></script>
`;

/** What the host calls in the shell page, and what the shell page tells it through \`toHost\`. */
export const shellScript = `'use strict';
const frames = new Map();
const tell = (kind, detail) => globalThis.toHost?.(JSON.stringify({ kind, ...detail }));

const shell = {
  add(id, partition) {
    const frame = document.createElement('controlledframe');
    frame.partition = partition;
    frame.src = 'about:blank';
    frames.set(id, frame);
    this.place(id, null);
    frame.addEventListener('newwindow', (event) => {
      event.preventDefault();
      event.window.discard();
      tell('newWindow', { id, address: event.targetUrl });
    });
    frame.addEventListener('permissionrequest', (event) => {
      if (event.permission === 'fullscreen') event.request.allow();
      else event.request.deny();
      if (event.permission === 'download') tell('download', { id, address: event.request.url });
    });
    document.body.append(frame);
  },
  /** Without bounds the frame fills the window; null hides it, and it goes on running. */
  place(id, bounds) {
    const frame = frames.get(id);
    frame.classList.toggle('hidden', bounds === null);
    const place = bounds ?? frame.lastPlace ?? { fill: true };
    frame.lastPlace = place;
    frame.style.cssText = place.fill
      ? 'left: 0; top: 0; width: 100%; height: 100%;'
      : 'left: ' + place.x + 'px; top: ' + place.y + 'px; width: ' + place.width + 'px; height: ' + place.height + 'px;';
    if (bounds) frame.style.zIndex = place.fill ? 0 : 1;
  },
  focus(id) {
    frames.get(id).focus();
  },
  remove(id) {
    frames.get(id)?.remove();
    frames.delete(id);
  },
  state() {
    return { width: innerWidth, height: innerHeight, focused: document.hasFocus() };
  },
};

const tellState = () => tell('state', shell.state());
addEventListener('resize', tellState);
addEventListener('focus', tellState);
addEventListener('blur', tellState);
`;
