/** The application itself, its updates, its event bus, and the nesting window of earlier versions. */
export interface ApplicationChannels {
  'app:get-version': () => string;
  'i18n:changeLanguage': (language: string) => { ok: true };
  'update:download': () => { success: true };
  'update:install': () => { success: true };
  'update:check': () => { success: true };
  /** Raises an event on the main bus; every window gets it back as `mediator:event`. */
  'mediator:notify': (message: { eventKey: string; payload?: unknown }) => { result: 'notified' };
  'illustrator:getStatus': () => { connected: boolean };
  'nest:relay': (message: { type: string; payload: unknown }) => { success: false; error: string };
  'nest:start': (payload?: unknown) => never;
  'nest:openWindow': (payload?: unknown) => never;
  'nest:closeWindow': () => { success: true };
}

export interface ApplicationMessages {
  'qk:openExternal': string;
  'nest:progress': unknown;
  'nest:complete': unknown;
  'nest:error': unknown;
}

export interface ApplicationPushes {
  /** An event of the main bus. */
  'mediator:event': { event: string; data: unknown };
  'i18n:languageChanged': string;
  'nest:progress': unknown;
  'nest:complete': unknown;
  'nest:error': unknown;
}
