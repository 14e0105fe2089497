/*
 * Brings the chip in the header in line with a ChipView. Its inner elements are built at the first
 * view that isn't null and kept from then on; later calls change classes, titles and texts in
 * place.
 */
import { t } from '../../../../i18nRenderer.ts';
import { html } from '../../../../widgets/markup.ts';
import type { ChipView } from './chipView.ts';

/** Null: there is nothing to say. */
export function drawChip(chip: HTMLElement, view: ChipView | null): void {
  chip.hidden = view === null;
  if (!view) return;
  if (chip.childElementCount === 0) {
    chip.innerHTML =
      html`<i></i><span class="texts"><span class="said"></span><span class="partial"></span><span class="outline"><i class="ring"></i><span class="cut"></span></span></span>`.text;
    chip.ariaLive = 'polite';
  }
  const { cls, label, partial, outline, mode } = view;
  for (const state of ['running', 'done', 'alert']) chip.classList.toggle(state, state === cls);
  // Its text changes all the time: a width of its own keeps the header calm.
  chip.classList.toggle('steady', cls === 'running' && mode === 'batch');
  chip.classList.toggle('wide', Boolean(partial || outline));
  chip.title = t(mode === 'outline' ? 'intakeJobs.chip.outlineTitle' : 'intakeJobs.chip.title');
  // A narrow window may cut the texts.
  chip.querySelector<HTMLElement>('.texts')!.title = [label, partial, outline, chip.title].filter(Boolean).join('\n');
  // Finds the mark at the front, the first "i" in the chip, and not the ring inside the outline
  // part.
  chip.querySelector('i')!.className = { running: 'ring', done: 'dot done', alert: 'dot stop' }[cls];
  write(chip.querySelector('.said')!, label);
  write(chip.querySelector('.partial')!, partial);
  write(chip.querySelector('.outline')!, outline);
}

/**
 * The outline part keeps its text in an inner span, so that writing doesn't wipe out the ring
 * beside it. An unchanged text is not assigned again, which would replace the text node inside a
 * live region.
 */
function write(place: HTMLElement, text: string): void {
  const line = place.querySelector('span') ?? place;
  place.hidden = text === '';
  if (line.textContent !== text) line.textContent = text;
}
