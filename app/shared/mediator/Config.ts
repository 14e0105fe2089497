import { environment } from '../environment.ts';
import { perMM } from '../units.ts';
import { webService } from '../webService.ts';
import {
  defaultCutLineOption,
  defaultFlattenOption,
  defaultNestOptions,
  defaultSpotColorOption,
  defaultWhiteUnderOption,
} from './defaultOptions.ts';
import { EVENTS } from './eventNames.ts';

/** Types of the messages exchanged with the web service: group, key, and the type's text. */
export type MessageTypes = Readonly<Record<string, Readonly<Record<string, string>>>>;

interface EventTable extends Readonly<typeof EVENTS> {
  readonly SOCKET: (typeof EVENTS)['SOCKET'] & { MESSAGE_TYPES?: MessageTypes };
}

const SLOT = '__moxtrel_config';
const kept = globalThis as { [SLOT]?: Config };

/**
 * The one configuration object of a process: addresses, limits, and the options that services and screens share.
 * The main process and the window have one each; nothing keeps them equal.
 */
export class Config {
  static get instance(): Config {
    return kept[SLOT] ?? new Config();
  }

  readonly perMM = perMM;

  remoteWsUrl = environment('QK_REMOTE_WS_URL') ?? webService.gateway;
  /** The socket server of the Illustrator plug-in. */
  cepUrl = environment('QK_CEP_URL') ?? 'http://127.0.0.1:50801';
  bridgeReceivedUrl = environment('QK_BRIDGE_RECEIVED_URL') ?? `${webService.origin}/bridge/api/received/`;
  bridgeCheckDownloadUrl =
    environment('QK_BRIDGE_CHECK_DOWNLOAD_URL') ?? `${webService.origin}/bridge/api/check_download/`;
  intakePendingUrl = environment('QK_INTAKE_PENDING_URL') ?? `${webService.origin}/bridge/api/intake_pending/`;
  intakeStatusUrl = environment('QK_INTAKE_STATUS_URL') ?? `${webService.origin}/bridge/api/intake_status/`;
  intakeInspectUrl = environment('QK_INTAKE_INSPECT_URL') ?? `${webService.origin}/bridge/api/intake_inspect/`;
  intakeReuploadUrl =
    environment('QK_INTAKE_REUPLOAD_URL') ?? `${webService.origin}/bridge/api/intake_reupload_request/`;
  bridgeConnectUrl = environment('QK_BRIDGE_CONNECT_URL') ?? `${webService.origin}/bridge/connect/`;
  updateUrl = environment('QK_UPDATE_URL') ?? webService.releases;

  intakeMaxConcurrent = Math.max(1, numberFrom('QK_INTAKE_MAX_CONCURRENT') || 4);
  /** 0 turns the periodic check off. */
  intakePollIntervalMs = Math.max(0, numberFrom('QK_INTAKE_POLL_INTERVAL_MS') ?? 300_000);
  /** Pauses between the attempts to fetch a customer's file, and to report to the web service what became of it. */
  intakeRetryMs: readonly number[] = [1000, 3000, 8000];
  reportRetryMs: readonly number[] = [500, 1500];
  /** A request to the web service is given up when nothing arrives for so long. */
  webStallMs = 60_000;
  remotePingIntervalMs = 30_000;
  /** After the web service has sent the link away; a broken line mends itself sooner. */
  remoteReconnectMs = 5_000;
  cepReconnectMs = 5_000;
  updateCheckIntervalMs = 3_600_000;

  /** Program and script of a development run's engine; both empty in the installed application. */
  pythonPath = '';
  cliPath = '';

  hotfolder = '';
  stickerHotfolder?: string;
  sheetHotfolder?: string;
  queuedFolders: string[] | null = null;
  /** Where confirmed output goes; none: into the work folder. */
  nestingOutputPath?: string;

  /** What the window shows; the main process leaves these as they are. */
  currentProductType = '';
  menuType = '';
  currentNestSubtab?: 'irregular' | 'sheet' | 'jig';
  currentStickerSubtab?: 'diecut' | 'sheet';

  readonly nestOptions = defaultNestOptions();
  readonly spotColorOption = defaultSpotColorOption();
  readonly whiteUnderOption = defaultWhiteUnderOption();
  readonly cutLineOption = defaultCutLineOption();
  readonly flattenOption = defaultFlattenOption();

  readonly EVENTS: EventTable = structuredClone(EVENTS);
  MESSAGE_TYPES?: MessageTypes;

  constructor() {
    const existing = kept[SLOT];
    // biome-ignore lint/correctness/noConstructorReturn: a second copy of this module must not make a second configuration.
    if (existing) return existing;
    kept[SLOT] = this;
  }

  /**
   * Names the engine that a development run starts: a program and the script it runs. `QK_TOOL_DIR` puts the
   * script of that name in another folder in its place.
   */
  useDevelopmentEngine(program: string, script: string): void {
    const otherFolder = environment('QK_TOOL_DIR')?.replace(/[\\/]+$/, '');
    this.pythonPath = program;
    this.cliPath = otherFolder ? `${otherFolder}/${script.replace(/^.*[\\/]/, '')}` : script;
  }

  /** Installs the types of the web service's messages; from then on neither they nor the events can change. */
  setMessageTypes(table: MessageTypes | undefined): void {
    if (!table || typeof table !== 'object') return;
    this.MESSAGE_TYPES = table;
    if (!Object.isFrozen(this.EVENTS)) this.EVENTS.SOCKET.MESSAGE_TYPES = table;
    freezeDeeply(table);
    freezeDeeply(this.EVENTS);
  }

  /** The event name behind a dotted key: from the event table, else made from a message type. */
  getEvent(path: string): string | undefined {
    const name = this.getByPath(this.EVENTS, path);
    if (name && typeof name === 'string') return name;
    const messageType = this.MESSAGE_TYPES && this.getByPath(this.MESSAGE_TYPES, path);
    return typeof messageType === 'string' ? eventNameOf(messageType) : undefined;
  }

  getByPath(table: object, path: string): unknown {
    let value: unknown = table;
    for (const part of path.split('.')) {
      if (typeof value !== 'object' || value === null || !Object.hasOwn(value, part)) return undefined;
      value = (value as Record<string, unknown>)[part];
    }
    return value ?? undefined;
  }
}

export const config = Config.instance;

/** 'SERVER.INTAKE_SUBMIT' becomes 'ServerIntakeSubmit'. */
function eventNameOf(messageType: string): string {
  return messageType
    .split(/[._]/)
    .map((word) => word.slice(0, 1).toUpperCase() + word.slice(1).toLowerCase())
    .join('');
}

function numberFrom(variable: string): number | undefined {
  const value = Number(environment(variable) ?? Number.NaN);
  return Number.isNaN(value) ? undefined : value;
}

function freezeDeeply(table: object): void {
  Object.freeze(table);
  for (const value of Object.values(table)) {
    if (typeof value === 'object' && value !== null) freezeDeeply(value);
  }
}
