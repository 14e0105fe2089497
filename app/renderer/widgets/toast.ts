import { type TextKey, t } from '../i18nRenderer.ts';
import { build, html, type Markup } from './markup.ts';

const FADE_MS = 300;
let shown: HTMLElement | null = null;

/** One line at the foot of the window that goes by itself. A new one takes the place of the one still shown. */
export function showToast(message: string, kind: 'success' | 'error' = 'success', ms = 2500): HTMLElement {
  return inPlaceOfShown(placeForSome(ms, message, kind));
}

/** The same, for what the application did by itself: it takes the place of earlier news of its kind alone. */
export function showNews(text: TextKey, values: Readonly<Record<string, unknown>>, ms: number): void {
  for (const earlier of document.querySelectorAll(`.toasts > [data-news="${text}"]`)) earlier.remove();
  placeForSome(ms, t(text, values), 'error').dataset['news'] = text;
}

/** For what the user must not miss: it stays until it is closed, or another one takes its place. */
export function showLastingToast(message: string): void {
  const close = html`<button type="button" class="icon-btn sm sign ic-close" title="${t('common.close')}" aria-label="${t('common.close')}">✕</button>`;
  const toast = place(html`<div class="toast error" role="alert"><span>${message}</span>${close}</div>`);
  toast.querySelector('button')!.addEventListener('click', () => toast.remove());
  inPlaceOfShown(toast);
}

/** What came of an action, at the corner of the window: it says more than a toast, and lies on no list. */
export function showNotice(message: string, ms = 3500): void {
  const notice = build(html`<div class="notice" role="status">${message}</div>`);
  document.body.append(notice);
  onceSeenFor(ms, () => notice.remove());
}

function inPlaceOfShown(toast: HTMLElement): HTMLElement {
  shown?.remove();
  shown = toast;
  return toast;
}

function placeForSome(ms: number, message: string, kind: 'success' | 'error'): HTMLElement {
  const toast = place(html`<div class="toast ${kind === 'error' && 'error'}" role="status">${message}</div>`);
  onceSeenFor(ms, () => {
    toast.style.opacity = '0';
    setTimeout(() => toast.remove(), FADE_MS);
  });
  return toast;
}

/** In a window that is minimised or covered nobody reads: the time begins when it comes into sight. */
export function onceSeenFor(ms: number, end: () => void): void {
  if (document.hidden) document.addEventListener('visibilitychange', () => onceSeenFor(ms, end), { once: true });
  else setTimeout(end, ms);
}

function place(markup: Markup): HTMLElement {
  const toast = build(markup);
  toast.style.opacity = '0';
  toastColumn().prepend(toast);
  requestAnimationFrame(() => {
    toast.style.opacity = '1';
  });
  return toast;
}

/** The latest is the first in it. */
function toastColumn(): HTMLElement {
  return document.querySelector('.toasts') ?? document.body.appendChild(build(html`<div class="toasts"></div>`));
}
