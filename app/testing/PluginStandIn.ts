import type { Socket } from 'socket.io';
import { type Message, SocketStandIn } from './SocketStandIn.ts';

interface PreprocessFile {
  readonly filePath: string;
  readonly fileName: string;
}

/** The plug-in inside the design application. */
export class PluginStandIn extends SocketStandIn {
  /** The key it got with every connection. */
  readonly accessKeys: unknown[] = [];
  /** Answers that it has opened a file. */
  tellsOfOpenedFiles = false;
  /** Files that preprocessing finds open already. */
  readonly openFiles = new Set<string>();
  /** Files without the layer that preprocessing looks for. */
  readonly filesWithoutLayer = new Set<string>();
  /** Preprocessing falls silent before the file of this index. */
  silentFrom = Number.POSITIVE_INFINITY;

  constructor() {
    super('bridge');
  }

  /** What the environment variable `QK_CEP_URL` has to say. */
  get setting(): string {
    return this.origin;
  }

  heard(type: string): Message[] {
    return this.received.filter((message) => message.type === type);
  }

  send(message: Message | string): void {
    this.emit('serverToQk', message);
  }

  /** On the channel of earlier plug-ins. */
  sendTheOldWay(message: Message): void {
    this.emit('serverToClient', message);
  }

  protected override meet(client: Socket): void {
    client.on('Info', ({ accessKey }) => this.accessKeys.push(accessKey));
    client.on('qkToServer', (message: Message) => {
      this.received.push(message);
      if (message.type === 'QK_PREPROCESS') this.#preprocess(message['files'] as PreprocessFile[]);
      else if (this.tellsOfOpenedFiles) this.send({ type: 'QK_FILE_OPENED', filePath: message['filePath'] });
    });
  }

  #preprocess(files: readonly PreprocessFile[]): void {
    for (const [fileIndex, { filePath, fileName }] of files.entries()) {
      if (fileIndex >= this.silentFrom) return;
      this.send({ type: 'QK_PREPROCESS_FILE_STATUS', filePath, alreadyOpen: this.openFiles.has(filePath) });
      this.send({ type: 'QK_PREPROCESS_START', fileName, fileIndex, fileTotal: files.length });
      if (this.filesWithoutLayer.has(filePath)) {
        this.send({ type: 'QK_PREPROCESS_EMPTY_LAYER', filePath });
        continue;
      }
      for (const groupCount of [1, 2]) {
        this.send({ type: 'QK_PREPROCESS_GROUP_PROGRESS', fileIndex, groupCount, groupTotal: 2 });
      }
    }
    this.send({ type: 'QK_PREPROCESS_COMPLETE', totalFiles: files.length });
  }
}
