import { randomUUID } from 'node:crypto';
import { hostname } from 'node:os';
import { join } from 'node:path';
import { runtime } from '../../node/runtime.ts';
import { messageOf } from '../../shared/errors.ts';
import { config } from '../../shared/mediator/Config.ts';
import type { IdentityRecord, PeerMessage, Responds } from '../../shared/mediator/events.ts';
import { SerialQueue } from '../../shared/serial.ts';
import { answerWithin } from '../../shared/timeLimit.ts';
import { Service } from '../base/Service.ts';
import { postRecord } from '../intake/webRequest.ts';
import { authLog, shortId } from './authLog.ts';
import { readIdentity, writeIdentity } from './identityFile.ts';

const REGISTRATION_LIMIT_MS = 30_000;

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

/**
 * Who this installation is for the web service: an id made once, and the token that the web service gives it. Hands
 * on what the web service says of logins, too.
 */
export class QKIdentityService
  extends Service
  implements
    Responds<'GetQkIdentity' | 'RefreshQkIdentity' | 'ServerToTokenValid' | 'ServerToClientStatus' | 'SocketMessage'>
{
  /** None until it was read. Every change makes a new record. */
  identity: IdentityRecord | null = null;
  onAuthComplete: ((completion: LoginCompletion) => void) | null = null;
  onAuthInitAck: ((acknowledgement: LoginAcknowledgement) => void) | null = null;

  readonly #file = join(runtime().userDataDir, 'qk_identity.json');
  /** Changes of the record, one after another. */
  readonly #changes = new SerialQueue();
  readonly #registrations = new SerialQueue();
  #isRegistered = false;

  override async start(): Promise<void> {
    this.#isRegistered = false;
    try {
      await this.ensureIdentity();
    } catch (error) {
      // The next who asks for it tries again.
      this.logger.warn(`[QKIdentityService] No identity yet: ${messageOf(error)}`);
    }
  }

  async ensureIdentity(): Promise<IdentityRecord> {
    return this.identity ?? this.#changes.run(() => this.#held());
  }

  /** Tells the record when and on which computer it was used last. */
  refreshIdentity(seed?: IdentityRecord): Promise<IdentityRecord> {
    return this.#changes.run(async () => this.#refresh(seed ?? (await readIdentity(this.#file)) ?? newIdentity()));
  }

  respondToGetQkIdentity(): Promise<IdentityRecord> {
    return this.ensureIdentity();
  }

  respondToRefreshQkIdentity(): Promise<IdentityRecord> {
    return this.refreshIdentity();
  }

  respondToServerToTokenValid(message: PeerMessage): Promise<void> {
    return this.handleServerToToken(message);
  }

  respondToServerToClientStatus(message: PeerMessage): Promise<void> {
    return this.handleServerToToken(message);
  }

  async handleServerToToken(message: PeerMessage): Promise<void> {
    const isValid = message['valid'] !== false;
    const record = await this.#changes.run(async () => {
      const before = await this.#held();
      const after = await this.#keep({
        ...before,
        ...identityIn(message),
        token: isValid ? textOf(message['token']) : '',
        token_expires_at: isValid ? (message['token_expires_at'] ?? null) : null,
        last_seen_at: now(),
      });
      authLog('identity_token', {
        from: message.type,
        valid: isValid,
        has_token: Boolean(after.token),
        changed: (before.token ?? '') !== after.token,
      });
      return after;
    });
    void this.registerPublicIp(record);
    if (!isValid) await this.#introduceAgain();
  }

  /**
   * Tells the web service the shop's address on the internet, once a run. On a first start it knows the id only after
   * the link's hello, so this waits for a token message; the next one tries again what has failed.
   */
  registerPublicIp({ qk_id }: IdentityRecord): Promise<void> {
    return this.#registrations.run(async () => {
      if (this.#isRegistered || !qk_id) return;
      try {
        const { ok, text } = await answerWithin(REGISTRATION_LIMIT_MS, postRecord(config.bridgeConnectUrl, { qk_id }));
        this.#isRegistered = ok && JSON.parse(text)?.success === true;
      } catch {
        // Tried again with the next token message.
      }
    });
  }

  respondToSocketMessage(message: PeerMessage): void {
    if (message.type !== 'SERVER.COMMON_RESULT') return;
    const data = (message['data'] ?? {}) as Readonly<Record<string, unknown>>;
    const qkId = (message['qk_id'] || null) as string | null;
    if (data['type'] === 'COMMON.AUTH_COMPLETE') {
      const { user = null, redirectUrl = null, companyId = '' } = data as LoginCompletion;
      this.#handOn(() => this.onAuthComplete?.({ state: message['state'], user, redirectUrl, companyId, qkId }));
    }
    if (message['action'] === 'auth_init') {
      const ok = message['ok'] === true || data['ok'] === true;
      this.#handOn(() => this.onAuthInitAck?.({ qkId: (data['qk_id'] as string) || qkId, ok }));
    }
  }

  #handOn(tell: () => void): void {
    try {
      tell();
    } catch (error) {
      this.logger.warn(`[QKIdentityService] A login could not be handed on: ${messageOf(error)}`);
    }
  }

  /** The record in hand, else the file's, else a new one. Only within `#changes`. */
  async #held(): Promise<IdentityRecord> {
    if (this.identity) return this.identity;
    const known = await readIdentity(this.#file);
    if (!known) {
      const made = await this.#keep(newIdentity());
      authLog('identity_new', { qk_id: shortId(made.qk_id) });
      return made;
    }
    this.identity = known;
    authLog('identity_load', { qk_id: shortId(known.qk_id), has_token: Boolean(known.token) });
    return this.#refresh(known);
  }

  #refresh(record: IdentityRecord): Promise<IdentityRecord> {
    return this.#keep({ ...record, last_seen_at: now(), hostname: hostname() });
  }

  async #keep(record: IdentityRecord): Promise<IdentityRecord> {
    const isKnown = this.identity?.qk_id === record.qk_id;
    try {
      await writeIdentity(this.#file, record);
    } catch (error) {
      // A full disk must not cut the shop off from its orders. Only an id that the next start would not know can't be used.
      if (!isKnown) throw error;
      this.logger.warn(`[QKIdentityService] The identity could not be saved: ${messageOf(error)}`);
    }
    this.identity = record;
    return record;
  }

  /** The web service has declared the token invalid: it gives another one to whoever introduces himself. */
  async #introduceAgain(): Promise<void> {
    const { qk_id } = await this.#changes.run(async () => this.#refresh(await this.#held()));
    const { platform, arch } = process;
    this.mediator.notification('SocketClientToServer', {
      type: 'QK.IDENTITY',
      payload: { qk_id, app_version: runtime().version, platform, arch },
    });
  }
}

function newIdentity(): IdentityRecord {
  return {
    qk_id: randomUUID().replaceAll('-', ''),
    created_at: now(),
    last_seen_at: now(),
    hostname: hostname(),
    platform: process.platform,
    arch: process.arch,
  };
}

/** What the web service knows of this installation; an empty id says nothing. */
function identityIn({ identity }: PeerMessage): Partial<IdentityRecord> {
  if (typeof identity !== 'object' || identity === null) return {};
  const { qk_id, ...fields } = identity as Partial<IdentityRecord>;
  return { ...fields, ...(textOf(qk_id) && { qk_id }) };
}

function textOf(value: unknown): string {
  return typeof value === 'string' ? value : '';
}

function now(): string {
  return new Date().toISOString();
}
