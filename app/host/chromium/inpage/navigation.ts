import type { PageGlobals } from './dom.ts';

/**
 * The application decides where a page may go when the browser is about to ask the network. Addresses that the
 * browser answers by itself (`about:`, `blob:`) never come that far, and are held back here. Runs in the page and
 * may use nothing from outside itself.
 */
export function stayOnTheNetwork(page: PageGlobals): void {
  page.navigation.addEventListener(
    'navigate',
    (event) => {
      if (!/^https?:/.test(event.destination?.url ?? '')) event.preventDefault();
    },
    true,
  );
}
