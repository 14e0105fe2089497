import type { PageInterface } from './pageInterface.ts';

declare global {
  /** The application, as the main window's page sees it. */
  const qk: PageInterface;
  const env: { readonly NODE_ENV: string | undefined };
  /** Filled in when the page scripts are built. */
  const process: { readonly env: { readonly NODE_ENV: string | undefined } };

  interface Window {
    readonly qk: PageInterface;
    readonly env: typeof env;
  }
}
