/** The whole number that a text begins with; none when there is none. */
export function wholeNumber(text: string): number | undefined {
  const number = Number.parseInt(text, 10);
  return Number.isNaN(number) ? undefined : number;
}

/**
 * A quantity field: every number above 0 counts at once, anything else only when the user leaves the field, and then
 * as 1. A click in the field is no click on its row.
 */
export function bindQuantity(field: HTMLInputElement, onQuantity: (quantity: number) => void): void {
  field.addEventListener('click', (event) => event.stopPropagation());
  field.addEventListener('input', () => {
    const quantity = wholeNumber(field.value) ?? 0;
    if (quantity > 0) onQuantity(quantity);
  });
  field.addEventListener('blur', () => {
    if ((wholeNumber(field.value) ?? 0) > 0) return;
    field.value = '1';
    onQuantity(1);
  });
}
