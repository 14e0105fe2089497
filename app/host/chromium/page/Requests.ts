import type { Protocol } from 'devtools-protocol';
import { APP_ORIGIN } from '../../../shared/address.ts';
import type { ResponseHeader } from '../../index.ts';
import { CommandFailed, type Target, TargetGone } from '../protocol/Connection.ts';
import { answerOwnAddress } from './OwnFiles.ts';

type Paused = Protocol.Fetch.RequestPausedEvent;

export interface ResponseRewrite {
  readonly matches: (address: string) => boolean;
  readonly rewrite: (headers: readonly ResponseHeader[]) => ResponseHeader[];
}

export interface RequestRules {
  readonly appDir: string;
  /** Whether the document that asks may see the application's own files. */
  ownFilesFor(frameId: string, isDocument: boolean): boolean;
  /** Whether the page's main frame may load another document. */
  mayNavigate(address: string): boolean;
  responseRewrite(): ResponseRewrite | undefined;
  log(message: string): void;
}

/** Looks at what a page loads: answers the application's own files, holds navigations back, rewrites responses. */
export class Requests {
  constructor(
    private readonly mainFrameId: string,
    private readonly rules: RequestRules,
  ) {}

  /** Every target of a page, its frames and workers too, needs this once before it runs. */
  async watch(target: Target): Promise<void> {
    target.on('Fetch.requestPaused', (event) => {
      this.#decide(target, event).catch((error: unknown) => {
        // A page that goes away takes its requests along; the browser then no longer knows them.
        if (error instanceof TargetGone || error instanceof CommandFailed) return;
        this.rules.log(`A request of a page failed: ${String(error)}`);
      });
    });
    await this.update(target);
  }

  async update(target: Target): Promise<void> {
    const patterns: Protocol.Fetch.RequestPattern[] = [
      { urlPattern: `${APP_ORIGIN}/*` },
      { urlPattern: '*', resourceType: 'Document' },
    ];
    if (this.rules.responseRewrite()) patterns.push({ urlPattern: '*', requestStage: 'Response' });
    await target.send('Fetch.enable', { patterns });
  }

  async #decide(target: Target, event: Paused): Promise<void> {
    const { requestId, request, frameId } = event;
    if (event.responseStatusCode !== undefined || event.responseErrorReason) return this.#respond(target, event);
    const isDocument = event.resourceType === 'Document';
    const isOwn = request.url.startsWith(`${APP_ORIGIN}/`);
    if (isOwn && !this.rules.ownFilesFor(frameId, isDocument)) {
      return target.send('Fetch.failRequest', { requestId, errorReason: 'BlockedByClient' });
    }
    const isNavigation = isDocument && frameId === this.mainFrameId && !event.redirectedRequestId;
    if (isNavigation && !this.rules.mayNavigate(request.url)) {
      return target.send('Fetch.failRequest', { requestId, errorReason: 'Aborted' });
    }
    if (!isOwn) return target.send('Fetch.continueRequest', { requestId });
    const { status, headers, body } = await answerOwnAddress(this.rules.appDir, request.url, rangeOf(request));
    await target.send('Fetch.fulfillRequest', {
      requestId,
      responseCode: status,
      responseHeaders: Object.entries(headers).map(([name, value]) => ({ name, value })),
      // The protocol's description says Base64, as in its JSON form; the binary form takes the bytes.
      body: body as unknown as string,
    });
  }

  async #respond(target: Target, event: Paused): Promise<void> {
    const { requestId, responseStatusCode, responseHeaders } = event;
    const rule = this.rules.responseRewrite();
    if (!rule || !responseHeaders || !responseStatusCode || !rule.matches(event.request.url)) {
      return target.send('Fetch.continueResponse', { requestId });
    }
    await target.send('Fetch.continueResponse', {
      requestId,
      responseCode: responseStatusCode,
      responseHeaders: rule.rewrite(responseHeaders),
    });
  }
}

function rangeOf(request: Protocol.Network.Request): string | undefined {
  return request.headers['Range'] ?? request.headers['range'];
}
