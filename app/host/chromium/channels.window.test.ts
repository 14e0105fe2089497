import { afterAll, beforeAll, describe, expect, test, vi } from 'vitest';
import { APP_ORIGIN, localFileAddress } from '../../shared/address.ts';
import type { HostWindow, Sender } from '../index.ts';
import type { ChromiumHost } from './ChromiumHost.ts';
import { TestHost } from './testHost.ts';

const home = new TestHost({
  'renderer/index.html': `<!doctype html><title>Test</title>
    <div id="target" style="position: absolute; inset: 0"></div>
    <iframe src="frame.html"></iframe>`,
  'renderer/frame.html': '<!doctype html><p>Frame</p>',
  'page/main.js': `
    globalThis.app = {
      invoke: (channel, ...args) => hostPage.invoke(channel, ...args),
      send: (channel, payload) => hostPage.send(channel, payload),
      path: (file) => hostPage.pathForFile(file),
      greeting: hostPage.argument('greeting'),
      heard: [],
    };
    app.stop = hostPage.on('news', (payload) => app.heard.push(payload));
  `,
});
let host: ChromiumHost;
let window: HostWindow;
let run: (script: string) => Promise<unknown>;

beforeAll(async () => {
  host = await home.start();
  window = await host.openMainWindow({
    title: 'Test',
    width: 1000,
    height: 700,
    theme: 'dark',
    script: 'main',
    arguments: { greeting: 'hello' },
  });
  run = (script) => window.page.runScript(script);
  await window.page.load(`${APP_ORIGIN}/renderer/index.html`);
});

afterAll(() => home.remove());

describe('a page and the application', () => {
  test('ask, answer and fail, and the application knows who asked', async () => {
    const senders: Sender[] = [];
    host.channels.handle('add', (sender, a, b) => {
      senders.push(sender);
      return (a as number) + (b as number);
    });
    host.channels.handle('fail', () => {
      throw new Error('No paper');
    });

    expect(await run('app.invoke("add", 2, 3)')).toBe(5);
    expect(senders).toEqual([{ page: window.page, origin: APP_ORIGIN, isMainFrame: true }]);
    expect(await run('app.invoke("fail").catch((error) => error.message)')).toBe('No paper');
    expect(await run('app.invoke("nobody").catch((error) => error.message)')).toContain('nobody');
    expect(await run('app.greeting')).toBe('hello');
  });

  test('exchange values whole, of any size', async () => {
    const large = new Uint8Array(9e6).fill(7);
    const received: unknown[] = [];
    host.channels.handle('echo', (_, value) => value);
    host.channels.handle('large', () => ({ name: 'sheet', large, text: 'ä'.repeat(5e6) }));
    host.channels.on('note', (_, value) => received.push(value));

    await run('app.send("note", [undefined, new Date(5), new Uint8Array([1, 2]), { $host: "date" }, NaN, "한\\n"])');
    await vi.waitFor(() => expect(received).toHaveLength(1));
    expect(received[0]).toEqual([
      undefined,
      new Date(5),
      new Uint8Array([1, 2]),
      { $host: 'date' },
      Number.NaN,
      '한\n',
    ]);
    expect(await run('app.invoke("echo", new Uint8Array([1, 2]).buffer).then((value) => value.byteLength)')).toBe(2);
    expect(
      await run(`app.invoke("large").then(({ name, large, text }) =>
        [name, large.length, large.every((byte) => byte === 7), text.length])`),
    ).toEqual(['sheet', 9e6, true, 5e6]);
    expect(await run('app.invoke("echo", "x".repeat(5e6)).then((text) => text.length)')).toBe(5e6);
  });

  test('the application tells news in their order until the page stops listening', async () => {
    const long = 'x'.repeat(1e6);
    const news = [{ sheets: 1 }, long, 'short', long, 'last'];
    for (const each of news) window.page.send('news', each);
    await vi.waitFor(async () => expect(await run('app.heard')).toEqual(news));
    await run('app.stop()');
    window.page.send('news', 'unheard');
    expect(await run('new Promise((resolve) => setTimeout(() => resolve(app.heard.length), 50))')).toBe(5);
  });

  test('the page finds no other way to the application than its script, and frames in it find none', async () => {
    const names = `(scope) => [typeof scope.hostPage, typeof scope.app,
      ...Object.getOwnPropertyNames(scope).filter((name) => /^host/.test(name))]`;
    expect(await run(`(${names})(globalThis)`)).toEqual(['undefined', 'object']);
    expect(await run(`(${names})(document.querySelector('iframe').contentWindow)`)).toEqual(['undefined', 'undefined']);
    // A frame as it is in the moment it is made.
    const fresh = 'document.body.appendChild(document.createElement("iframe")).contentWindow';
    expect(await run(`(${names})(${fresh})`)).toEqual(['undefined', 'undefined']);
  });
});

describe('files of this computer', () => {
  test('are known by their path when the user drops or chooses them', async () => {
    const path = home.write('files/주문 1.pdf', 'x');
    await run(`
      target.addEventListener('dragover', (event) => event.preventDefault());
      app.dropped = new Promise((resolve) => target.addEventListener('drop', ({ dataTransfer, clientX }) =>
        resolve([app.path(dataTransfer.files[0]), dataTransfer.files[0].name, clientX])));
      0`);
    const { target } = window.page as unknown as { target: import('./protocol/Connection.ts').Target };
    for (const type of ['dragEnter', 'dragOver', 'drop'] as const) {
      const data = { items: [], files: [path], dragOperationsMask: 1 };
      await target.send('Input.dispatchDragEvent', { type, x: 50, y: 60, data });
    }
    expect(await run('app.dropped')).toEqual([path, '주문 1.pdf', 50]);

    await target.send('Page.setInterceptFileChooserDialog', { enabled: true });
    const chooser = new Promise<number>((resolve) =>
      target.on('Page.fileChooserOpened', ({ backendNodeId }) => resolve(backendNodeId!)),
    );
    await run(`{
      const field = document.createElement('input');
      field.type = 'file';
      app.chosen = new Promise((resolve) => field.addEventListener('change', () => resolve(app.path(field.files[0]))));
      field.click();
    }`);
    await target.send('DOM.setFileInputFiles', { files: [path], backendNodeId: await chooser });
    expect(await run('app.chosen')).toBe(path);
    expect(await run('app.path(new File([], "made up"))')).toBe('');
  });

  test('are shown by the application’s own pages, whole or in part', async () => {
    const large = home.write('files/large.pdf', Buffer.from('0123456789'.repeat(1e6)));
    const picture = home.write('files/a #1?.svg', '<svg xmlns="http://www.w3.org/2000/svg" width="7" height="5"/>');
    const read = (
      options: string,
    ) => `fetch(${JSON.stringify(localFileAddress(large))}, ${options}).then(async (answer) =>
      [answer.status, answer.headers.get('content-range'), (await answer.text()).slice(0, 20)])`;
    expect(await run(read('{}'))).toEqual([200, null, '01234567890123456789']);
    expect(await run(read('{ headers: { range: "bytes=5-8" } }'))).toEqual([206, 'bytes 5-8/10000000', '5678']);
    expect(await run(`fetch(${JSON.stringify(localFileAddress('/nowhere'))}).then(({ status }) => status)`)).toBe(404);
    expect(
      await run(`new Promise((resolve, reject) => {
        const image = new Image();
        image.onload = () => resolve([image.naturalWidth, image.naturalHeight]);
        image.onerror = reject;
        image.src = ${JSON.stringify(localFileAddress(picture))};
      })`),
    ).toEqual([7, 5]);
  });
});
