import { t } from '../i18nRenderer.ts';
import { build, html, type Markup } from './markup.ts';

const FADE_MS = 300;
let shown: HTMLElement | null = null;

/** One line at the foot of the window that goes by itself. A new one takes the place of the one still shown. */
export function showToast(message: string, kind: 'success' | 'error' = 'success', ms = 2500): HTMLElement {
  const toast = place(html`<div class="toast ${kind === 'error' && 'error'}" role="status">${message}</div>`);
  setTimeout(() => {
    toast.style.opacity = '0';
    setTimeout(() => toast.remove(), FADE_MS);
  }, ms);
  return toast;
}

/** For what the user must not miss: it stays until it is closed, or another one takes its place. */
export function showLastingToast(message: string): void {
  const close = html`<button type="button" class="icon-btn sm sign ic-close" title="${t('common.close')}" aria-label="${t('common.close')}">✕</button>`;
  const toast = place(html`<div class="toast error" role="alert"><span>${message}</span>${close}</div>`);
  toast.querySelector('button')!.addEventListener('click', () => toast.remove());
}

/** What came of an action, at the corner of the window: it says more than a toast, and lies on no list. */
export function showNotice(message: string, ms = 3500): void {
  const notice = build(html`<div class="notice" role="status">${message}</div>`);
  document.body.append(notice);
  setTimeout(() => notice.remove(), ms);
}

function place(markup: Markup): HTMLElement {
  shown?.remove();
  const toast = build(markup);
  shown = toast;
  toast.style.opacity = '0';
  document.body.append(toast);
  requestAnimationFrame(() => {
    toast.style.opacity = '1';
  });
  return toast;
}
