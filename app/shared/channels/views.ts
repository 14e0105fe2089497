/** Where the manager view starts and how much stays free below it, in px of the window's content. */
export interface ManagerInsets {
  x?: number;
  y?: number;
  bottom?: number;
}

export interface ViewMessages {
  'qk:manager:open': ManagerInsets | undefined;
  'qk:manager:close': undefined;
  'qk:manager:hide': undefined;
  'qk:manager:show': undefined;
  /** Space kept free below the manager view. */
  'qk:manager:inset': number;
  /** Files are being dragged over the manager page. */
  'qk:manager:file-drag': undefined;
  'qk:admin:open': undefined;
  'qk:admin:close': undefined;
  'qk:admin:toggle': undefined;
  /** A page message of the admin pages, checked by their page interface script. */
  'admin:postMessage': { origin: string; data: { type: string; [field: string]: unknown } };
  /** The manager page can show the direct-intake tab, or can't after all. */
  'qk:direct:announce': undefined;
  'qk:direct:withdraw': undefined;
}

/** A cookie without its value. */
export interface CookieFacts {
  name: string;
  domain: string;
  path: string;
  secure: boolean;
  httpOnly: boolean;
  expirationDate?: number;
  sameSite: string;
}

export interface AdminChannels {
  'admin:getNonce': () => string | null;
  'admin:getCookies': () => CookieFacts[];
}
