import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { chmodSync, mkdirSync, readdirSync, readFileSync, readlinkSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { scriptForProcess } from '../desktop/testProcess.ts';
import { findBrowser } from './browser/findBrowser.ts';
import { TestHost } from './testHost.ts';

const home = new TestHost({ 'renderer/index.html': '<!doctype html>' });
let script: Awaited<ReturnType<typeof scriptForProcess>>;
const started: ChildProcess[] = [];
const desktop = join(home.dir, 'Desktop');

/** An application that does nothing but run its host. Told a code, it notes it in a cookie and ends with it. */
async function startApplication(
  until: 'launched' | 'ready' | `knows ${number}` = 'ready',
  environment: NodeJS.ProcessEnv = {},
): Promise<ChildProcess> {
  const application = spawn(process.execPath, [script.path], {
    stdio: ['pipe', 'pipe', 'inherit'],
    env: { ...process.env, HOME: home.dir, ...environment },
  });
  started.push(application);
  for (let said = ''; !said.includes(until); ) said += (await once(application.stdout!, 'data'))[0];
  return application;
}

/** Process ids of all browsers of our profile, the main one first. */
function browsers(): number[] {
  return readdirSync('/proc')
    .map(Number)
    .filter((pid) => {
      try {
        return pid && readFileSync(`/proc/${pid}/cmdline`, 'utf8').includes(`--user-data-dir=${home.userDataDir}`);
      } catch {
        return false; // It has ended meanwhile.
      }
    })
    .sort((a, b) => a - b);
}

/** Ports on which a process waits for somebody to call. */
function openPorts(pid: number): number[] {
  const sockets = new Set(
    readdirSync(`/proc/${pid}/fd`).flatMap((fd) => {
      try {
        return /socket:\[(\d+)\]/.exec(readlinkSync(`/proc/${pid}/fd/${fd}`))?.[1] ?? [];
      } catch {
        return []; // Closed meanwhile.
      }
    }),
  );
  const LISTENING = '0A';
  return ['tcp', 'tcp6'].flatMap((kind) =>
    readFileSync(`/proc/net/${kind}`, 'utf8')
      .split('\n')
      .map((line) => line.trim().split(/\s+/))
      .filter((fields) => fields[3] === LISTENING && sockets.has(fields[9] ?? ''))
      .map((fields) => Number.parseInt(fields[1]!.split(':')[1]!, 16)),
  );
}

beforeAll(async () => {
  mkdirSync(desktop);
  script = await scriptForProcess(`
    import { createChromiumHost } from '../chromium/index.ts';
    const host = createChromiumHost({
      userDataDir: ${JSON.stringify(home.userDataDir)},
      appDir: ${JSON.stringify(home.appDir)},
      headless: true,
      log: () => {},
    });
    await host.launch();
    console.log('launched');
    await host.start();
    console.log('ready');
    const session = host.session('persist:other');
    for (const { name } of await session.cookies()) console.log('knows', name);
    const rules = { path: '/', secure: true, httpOnly: true, sameSite: 'lax', expirationDate: Date.now() / 1000 + 60 };
    process.stdin.on('data', async (code) => {
      await session.setCookie('https://site.invalid/', { ...rules, name: String(code), value: '' });
      await host.life.exit(Number(code));
    });
  `);
});

afterAll(async () => {
  for (const application of started) application.kill('SIGKILL');
  await vi.waitFor(() => expect(browsers()).toEqual([]));
  await script.remove();
  await home.remove();
});

test('the browser leaves no icon on the desktop, from where the window would open without the application', async () => {
  const application = await startApplication();
  expect(readdirSync(desktop)).toEqual([]);
  application.kill('SIGKILL');
});

test('nobody else can call the application or its browser, and both end together', async () => {
  const application = await startApplication();
  const [browser] = browsers();
  expect(openPorts(browser!)).toEqual([]);
  const ports = openPorts(application.pid!);
  expect(ports).toHaveLength(1);
  for (const path of ['/', '/json/version', '/local/%2Fetc%2Fpasswd', '/renderer/index.html']) {
    const answer = await fetch(`http://127.0.0.1:${ports[0]}${path}`);
    expect([path, await answer.text()]).toEqual([path, '']);
  }
  expect((await fetch(`http://127.0.0.1:${ports[0]}/shell.js`, { method: 'POST' })).status).toBe(404);

  application.stdin!.write('3');
  expect(await once(application, 'exit')).toEqual([3, null]);
  expect(browsers()).toEqual([]);
  // What the browser has kept in the last moment is still there at the next start.
  (await startApplication('knows 3')).kill('SIGKILL');
});

test('a browser that first starts itself anew, as after an update on Windows, is started again', async () => {
  const starts = join(home.dir, 'starts');
  const browser = home.write(
    'browser',
    `#!/bin/sh\necho >> '${starts}'\n[ $(wc -l < '${starts}') -le 2 ] || exec '${findBrowser()}' "$@"\n`,
  );
  chmodSync(browser, 0o755);
  const application = await startApplication('ready', { QK_BROWSER: browser });
  expect(readFileSync(starts, 'utf8')).toHaveLength(3);
  application.kill('SIGKILL');
  await vi.waitFor(() => expect(browsers()).toEqual([]));
});

test('a killed application leaves no browser, not even one that is only starting', async () => {
  for (const until of ['ready', 'launched'] as const) {
    const application = await startApplication(until);
    // A while before it answers, the browser does not notice what becomes of its application.
    if (until === 'launched') await new Promise((resolve) => setTimeout(resolve, 200));
    expect(browsers()).not.toEqual([]);
    application.kill('SIGKILL');
    await vi.waitFor(() => expect(browsers()).toEqual([]));
  }
});
