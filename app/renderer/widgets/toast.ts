import { build, html } from './markup.ts';

const FADE_MS = 300;
let shown: HTMLElement | null = null;

/** One line at the foot of the window that goes by itself. A new one takes the place of the one still shown. */
export function showToast(message: string, kind: 'success' | 'error' = 'success', ms = 2500): HTMLElement {
  shown?.remove();
  const toast = build(
    html`<div class="toast ${kind === 'error' && 'error'}" role="status" style="opacity: 0">${message}</div>`,
  );
  shown = toast;
  document.body.append(toast);
  requestAnimationFrame(() => {
    toast.style.opacity = '1';
  });
  setTimeout(() => {
    toast.style.opacity = '0';
    setTimeout(() => toast.remove(), FADE_MS);
  }, ms);
  return toast;
}
