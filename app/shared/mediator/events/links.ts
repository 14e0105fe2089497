import type { WhiteUnder } from '../../engineCommands.ts';

/** The web service, its pages, and Illustrator. */
export interface LinkEvents extends ServerEvents, PluginEvents {
  /** A message for the web service; it waits while the link is down. */
  SocketClientToServer: PeerMessage;
  SocketSend: PeerMessage | { payload: PeerMessage };
  /** The link is up, or somebody wants it to be. */
  SocketConnect: { url: string } | undefined;
  /** Up once more: what was announced meanwhile has to be asked for. */
  SocketReconnect: { url: string };
  SocketDisconnect: { url: string };
  SocketError: { error: string };

  AdminPostMessage: { origin: string; data: { type: string; [field: string]: unknown } };
  AdminLoginStatus: { loggedIn: boolean; loginId?: string | null; ts: number };
  AdminNavigate: { url: string };
  AdminLogout: { ts: number };

  IllustratorConnect: Record<string, never> | undefined;
  IllustratorStatusChanged: { connected: boolean };
  IllustratorDisconnect: undefined;
  IllustratorOpenFile: { filePath: string; path?: string };
  AdobeOpenRequest: { filePath: string };
  IllustratorOpenSheetFile: { filePath: string; path?: string; whiteUnderOption?: WhiteUnder };
  StickerIllustratorPreview: { aiPath?: string; path?: string; originalName?: string; jobId?: string };
  StickerSheetIllustratorOpen: {
    pdfPath?: string;
    filePath?: string;
    uuid?: string;
    folderPath?: string;
    fileName?: string;
  };
  IllustratorPreprocess: { filePaths: string[]; files?: { filePath: string; fileName: string }[] };
}

export interface LinkRequests {
  GetQkIdentity: () => IdentityRecord;
  RefreshQkIdentity: () => IdentityRecord;
}

/** A message as the web service or the plug-in in Illustrator sent it: nothing in it is certain. */
export interface PeerMessage {
  readonly type?: string;
  readonly [field: string]: unknown;
}

/** Who this installation is for the web service, which may add fields of its own. */
export interface IdentityRecord {
  readonly qk_id: string;
  /** Times are ISO texts in UTC. */
  readonly created_at?: string;
  readonly last_seen_at?: string;
  readonly hostname?: string;
  readonly platform?: string;
  readonly arch?: string;
  /** Issued by the web service; empty when none. */
  readonly token?: string;
  readonly token_expires_at?: unknown;
  readonly [field: string]: unknown;
}

/** Messages of the web service, each under the name that its type gives it. */
interface ServerEvents {
  ServerToken: PeerMessage;
  ServerToTokenValid: PeerMessage;
  ServerToClientStatus: PeerMessage;
  ServerDownloadKey: PeerMessage;
  ServerIntakeSubmit: PeerMessage;
  CommonLogin: PeerMessage;
  CommonLogout: PeerMessage;
  /** The result of a common message, whatever it is about. */
  CommonReceived: PeerMessage;
  /** Every message of the web service. */
  SocketMessage: PeerMessage;
}

/** What the plug-in tells of files that it prepares; indices count from 0. */
interface PluginEvents {
  IllustratorPreprocessFileStatus: { filePath?: string; alreadyOpen?: boolean };
  IllustratorPreprocessStart: { fileName?: string; fileIndex?: number; fileTotal?: number };
  IllustratorPreprocessGroupProgress: { fileIndex?: number; groupCount?: number; groupTotal?: number };
  IllustratorPreprocessComplete: { totalFiles?: number };
  IllustratorPreprocessEmptyLayer: { filePath?: string };
  /** Every message of the plug-in. */
  IllustratorMessage: PeerMessage;
}
