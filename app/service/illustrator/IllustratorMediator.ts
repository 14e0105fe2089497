import { io, type Socket } from 'socket.io-client';
import cepMessageTypes from '../../shared/constants/cepMessageTypes.json' with { type: 'json' };
import { messageOf } from '../../shared/errors.ts';
import { config } from '../../shared/mediator/Config.ts';
import type { Payload, PeerMessage, Responds } from '../../shared/mediator/events.ts';
import type { DeliveredNesting } from '../../shared/nest/nestingResult.ts';
import type { NestingOptionsRecord } from '../../shared/settingsRecords.ts';
import { Service } from '../base/Service.ts';
import { serviceRegistry } from '../base/ServiceRegistry.ts';
import { hangUp, messageFrom } from '../link/peer.ts';
import {
  nestResult,
  preprocessOrder,
  stickerCutPayload,
  stickerNestResult,
  stickerSheetFile,
} from './pluginMessages.ts';

const CONNECTION_LIMIT_MS = 5000;

const { _socket_events: channels, ...messageTypes } = cepMessageTypes;
type SheetSettings =
  'nesting_options' | 'sticker_nesting_options' | 'sticker_sheet_nesting_options' | 'preprocess_options';

/** The older channel `serverToClient` knows none of these. */
const EVENT_KEYS = config.EVENTS.ILLUSTRATOR.CEP_INCOMING;

/**
 * The link to our plug-in in Illustrator. It opens finished sheets there, and has files prepared. Nothing waits for a
 * plug-in that is away: a sheet that opens by itself an hour later would only be in the way.
 */
