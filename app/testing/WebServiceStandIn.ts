import type { IncomingMessage, ServerResponse } from 'node:http';
import { json } from 'node:stream/consumers';
import type { Socket } from 'socket.io';
import { managerPage } from './managerPage.ts';
import { type Message, SocketStandIn } from './SocketStandIn.ts';
import { answerWithFile, type FileFault, type ServedFile } from './servedFile.ts';

export const LOGIN_COOKIE = 'wordpress_logged_in_1=very-secret';
export const LOGIN_ID = 'shop-1';

type Body = Readonly<Record<string, unknown>>;
type Endpoint =
  | 'connect'
  | 'check_download'
  | 'received'
  | 'intake_pending'
  | 'intake_status'
  | 'intake_inspect'
  | 'intake_reupload_request';
/** Requests for files to be sent again go to one address, but each is answered by what it is for. */
type Question = Exclude<Endpoint, 'intake_reupload_request'> | 'submit_codes' | 'auto_send';

/**
 * The web service: its gateway, its requests, its files and its pages. Whoever opens its login page is logged in.
 * Every message without the current token stands in `received` as `dropped`, as the web service would have done.
 */
export class WebServiceStandIn extends SocketStandIn {
  /** The token that counts; `issueToken` replaces it. */
  token = 'token-1';
  /** The next token that an application shows is declared invalid. */
  refusesNextToken = false;
  readonly requests: { path: string; body: Body }[] = [];
  readonly pages: { url: string; cookie: string | undefined }[] = [];
  /** Every download, with the part that was asked for. */
  readonly downloads: { name: string; range: string | undefined }[] = [];
  /** Every order and every customer's file that was added; what has been reported as fetched is not listed again. */
  readonly orders: Body[] = [];
  readonly intakeFiles: Body[] = [];
  /** Orders that were reported as received stay in the list. */
  keepsNamingOrders = false;
  /** Whether the manager page lists the files that were put in on the computer, so that the window need not. */
  managerShowsDirect = true;

