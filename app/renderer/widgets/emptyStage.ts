import { Markup } from './markup.ts';

/** Where a preview will be: the product's sign, for dark ground. */
export const emptyStage = new Markup(
  `<div class="stage"><svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 32 32" class="logo" aria-hidden="true"><path fill="#ededed" d="M4 5h24a2 2 0 0 1 2 2v20h-3v-8.25a4.75 4.75 0 0 0-9.5 0V27h-3v-8.25a4.75 4.75 0 0 0-9.5 0V27H2V7a2 2 0 0 1 2-2z"/><path class="logo-part" fill="#3d7eff" d="M19 27v-8.25a3.25 3.25 0 0 1 6.5 0V27z"/></svg></div>`,
);
