import type { PageGlobals } from './dom.ts';

/**
 * The application decides where a page may go when the browser is about to ask the network. Other addresses never
 * come that far, and are held back here: those that start a program (`tel:`, `mailto:`), and on the application's
 * own pages also those that the browser answers by itself (`about:`, `blob:`). Runs beside the page, in a world that
 * the page can't reach, and may use nothing from outside itself.
 */
export function stayOnTheNetwork(page: PageGlobals, ownOrigin: string): void {
  const allowed = page.location.origin === ownOrigin ? /^https?:/ : /^(https?|about|blob|data):/;
  page.navigation.addEventListener(
    'navigate',
    (event) => {
      if (!allowed.test(event.destination?.url ?? '')) event.preventDefault();
    },
    true,
  );
}
