import { localFileAddress } from '../shared/address.ts';
import type { PageRequests, PushChannels, RequestChannels } from '../shared/channels/index.ts';
import type { ApplicationEvent, Key, PayloadArgument } from '../shared/mediator/events.ts';
import { type PathArgument, pathOf } from '../shared/pathArgument.ts';
import { allowList } from './allowList.ts';
import { listen, request, send } from './application.ts';
import { onMediatorEvent } from './mediatorEvents.ts';

type Allowed = (typeof allowList)[number] & keyof PageRequests;

const allowed: ReadonlySet<string> = new Set(allowList);

/** What the main window's page may ask of the application. */
export const pageInterface = {
  async invoke<C extends Allowed>(
    channel: C,
    ...args: Parameters<PageRequests[C]>
  ): Promise<ReturnType<PageRequests[C]>> {
    if (!allowed.has(channel)) throw new Error(`Channel not allowed: ${channel}`);
    const answer =
      channel === 'fs:readFileArrayBuffer' ? readWhole(args[0] as PathArgument) : hostPage.invoke(channel, ...args);
    return answer as Promise<ReturnType<PageRequests[C]>>;
  },
  send,
  on: listen,

  onMediatorEvent,
  /** Raises an event on the main bus. */
  notify: <K extends Key<ApplicationEvent>>(eventKey: K, ...[payload]: PayloadArgument<K>) =>
    request('mediator:notify', { eventKey, payload }),
  onLanguageChanged: on('i18n:languageChanged'),

  addJob: (...[job]: Parameters<RequestChannels['jobs:add']>) => request('jobs:add', job),
  pickQueued: () => request('jobs:pickQueued'),
  updateSheetDims: (jobId: string, widthMm: number, heightMm: number, pageCount?: number) =>
    request('sheetdb:updateDims', jobId, widthMm, heightMm, pageCount),
  onSheetDimsUpdated: on('sheet:dimsUpdated'),
  onSheetExtractDimsRequest: on('sheet:extractDimsRequest'),

  sendToNest(type: string, payload?: unknown): void {
    request('nest:relay', { type, payload }).catch(() => {}); // The sender is not told what became of it.
  },
  onNestProgress: on('nest:progress'),
  onNestComplete: on('nest:complete'),
  onNestError: on('nest:error'),
  onNestStdout: on('nest:pdfToSvg:stdout'),
  onNestStderr: on('nest:pdfToSvg:stderr'),

  // The application answers none of these any more; a page that still asks gets a failed request.
  ready: () => hostPage.invoke('renderer:ready'),
  nestNotify: (eventName: string, data?: unknown) => hostPage.invoke('nest:notify', { eventName, data }),
  nestRequest: (eventName: string, data?: unknown, timeout?: number) =>
    hostPage.invoke('nest:request', { eventName, data, timeout }),

  /** The path on disk of a dropped file; the empty text when it is not known. */
  getPathForFile: (file: File) => hostPage.pathForFile(file),
};

export type PageInterface = typeof pageInterface;

/** The browser reads the file itself: a message between page and application could not carry a large one. */
async function readWhole(file: PathArgument): Promise<ArrayBuffer> {
  const path = pathOf(file);
  const response = await fetch(localFileAddress(path));
  if (!response.ok) throw new Error(`${path} could not be read`);
  return response.arrayBuffer();
}

function on<C extends keyof PushChannels>(channel: C) {
  return (callback: (payload: PushChannels[C]) => void) => listen(channel, callback);
}
