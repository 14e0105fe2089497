import { execFileSync } from 'node:child_process';
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { exitOf, TestApplication } from './testApplication.ts';

let application: TestApplication;
beforeEach(() => {
  application = new TestApplication();
});
afterEach(() => application.remove());

test('the window’s page works with the application, and nothing is left when it quits in the middle of a run', async () => {
  const main = await application.startForTools();
  await vi.waitFor(() => application.run('qk.invoke("settings:load", "language")'));

  // Page → channel → service → event → page.
  const event = await application.run(`new Promise((resolve) => {
    qk.on('mediator:event', ({ event }) => event === 'NestSettingsChanged' && resolve(event));
    qk.invoke('settings:save', 'nesting_options', { width: 300 });
  })`);
  expect(event).toBe('NestSettingsChanged');
  expect(JSON.parse(readFileSync(join(application.userDataDir, 'settings/nesting_options.json'), 'utf8'))).toEqual({
    width: 300,
  });

  // Files too large for one message between page and application.
  const large = join(application.userDataDir, 'large.pdf');
  writeFileSync(large, Buffer.alloc(60e6, 'x'));
  expect(
    await application.run(
      `qk.invoke('fs:readFileArrayBuffer', ${JSON.stringify(large)}).then(({ byteLength }) => byteLength)`,
    ),
  ).toBe(60e6);

  // Work in other processes, which stay a while for the next batch.
  const square = [0, 10].flatMap((x) => [
    { x, y: x },
    { x, y: 10 - x },
  ]);
  const batch = JSON.stringify({ pairs: [{ A: square, B: square }] });
  expect(await application.run(`qk.invoke('nfp:batch', ${batch})`)).toEqual([[expect.any(Array)]]);

  // An engine run that never ends: it waits for a file that nobody writes.
  const job = join(application.userDataDir, 'job');
  mkdirSync(job);
  execFileSync('mkfifo', [join(job, 'original.pdf')]);
  await application.run(`qk.invoke('pdf:preview', { pdfPath: '${job}/original.pdf', outputPath: '${job}/1.png' }), 0`);
  await vi.waitFor(() => expect(application.processes().join()).toContain('pdf_thumb'));

  const asked = Date.now();
  main.kill('SIGTERM');
  expect(await exitOf(main)).toBe(0);
  expect(Date.now() - asked).toBeLessThan(30_000); // Long before the engine run would be given up.
  await vi.waitFor(() => expect(application.processes()).toEqual([]));
});

test('the application ends, though it still waits for a file that nobody gives it', async () => {
  const main = await application.startForTools();
  await vi.waitFor(() => application.run('qk.invoke("settings:load", "language")'));
  const silent = join(application.userDataDir, 'silent');
  execFileSync('mkfifo', [silent]); // As on a share that is gone, opening it has no end.
  await application.run(`qk.invoke('fs:readFileBase64', ${JSON.stringify(silent)}), 0`);
  main.kill('SIGTERM');
  await exitOf(main);
  await vi.waitFor(() => expect(application.processes()).toEqual([]));
});

test('a second start leaves the stage to the first', async () => {
  const first = application.start();
  await vi.waitFor(() => expect(application.log('daemon-debug.log')).toContain('daemon is ready'));
  const second = application.start();
  expect(await exitOf(second)).toBe(0);
  expect(application.log().match(/=== main process boot/g)).toHaveLength(2);
  expect(first.exitCode).toBeNull();

  first.kill('SIGTERM');
  expect(await exitOf(first)).toBe(0);
  await vi.waitFor(() => expect(application.processes()).toEqual([]));
});
