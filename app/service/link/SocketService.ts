import { hostname } from 'node:os';
import { io, type Socket } from 'socket.io-client';
import { runtime } from '../../node/runtime.ts';
import { messageOf } from '../../shared/errors.ts';
import { config } from '../../shared/mediator/Config.ts';
import type { IdentityRecord, PeerMessage, Responds } from '../../shared/mediator/events.ts';
import messageTypes from '../../shared/message_types.json' with { type: 'json' };
import { getBuildInfo } from '../base/buildInfo.ts';
import { Service, type ServiceContext } from '../base/Service.ts';
import { authLog, shortId } from './authLog.ts';
import { abandonAttempt, hangUp, messageFrom } from './peer.ts';

const KNOWN_TYPES = new Set<unknown>(Object.values(messageTypes).flatMap((group) => Object.values(group)));

type Identity = Partial<Pick<IdentityRecord, 'qk_id' | 'hostname' | 'token' | 'token_expires_at'>>;

/**
 * The one link to the web service. Messages that are handed over while it is down wait and go out, in order, with the
 * token that holds then. What was written into a line that was dead already is lost: the web service confirms nothing.
 */
export class SocketService
  extends Service
  implements Responds<'SocketClientToServer' | 'SocketSend' | 'SocketConnect'>
{
  /** Messages that wait for the link, oldest first. */
  readonly queue: PeerMessage[] = [];
  /** The link's own copy: it has to notice every change of the token. */
  identity: Identity = {};

  readonly #url = config.remoteWsUrl;
  #socket: Socket | null = null;
  #pings: NodeJS.Timeout | undefined;
  #comeBack: NodeJS.Timeout | undefined;
  #wasConnected = false;

  constructor(ctx: ServiceContext) {
    super(ctx);
    if (!config.MESSAGE_TYPES) config.setMessageTypes(messageTypes);
  }

  override async start(): Promise<void> {
    this.connect();
  }

  override async stop(): Promise<void> {
    clearInterval(this.#pings);
    clearTimeout(this.#comeBack);
    if (this.#socket) hangUp(this.#socket);
    this.#socket = null;
  }

  get connected(): boolean {
    return this.#socket?.connected ?? false;
  }

  /** Does nothing while the link is up or on its way. */
  connect(): void {
    clearTimeout(this.#comeBack);
    if (!this.#url) this.logger.warn('[SocketService] No remoteWsUrl configured.');
    else if (!this.#socket) this.#socket = this.#open(this.#url);
    else if (!this.#socket.active) this.#socket.connect();
  }

  send(message: PeerMessage | null | undefined): void {
    if (!message) return;
    if (this.connected) this.#emit(message);
    else this.queue.push(message);
  }

  sendCommon(action: string, fields: Readonly<Record<string, unknown>> = {}): void {
    this.send({ type: 'QK.COMMON', action, ...fields });
  }

  respondToSocketClientToServer(message: PeerMessage): void {
    this.send(message);
  }

  respondToSocketSend(data: { payload?: PeerMessage } | PeerMessage): void {
    this.send((data?.payload ?? data) as PeerMessage);
  }

  respondToSocketConnect(): void {
    this.connect();
  }

  #open(url: string): Socket {
    const socket = io(url, { transports: ['websocket'], query: { role: 'qk' } });
    socket.on('connect', () => void this.#introduce(socket));
    socket.on('server:to:qk', (message) => this.#receive(messageFrom(message)));
    socket.on('connect_error', (error) => {
      abandonAttempt(socket);
      this.mediator.notification('SocketError', { error: messageOf(error) });
      this.#comeBackTo(socket);
    });
    socket.on('disconnect', () => {
      clearInterval(this.#pings);
      this.mediator.notification('SocketDisconnect', { url });
      this.#comeBackTo(socket);
    });
    return socket;
  }

  /** The client library comes back by itself after a broken line, but not when the web service has sent it away. */
  #comeBackTo(socket: Socket): void {
    clearTimeout(this.#comeBack);
    if (!socket.active) this.#comeBack = setTimeout(() => this.connect(), config.remoteReconnectMs);
  }

  /** What has waited goes out first; who speaks here follows as soon as the identity is known. */
  async #introduce(socket: Socket): Promise<void> {
    const { id } = socket;
    clearInterval(this.#pings);
    this.#pings = setInterval(() => {
      if (this.connected) socket.emit('ping', { ts: Date.now() });
    }, config.remotePingIntervalMs);
    while (this.connected && this.queue.length > 0) this.#emit(this.queue.shift()!);

    const identity = await this.#loadIdentity();
    if (socket.id !== id) return; // The line broke meanwhile; the next connection introduces itself.
    const { token, token_expires_at = null, qk_id = null } = identity;
    authLog('socket_connect', { qk_id: shortId(qk_id), has_token: Boolean(token), reconnect: this.#wasConnected });
    this.send({
      type: 'QK.IDENTITY',
      payload: {
        qk_id,
        hostname: identity.hostname || hostname() || null,
        app_version: runtime().version,
        platform: process.platform,
        arch: process.arch,
        build: getBuildInfo(),
      },
    });
    if (token) this.send({ type: 'CLIENT.TOKEN', token, token_expires_at, qk_id });

    this.mediator.notification('SocketConnect', { url: this.#url });
    if (this.#wasConnected) this.mediator.notification('SocketReconnect', { url: this.#url });
    this.#wasConnected = true;
  }

  async #loadIdentity(): Promise<Identity> {
    try {
      this.identity = { ...(await this.mediator.request('GetQkIdentity')) };
      return this.identity;
    } catch (error) {
      this.logger.warn(`[SocketService] Failed to load identity: ${messageOf(error)}`);
      return {};
    }
  }

  #emit(message: PeerMessage): void {
    try {
      this.#socket?.emit('qk:to:server', this.#signed(message));
    } catch (error) {
      this.logger.warn(`[SocketService] send failed: ${messageOf(error)}`);
    }
  }

  /** The web service drops what comes without the current token. A message with a token of its own stays as it is. */
  #signed(message: PeerMessage): PeerMessage {
    if (!message.type) return message;
    const { token, qk_id } = this.identity;
    const signature = message['token'] ? {} : { ...(token && { token }), ...(qk_id && { qk_id }) };
    return { ...message, ...signature, app_version: message['app_version'] || runtime().version };
  }

  #receive(message: PeerMessage): void {
    this.#followToken(message);
    this.#raise(message.type, message);
    if (message.type === 'SERVER.COMMON_RESULT') {
      this.#raise((message['data'] as PeerMessage | undefined)?.type, message);
      this.mediator.notification('CommonReceived', message);
    }
    this.mediator.notification('SocketMessage', message);
  }

  /** Only what the web service has to say here: its word must not raise any other event of the application. */
  #raise(type: string | undefined, message: PeerMessage): void {
    if (type === 'raw' || KNOWN_TYPES.has(type)) this.mediator.notificationFromOutside(type!, message);
  }

  #followToken(message: PeerMessage): void {
    const { type, token, token_expires_at = null } = message as PeerMessage & Identity;
    const { token: before } = this.identity;
    if (type === 'SERVER.TOKEN') this.identity = { ...this.identity, token: token || '', token_expires_at };
    const isConfirmed =
      type === 'SERVER.CLIENT_STATUS' || (type === 'SERVER.TOKEN_VALID' && message['valid'] !== false);
    if (!isConfirmed || typeof token !== 'string' || !token) return;
    const { qk_id } = (type === 'SERVER.CLIENT_STATUS' && (message['identity'] as Identity | undefined)) || {};
    this.identity = { ...this.identity, token, token_expires_at, ...(qk_id && { qk_id }) };
    if (token !== before) authLog('socket_token', { from: type, had_token: Boolean(before) });
  }
}