  /** Codes of orders and files. */
  readonly #fetched = new Set<unknown>();
  readonly #files = new Map<string, ServedFile>();
  readonly #scripted: {
    question: Question;
    status: number | 'silence';
    body: Body | string;
    when: Promise<unknown>;
  }[] = [];
  #qkId = '';

  constructor(longestSilenceMs?: number) {
    super('qk', longestSilenceMs);
  }

  /** What the environment variable `QK_WEB_SERVICE` has to say for the application to speak with this one. */
  get setting(): string {
    return JSON.stringify({ origin: this.origin });
  }

  /** The messages of a type, or the common ones of an action. */
  heard(kind: string): Message[] {
    return this.received.filter(({ type, action }) => type === kind || action === kind);
  }

  /** Text goes out as it is. */
  send(message: Message | string): void {
    this.emit('server:to:qk', message);
  }

  issueToken(token: string): void {
    this.token = token;
    this.send({ type: 'SERVER.TOKEN', ...this.#tokenFields() });
  }

  /** The user has logged in with the browser, in the login that was started last. */
  completeLogin(user: object = { email: 'shop@print.example', name: 'Print shop' }): void {
    this.send({
      type: 'SERVER.COMMON_RESULT',
      state: this.heard('auth_init').at(-1)?.['state'],
      qk_id: this.#qkId,
      data: { type: 'COMMON.AUTH_COMPLETE', user, redirectUrl: `${this.origin}/welcome`, companyId: 'company-1' },
    });
  }

  /** Gives a file an address, and says how its first downloads fail. */
  serveFile(name: string, content: Uint8Array, ...faults: FileFault[]): string {
    const path = `/files/${encodeURIComponent(name)}`;
    this.#files.set(path, { content, faults });
    return `${this.origin}${path}?signature=1`;
  }

  /** An order's print PDF at an address of `serveFile`. It stays in the list until it is reported as received. */
  addOrder(signed_url: string, facts: Body = {}): Body {
    const order = {
      signed_url,
      orderCode: `order-${this.orders.length + 1}`,
      fileName: 'order.pdf',
      qkQueue: 'keyring-irregular',
      productType: 'keyring',
      cutType: '',
      sheetCutLine: 0,
      shape: '',
      qty: 1,
      ...facts,
    };
    this.orders.push(order);
    return order;
  }

  /** Tells of an order that `addOrder` made; the web service puts its facts at the top or into a payload. */
  announceOrder({ fileName, ...order }: Body, inPayload = false): void {
    const message = { ...order, file_name: fileName, key: `orders/${fileName}`, qk_id: this.#qkId };
    this.send({ type: 'SERVER.DOWNLOAD_KEY', ...(inPayload ? { payload: message } : message) });
  }

  /** A customer's file at an address of `serveFile`. It stays in the list until it is reported as done. */
  addIntakeFile(signed_url: string, facts: Body = {}): Body {
    const number = this.intakeFiles.length + 1;
    const file = {
      source: 'customer_intake',
      signed_url,
      key: `intake/${number}`,
      qk_id: this.#qkId,
      content_code: `content-${number}`,
      submit_id: 'submit-1',
      file_name: 'design.pdf',
      client_label: '',
      submitted_at: '2026-01-05 09:30:00',
      memo: '',
      order_name: '김하나',
      order_tel4: '1234',
      order_product_label: 'Sticker',
      order_buyer_name: '김하나',
      order_buyer_tel: '010-0000-1234',
      order_recv_name: '김하나',
      order_recv_tel: '010-0000-1234',
      order_bundle_items: '',
      order_bundle_options: '',
      order_product_option: '',
      ...facts,
    };
    this.intakeFiles.push(file);
    return file;
  }

  announceIntakeFile(file: Body): void {
    this.send({ type: 'SERVER.DOWNLOAD_KEY', ...file, qk_id: this.#qkId });
  }

  /** Whether an order or a customer's file has been reported as fetched. */
  isFetched({ orderCode, content_code }: Body): boolean {
    return this.#fetched.has(orderCode ?? content_code);
  }

  /** The next such question is answered so, perhaps later; after silence its line stays open. Text is a page. */
  answerNext(
    question: Question,
    status: number | 'silence',
    body: Body | string = {},
    when: Promise<unknown> = Promise.resolve(),
  ): void {
    this.#scripted.push({ question, status, body, when });
  }

  protected override meet(client: Socket): void {
    client.on('ping', () => client.emit('pong'));
    client.on('qk:to:server', (message: Message) => {
      const isDropped = message.type !== 'QK.IDENTITY' && message['token'] !== this.token;
      this.received.push(isDropped ? { ...message, dropped: true } : message);
      const answer = this.#answerTo(message, isDropped);
      if (answer) client.emit('server:to:qk', answer);
    });
  }

  #answerTo(message: Message, isDropped: boolean): Message | undefined {
    const identity = () => ({ identity: { qk_id: this.#qkId } });
    switch (message.type) {
      case 'QK.IDENTITY':
        this.#qkId = String((message['payload'] as Body)['qk_id'] ?? '');
        return { type: 'SERVER.CLIENT_STATUS', ...this.#tokenFields(), ...identity() };
      case 'CLIENT.TOKEN': {
        const valid = !this.refusesNextToken;
        this.refusesNextToken = false;
        return { type: 'SERVER.TOKEN_VALID', valid, ...(valid && this.#tokenFields()), ...identity() };
      }
      case 'QK.COMMON':
        if (message['action'] !== 'auth_init' || isDropped) return undefined;
        return { type: 'SERVER.COMMON_RESULT', action: 'auth_init', ok: true, qk_id: message['qk_id'] };
    }
    return undefined;
  }

  #tokenFields() {
    return { token: this.token, token_expires_at: '2099-01-01T00:00:00Z' };
  }

  protected override answerRequest = async (request: IncomingMessage, response: ServerResponse): Promise<void> => {
    const { url = '', method, headers } = request;
    const path = url.split('?')[0]!;
    const file = this.#files.get(path);
    if (file) {
      this.downloads.push({ name: decodeURIComponent(path.split('/').at(-1)!), range: headers.range });
      return answerWithFile(file)(request, response);
    }
    if (path === '/favicon.ico') return void response.writeHead(404).end();
    if (method !== 'POST') return this.#showPage(url, headers.cookie, response);

    const body = (await json(request).catch(() => null)) as Body | null;
    if (!body) return void response.writeHead(400).end(); // The application may have ended in the middle.
    this.requests.push({ path, body });
    const endpoint = path.split('/').at(-2) as Endpoint;
    const question = endpoint === 'intake_reupload_request' ? body['action'] : endpoint;
    const scripted = this.#scripted.findIndex((answer) => answer.question === question);
    const [answer] = scripted < 0 ? [] : this.#scripted.splice(scripted, 1);
    if (answer?.status === 'silence') return;
    await answer?.when;
    const isPage = typeof answer?.body === 'string';
    response.writeHead(answer?.status ?? 200, { 'content-type': isPage ? 'text/html' : 'application/json' });
    response.end(isPage ? answer.body : JSON.stringify(answer?.body ?? this.#resultOf(endpoint, body)));
  };

  #resultOf(endpoint: Endpoint, body: Body): Body {
    switch (endpoint) {
      case 'connect':
        return { success: true, public_ip: '203.0.113.7' };
      case 'check_download':
        return { orders: this.orders.filter((order) => this.keepsNamingOrders || !this.isFetched(order)) };
      case 'received':
        this.#fetched.add(body['orderCode']);
        return { ok: true };
      case 'intake_pending':
        return { files: this.intakeFiles.filter((file) => !this.isFetched(file)) };
      case 'intake_status':
        if (body['status'] === 'done') this.#fetched.add(body['content_code']);
        return { ok: true };
      case 'intake_inspect':
        return { ok: true };
      case 'intake_reupload_request':
        return this.#askAgain(body);
    }
  }

  /** Customers are asked to send a file once more. */
  #askAgain({ action, submit_id, content_codes }: Body): Body {
    if (action === 'auto_send') {
      return { ok: true, code: 'accepted', sent: content_codes, skipped: [], sent_at: '2026-01-05 09:31:00' };
    }
    const files = this.intakeFiles.filter((file) => file['submit_id'] === submit_id);
    return {
      ok: true,
      submitted_at: files[0]?.['submitted_at'],
      content_codes: files.map(({ content_code }) => content_code),
    };
  }

  /** One row for each submission, as the first of its files tells it. */
  #submissions(): Body[] {
    const bySubmission = new Map(this.intakeFiles.toReversed().map((file) => [file['submit_id'], file]));
    return [...bySubmission.values()];
  }

  #showPage(url: string, cookie: string | undefined, response: ServerResponse): void {
    if (url === '/bridge/manager/submissions') return void response.end(JSON.stringify(this.#submissions()));
    this.pages.push({ url, cookie });
    if (url === '/bridge/manager/') {
      response.writeHead(200, { 'content-type': 'text/html' });
      return void response.end(managerPage({ showsDirect: this.managerShowsDirect }));
    }
    const isLogin = url.startsWith('/login');
    const cookies = [LOGIN_COOKIE, `moxtrel_login_id=${LOGIN_ID}`].map((one) => `${one}; Path=/; Max-Age=3600`);
    const login = isLogin && { 'set-cookie': cookies };
    response.writeHead(200, { 'content-type': 'text/html', ...login });
    response.end(`<!doctype html><body style="font: 24px sans-serif; color: white">A page of the web service: ${url}
      <script>
        addEventListener('message', ({ data }) => { window.heard = data; });
        const post = (type, payload) => postMessage({ type, payload, nonce: window.qkAdmin?.nonce });
        if (${isLogin} && window.qkAdmin) post('QK_ADMIN_LOGIN_SUCCESS', { userId: '${LOGIN_ID}' });
      </script>`);
  }
}