export class IllustratorMediator
  extends Service
  implements
    Responds<
      | 'IllustratorConnect'
      | 'IllustratorDisconnect'
      | 'ServerToClientStatus'
      | 'IllustratorOpenFile'
      | 'AdobeOpenRequest'
      | 'IllustratorOpenSheetFile'
      | 'StickerIllustratorPreview'
      | 'StickerSheetIllustratorOpen'
      | 'IllustratorPreprocess'
      | 'NestingConfirmed'
      | 'NestingStickerConfirmed'
    >
{
  connected = false;

  readonly #url = config.cepUrl;
  #socket: Socket | null = null;
  #nextAttempt: NodeJS.Timeout | undefined;
  #isStopping = false;
  /** To the plug-in, on this connection. */
  #hasShownKey = false;

  override async start(): Promise<void> {
    this.#isStopping = false;
    this.logger.log('[IllustratorMediator] Service started');
    this.connect();
  }

  override async stop(): Promise<void> {
    this.#isStopping = true;
    clearTimeout(this.#nextAttempt);
    this.#dropSocket();
    this.setConnected(false);
    this.logger.log('[IllustratorMediator] Service stopped');
  }

  /** One attempt; another one follows by itself for as long as the plug-in is away. */
  connect(): void {
    if (!this.#url) this.logger.warn('[IllustratorMediator] No cepUrl configured.');
    if (!this.#url || this.#socket?.connected) return;
    this.#dropSocket();
    const socket = io(this.#url, {
      transports: ['websocket'],
      query: { role: 'bridge' },
      forceNew: true,
      reconnection: false,
      timeout: CONNECTION_LIMIT_MS,
    });
    this.#socket = socket;
    socket.on('connect', () => void this.#greet());
    socket.on(channels.SERVER_TO_QK, (message) => this.#receive('QK response', message, EVENT_KEYS));
    socket.on('serverToClient', (message) => this.#receive('Message', message));
    socket.on('connect_error', () => this.#lose());
    socket.on('disconnect', (reason) => {
      this.logger.log(`[IllustratorMediator] Disconnected from CEP: ${reason || 'unknown'}`);
      this.#lose();
    });
  }

  setConnected(connected: boolean): void {
    if (this.connected === connected) return;
    this.connected = connected;
    this.mediator.notification('IllustratorStatusChanged', { connected });
  }

  /** Answers whether there was a plug-in to send it to. */
  sendToCep(event: string, data: object): boolean {
    if (!this.#socket?.connected) {
      this.logger.warn(`[IllustratorMediator] Cannot send "${event}" - not connected`);
      return false;
    }
    try {
      this.#socket.emit(event, data);
    } catch (error) {
      this.logger.warn(`[IllustratorMediator] Send failed: ${messageOf(error)}`);
    }
    return true;
  }

  sendQKToCep(message: PeerMessage): boolean {
    return this.sendToCep(channels.QK_TO_SERVER, message);
  }

  respondToIllustratorConnect(): void {
    this.#isStopping = false;
    this.connect();
  }

  /** On an installation's first day the plug-in is often there before the web service has given out the key. */
  respondToServerToClientStatus({ token }: PeerMessage): void {
    this.#showKey(token);
  }

  respondToIllustratorDisconnect(): Promise<void> {
    return this.stop();
  }

  respondToIllustratorOpenFile({ filePath, path }: Payload<'IllustratorOpenFile'>): void {
    this.sendQKToCep({ type: 'QK_OPEN_FILE', filePath: filePath || path || '' });
  }

  respondToAdobeOpenRequest(file: Payload<'AdobeOpenRequest'>): void {
    this.respondToIllustratorOpenFile(file);
  }

  respondToIllustratorOpenSheetFile(file: Payload<'IllustratorOpenSheetFile'>): void {
    const { filePath, path, whiteUnderOption = { enabled: false } } = file;
    this.sendQKToCep({ type: 'QK_SHEET_OPEN_FILE', filePath: filePath || path || '', whiteUnderOption });
  }

  async respondToStickerIllustratorPreview(sticker: Payload<'StickerIllustratorPreview'>): Promise<void> {
    const filePath = (await this.#preparedFile(sticker.jobId)) || sticker.aiPath || sticker.path || '';
    const saved = await this.#settings('sticker_nesting_options');
    this.sendQKToCep({ type: 'QK_STICKER_OPEN_FILE', filePath, ...stickerCutPayload(saved) });
  }

  async respondToStickerSheetIllustratorOpen(file: Payload<'StickerSheetIllustratorOpen'>): Promise<void> {
    this.sendQKToCep(stickerSheetFile(file, await this.#settings('sticker_sheet_nesting_options')));
  }

  async respondToIllustratorPreprocess(order: Payload<'IllustratorPreprocess'>): Promise<void> {
    if (!order?.filePaths?.length) return this.logger.log('[IllustratorMediator] No files to preprocess');
    this.sendQKToCep(preprocessOrder(order, await this.#settings('preprocess_options')));
  }

  async respondToNestingConfirmed(sheet: DeliveredNesting): Promise<void> {
    if (!this.connected) return this.#leaveOut('NestingConfirmed');
    this.sendQKToCep(nestResult(sheet, await this.#settings('nesting_options')));
  }

  async respondToNestingStickerConfirmed(sheet: DeliveredNesting): Promise<void> {
    if (!this.connected) return this.#leaveOut('NestingStickerConfirmed');
    this.sendQKToCep(stickerNestResult(sheet, await this.#settings('sticker_nesting_options')));
  }

  async #greet(): Promise<void> {
    clearTimeout(this.#nextAttempt);
    this.#hasShownKey = false;
    this.setConnected(true);
    this.logger.log('[IllustratorMediator] Connected to CEP');
    try {
      const identity = await this.mediator.request('GetQkIdentity');
      this.#showKey(identity?.token);
    } catch (error) {
      this.logger.warn(`[IllustratorMediator] Failed to get identity: ${messageOf(error)}`);
    }
  }

  #showKey(accessKey: unknown): void {
    if (!accessKey || this.#hasShownKey || !this.#socket?.connected) return;
    this.#hasShownKey = true;
    this.#socket.emit('Info', { accessKey });
    this.logger.log('[IllustratorMediator] AccessKey sent to CEP');
  }

  #lose(): void {
    this.setConnected(false);
    clearTimeout(this.#nextAttempt);
    if (!this.#isStopping) this.#nextAttempt = setTimeout(() => this.connect(), config.cepReconnectMs);
  }

  #dropSocket(): void {
    if (this.#socket) hangUp(this.#socket);
    this.#socket = null;
  }

  /** The plug-in can raise the events that are meant for it, and no other of the application. */
  #receive(kind: string, received: unknown, eventKeys: Readonly<Record<string, string>> = {}): void {
    const message = messageFrom(received);
    const { type } = message;
    this.logger.log(`[IllustratorMediator] ${kind} from CEP: ${type || 'unknown'}`);
    if (type === 'raw' || (type && Object.hasOwn(messageTypes, type))) {
      this.mediator.notificationFromOutside(eventKeys[type] ?? type, message);
    }
    this.mediator.notification('IllustratorMessage', message);
  }

  #leaveOut(event: string): void {
    this.logger.log(`[IllustratorMediator] ${event} received but not connected to CEP`);
  }

  /** The sticker with its cut lines, once it was made. */
  async #preparedFile(job_id: string | undefined): Promise<string | null | undefined> {
    if (!job_id) return null;
    try {
      return (await this.mediator.request('GetJobData', { job_id }))?.output_path;
    } catch (error) {
      this.logger.warn(`[IllustratorMediator] Job ${job_id} is not known: ${messageOf(error)}`);
      return null;
    }
  }

  async #settings(key: SheetSettings): Promise<NestingOptionsRecord | null> {
    try {
      return (await serviceRegistry.get('settings')?.loadSettings(key)) ?? null;
    } catch (error) {
      this.logger.warn(`[IllustratorMediator] ${key}: ${messageOf(error)}`);
      return null;
    }
  }
}
