import { MOST_COPIES } from '../../shared/nest/mostCopies.ts';

/** The whole number that a text begins with; none when there is none. */
export function wholeNumber(text: string): number | undefined {
  const number = Number.parseInt(text, 10);
  return Number.isNaN(number) ? undefined : number;
}

/**
 * A quantity field: every number from its minimum on counts at once, anything else only when the user leaves the field,
 * and then as the minimum. More than the most copies count as those. A click in the field is no click on its row.
 */
export function bindQuantity(field: HTMLInputElement, onQuantity: (quantity: number) => void): void {
  const least = Number(field.min);
  field.addEventListener('click', (event) => event.stopPropagation());
  field.addEventListener('input', () => {
    const quantity = wholeNumber(field.value);
    if (quantity !== undefined && quantity >= least) onQuantity(Math.min(quantity, MOST_COPIES));
  });
  field.addEventListener('blur', () => {
    const quantity = wholeNumber(field.value) ?? -1;
    if (quantity > MOST_COPIES) field.value = String(MOST_COPIES);
    if (quantity >= least) return;
    field.value = String(least);
    onQuantity(least);
  });
}
