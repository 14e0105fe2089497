/**
 * Whoever clicks into a number wants to type another one: the click selects what stands there. The next click puts the
 * cursor between the digits, and pulling the mouse selects some of them, as in every field.
 */
export function selectNumbersOnClick(): void {
  /** The field whose number was selected by a click, or is being typed: in it, a click is about single digits. */
  let inWork: EventTarget | null = null;
  const listen = <Type extends keyof DocumentEventMap>(type: Type, react: (event: DocumentEventMap[Type]) => void) =>
    document.addEventListener(type, react, true); // Some fields keep their clicks to themselves.

  listen('pointerdown', ({ target, button, shiftKey }) => {
    const isSelecting = button === 0 && !shiftKey && target === document.activeElement && isNumber(target);
    if (isSelecting) getSelection()?.removeAllRanges(); // The mouse would pull away what is selected as a whole.
  });
  listen('click', ({ target }) => {
    if (!isNumber(target) || target === inWork) return;
    inWork = target;
    if (String(getSelection()) === '') target.select();
  });
  listen('input', ({ target }) => {
    inWork = target;
  });
  for (const end of ['change', 'focusout'] as const) {
    listen(end, () => {
      inWork = null;
    });
  }
}

function isNumber(target: EventTarget | null): target is HTMLInputElement {
  return target instanceof HTMLInputElement && target.type === 'number';
}
