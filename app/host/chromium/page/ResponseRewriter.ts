import type { Protocol } from 'devtools-protocol';
import type { ResponseHeader } from '../../index.ts';
import type { Target } from '../protocol/Connection.ts';
import { cookieFromHeader } from '../session/cookies.ts';

export interface ResponseRewrite {
  readonly matches: (address: string) => boolean;
  readonly rewrite: (headers: readonly ResponseHeader[]) => ResponseHeader[];
}

/** No response waits longer for its line in the log. */
const LOG_MS = 1000;

const isCookie = ({ name }: ResponseHeader) => name.toLowerCase() === 'set-cookie';

/**
 * Rewrites what a server answers before the page sees it. Of a held response the browser has put the cookies away
 * already: they are learnt from its network log, and what the rule makes of them is stored over them.
 */
export class ResponseRewriter {
  readonly #cookieLines = new Map<string, string[]>();
  /** Requests of whose answer the log has not told yet. What comes out of the browser's cache never stands in it. */
  readonly #unanswered = new Set<string>();
  readonly #waiting = new Map<string, () => void>();

  constructor(private readonly target: Target) {
    target.on('Network.requestWillBeSentExtraInfo', ({ requestId }) => {
      this.#unanswered.add(requestId);
    });
    target.on('Network.responseReceivedExtraInfo', ({ requestId, headers }) => {
      const lines = Object.entries(headers).find(([name]) => name.toLowerCase() === 'set-cookie')?.[1];
      if (lines) this.#cookieLines.set(requestId, lines.split('\n'));
      this.#answered(requestId);
    });
    const forget = ({ requestId }: { requestId: string }) => {
      this.#cookieLines.delete(requestId);
      this.#answered(requestId);
    };
    target.on('Network.loadingFinished', forget);
    target.on('Network.loadingFailed', forget);
  }

  /** On a busy machine it comes after the response. */
  #lineInLog(requestId: string): Promise<void> {
    return new Promise((resolve) => {
      this.#waiting.set(requestId, resolve);
      setTimeout(resolve, LOG_MS);
    });
  }

  #answered(requestId: string): void {
    this.#unanswered.delete(requestId);
    this.#waiting.get(requestId)?.();
    this.#waiting.delete(requestId);
  }

  async start(): Promise<void> {
    // Nobody reads the bodies that the log would keep.
    await this.target.send('Network.enable', { maxTotalBufferSize: 0, maxResourceBufferSize: 0 });
  }

  async respond(event: Protocol.Fetch.RequestPausedEvent, rule: ResponseRewrite): Promise<void> {
    const { requestId, networkId = '', responseStatusCode: responseCode, responseHeaders = [], request } = event;
    if (this.#unanswered.has(networkId)) await this.#lineInLog(networkId);
    const lines = this.#cookieLines.get(networkId) ?? [];
    this.#cookieLines.delete(networkId);
    if (responseCode === undefined || !rule.matches(request.url)) {
      return this.target.send('Fetch.continueResponse', { requestId });
    }
    const rewritten = rule.rewrite([...responseHeaders, ...lines.map((value) => ({ name: 'Set-Cookie', value }))]);
    for (const { value } of rewritten.filter(isCookie)) {
      const cookie = lines.includes(value) ? null : cookieFromHeader(request.url, value);
      if (cookie) await this.target.send('Network.setCookie', cookie);
    }
    await this.target.send('Fetch.continueResponse', {
      requestId,
      responseCode,
      responseHeaders: rewritten.filter((header) => !isCookie(header)),
    });
  }
}
