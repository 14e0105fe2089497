import type { Notifications } from '../../../../shared/mediator/events.ts';
import { t } from '../../../i18nRenderer.ts';
import { build, html } from '../../../widgets/markup.ts';
import { onceSeenFor } from '../../../widgets/toast.ts';

const ID = 'r2DownloadPopup';
const SHOWN_AFTER_END_MS = 2500;
const SLIDE_MS = 300;

/** Tells in a corner of the window how far the files of web orders have come that are fetched at the start. */
export function showDownloadProgress({ current, total, status }: Notifications['R2DownloadProgress']): void {
  if (!total) return;
  const isComplete = status === 'complete';
  const toast = document.getElementById(ID) ?? (isComplete ? null : addToast());
  if (!toast) return;
  const percent = Math.round((current / total) * 100);
  const text = t(isComplete ? 'download.complete' : 'download.progress', { current, total });
  const line = toast.querySelector('span')!;
  line.textContent = text;
  toast.querySelector<HTMLElement>('.bar > i')!.style.width = `${percent}%`;
  if (!isComplete) return;
  onceSeenFor(SHOWN_AFTER_END_MS, () => {
    if (line.textContent === text) removeToast(toast); // Else the next download has begun.
  });
}

function addToast(): HTMLElement {
  const toast = build(html`
    <div class="toast download" id="${ID}" role="status">
      <i class="ic ic-import"></i><div><span></span><div class="bar"><i></i></div></div>
    </div>`);
  document.body.append(toast);
  setTimeout(() => toast.classList.add('show'), 10); // It slides in from outside the window.
  return toast;
}

function removeToast(toast: HTMLElement): void {
  toast.classList.remove('show');
  setTimeout(() => toast.remove(), SLIDE_MS);
}
