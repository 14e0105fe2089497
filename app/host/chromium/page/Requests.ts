import type { Protocol } from 'devtools-protocol';
import { APP_ORIGIN } from '../../../shared/address.ts';
import { CommandFailed, type Target, TargetGone } from '../protocol/Connection.ts';
import { answerOwnAddress } from './OwnFiles.ts';
import { type ResponseRewrite, ResponseRewriter } from './ResponseRewriter.ts';

type Paused = Protocol.Fetch.RequestPausedEvent;

export interface RequestRules {
  readonly appDir: string;
  /** Whether the document that asks may see the application's own files. */
  ownFilesFor(frameId: string, isDocument: boolean): boolean;
  /** Whether the page's main frame may load another document. */
  mayNavigate(address: string): boolean;
  responseRewrite(): ResponseRewrite | undefined;
  /** Stands in for a document that the network does not bring. */
  unreachablePage(): string | undefined;
  log(message: string): void;
}

/** Looks at what a page loads: answers the application's own files, holds navigations back, rewrites responses. */
export class Requests {
  #rewriter: ResponseRewriter | undefined;

  constructor(
    private readonly target: Target,
    private readonly rules: RequestRules,
  ) {
    target.on('Fetch.requestPaused', (event) => {
      this.#decide(event).catch((error: unknown) => {
        // A page that goes away takes its requests along; the browser then no longer knows them.
        if (error instanceof TargetGone || error instanceof CommandFailed) return;
        this.rules.log(`${event.request.url} could not be answered: ${String(error)}`);
        return target.send('Fetch.failRequest', { requestId: event.requestId, errorReason: 'Failed' });
      });
    });
  }

  /** Needed before the page loads anything, and whenever there is a new rule for responses. */
  async watch(): Promise<void> {
    const patterns: Protocol.Fetch.RequestPattern[] = [
      { urlPattern: `${APP_ORIGIN}/*` },
      { urlPattern: '*', resourceType: 'Document' },
      { urlPattern: '*', resourceType: 'Document', requestStage: 'Response' },
    ];
    const steps: Promise<unknown>[] = [];
    if (this.rules.responseRewrite()) {
      patterns.push({ urlPattern: '*', requestStage: 'Response' });
      this.#rewriter ??= new ResponseRewriter(this.target);
      steps.push(this.#rewriter.start());
    }
    // Asked at once, both are ahead of whatever the page is told next.
    steps.push(this.target.send('Fetch.enable', { patterns }));
    await Promise.all(steps);
  }

  async #decide(event: Paused): Promise<void> {
    const { target, rules } = this;
    const { requestId, request, frameId } = event;
    const isDocument = event.resourceType === 'Document';
    const isOfPage = isDocument && frameId === target.id;
    const rewrite = rules.responseRewrite();
    if (event.responseStatusCode !== undefined || event.responseErrorReason) {
      const standIn = isOfPage && isUnreachable(event) && rules.unreachablePage();
      if (standIn)
        return this.#answer(requestId, 503, { 'Content-Type': 'text/html; charset=utf-8' }, Buffer.from(standIn));
      if (this.#rewriter && rewrite) return this.#rewriter.respond(event, rewrite);
      return target.send('Fetch.continueResponse', { requestId });
    }
    const isOwn = request.url.startsWith(`${APP_ORIGIN}/`);
    if (isOwn && !rules.ownFilesFor(frameId, isDocument)) {
      return target.send('Fetch.failRequest', { requestId, errorReason: isDocument ? 'Aborted' : 'BlockedByClient' });
    }
    if (isOfPage && !event.redirectedRequestId && !rules.mayNavigate(request.url)) {
      return target.send('Fetch.failRequest', { requestId, errorReason: 'Aborted' });
    }
    if (!isOwn) return target.send('Fetch.continueRequest', { requestId });
    const { status, headers, body } = await answerOwnAddress(rules.appDir, request.url, rangeOf(request));
    await this.#answer(requestId, status, headers, body);
  }

  async #answer(
    requestId: string,
    responseCode: number,
    headers: Readonly<Record<string, string>>,
    body: Uint8Array,
  ): Promise<void> {
    await this.target.send('Fetch.fulfillRequest', {
      requestId,
      responseCode,
      responseHeaders: Object.entries(headers).map(([name, value]) => ({ name, value })),
      // The protocol's description says Base64, as in its JSON form; the binary form takes the bytes.
      body: body as unknown as string,
    });
  }
}

/** A load that was called off is not the network's fault. */
const isUnreachable = ({ responseErrorReason: reason }: Paused) =>
  reason !== undefined && reason !== 'Aborted' && reason !== 'BlockedByClient';

function rangeOf(request: Protocol.Network.Request): string | undefined {
  return request.headers['Range'] ?? request.headers['range'];
}
