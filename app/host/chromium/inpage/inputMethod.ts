import type { PageGlobals } from './dom.ts';

/**
 * A field that has the focus from the beginning gets no input method, and nobody could write Korean or Japanese in
 * it: it is focused again. Runs beside the page and may use nothing from outside itself.
 */
export function giveInputMethod(page: PageGlobals): void {
  page.addEventListener(
    'load',
    () => {
      const field = page.document.activeElement;
      if (!field?.autofocus) return;
      field.blur();
      field.focus();
    },
    false,
  );
}
