import type { Outcome } from './outcome.ts';

export interface DeviceChannels {
  /** Base64 of the Ed25519 signature of the text. */
  'device:signNonce': (nonce: string) => string;
  /** SPKI PEM text. */
  'device:getPublicKey': () => string;
}

/** The user as the web service describes them. */
export type UserRecord = Readonly<Record<string, unknown>>;

export type LoginFailure =
  | 'socket_not_connected'
  | 'qk_id_unavailable'
  | 'token_missing'
  | 'auth_init_failed'
  | 'auth_init_unconfirmed'
  | 'open_timeout'
  | 'open_failed';

export interface LoginChannels {
  /** Answers when the login page is open in the browser; `qk:auth:complete` follows when the user has logged in. */
  'qk:auth:loginAdmin': () => { ok: true; state: string } | { ok: false; error: LoginFailure };
  'qk:auth:getCached': () => { user: UserRecord | null };
  'qk:auth:logout': () => Outcome;
  'qk:account:getInfo': () => { email: string | null; hostname: string | null; qkId: string | null };
}

export interface LoginPushes {
  /** `sessionSaved` is null when the completion named no user, and false when the login holds for this run only. */
  'qk:auth:complete': { user: UserRecord | null; redirectUrl: string | null; sessionSaved: boolean | null };
}
