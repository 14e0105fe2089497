/**
 * Every channel between the pages and the application, with what travels on it.
 * Both sides take their types from here, so a misspelt channel or a wrong value does not compile.
 */

/** Requests: a page asks, the application answers. */
export interface RequestChannels {
  'app:get-version': () => string;
}

/** One-way messages of a page to the application. */
export interface OneWayChannels {
  'qk:openExternal': string;
}

/** Pushes of the application to a page. */
export interface PushChannels {
  /** An event of the main bus. */
  'mediator:event': { event: string; data: unknown };
  'i18n:languageChanged': string;
}
