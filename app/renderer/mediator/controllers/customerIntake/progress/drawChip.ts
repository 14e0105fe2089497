import { t } from '../../../../i18nRenderer.ts';
import { build, html } from '../../../../widgets/markup.ts';
import type { ChipView } from './chipView.ts';

/** Null: the chip is hidden. */
export function drawChip(chip: HTMLElement, view: ChipView | null): void {
  chip.classList.toggle('hidden', view === null);
  if (!view) return;
  if (chip.childElementCount === 0) {
    const parts = html`<div><i></i><span class="cut"></span><span class="partial"></span><span class="outline"><i class="ring"></i><span class="cut"></span></span></div>`;
    chip.append(...build(parts).children);
    chip.ariaLive = 'polite';
  }
  const { cls, label, partial, outline, mode } = view;
  for (const state of ['running', 'done', 'alert']) chip.classList.toggle(state, state === cls);
  chip.classList.toggle('wide', Boolean(partial || outline));
  chip.title = t(mode === 'outline' ? 'intakeJobs.chip.outlineTitle' : 'intakeJobs.chip.title');
  const [mark, ...places] = chip.children as HTMLCollectionOf<HTMLElement>;
  mark!.className = { running: 'ring', done: 'dot done', alert: 'dot stop' }[cls];
  for (const [index, text] of [label, partial, outline].entries()) {
    const place = places[index]!;
    const line = place.querySelector('span') ?? place;
    place.hidden = text === '';
    if (line.textContent !== text) line.textContent = text;
    line.title = `${text}\n${chip.title}`; // A narrow window cuts the text.
  }
}
