/** This computer as the web service knows it, and the steps of a login there. */

export interface IdentityRecord {
  readonly qk_id: string;
  readonly hostname?: string;
  readonly token?: string;
}

/** The web service says that a login started here has been completed in the browser. */
export interface LoginCompletion {
  readonly state?: unknown;
  readonly user?: Readonly<Record<string, unknown>> | null;
  readonly redirectUrl?: string | null;
  readonly companyId?: string;
  readonly qkId?: string | null;
}

/** The web service knows the state value of a login that is about to start. */
export interface LoginAcknowledgement {
  readonly qkId: string | null;
  readonly ok: boolean;
}
