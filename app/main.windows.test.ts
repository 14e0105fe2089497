import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { WindowsApplication } from '../tools/windows/WindowsApplication.ts';
import { exitOf } from './testApplication.ts';

let application: WindowsApplication;
beforeEach(async () => {
  application = await new WindowsApplication().prepare();
});
afterEach(() => application.remove());

/** The window answers, and the engine takes orders. */
async function isReady(starts = 1): Promise<void> {
  await vi.waitFor(() => application.run('qk.invoke("settings:load", "language")'));
  const ready = () => application.log('daemon-debug.log').match(/daemon is ready/g);
  await vi.waitFor(() => expect(ready()).toHaveLength(starts));
}

test('a second start leaves the stage to the first, and closing the window ends everything', async () => {
  const first = application.start();
  await isReady();
  expect(await exitOf(application.start())).toBe(0);
  expect(application.log().match(/=== main process boot/g)).toHaveLength(2);
  expect(first.exitCode).toBeNull();

  await application.closeWindow();
  expect(await exitOf(first)).toBe(0);
  await vi.waitFor(() => expect(application.processes()).toEqual([]));
});

test('when the application is killed, browser and engine go, and the next start works', async () => {
  application.start().kill('SIGKILL');
  await vi.waitFor(() => expect(application.processes()).toEqual([]));
  const first = application.start();
  await isReady();
  first.kill('SIGKILL');
  await vi.waitFor(() => expect(application.processes()).toEqual([]));
  // As the user starts it: the program hands over to one with more threads.
  application.environment = { UV_THREADPOOL_SIZE: '' };
  expect(await exitOf(application.start())).toBe(0);
  await isReady(2);
});

test('without a browser, a box tells in the user’s language what to do', async () => {
  application.saveSettings({ language: { lang: 'ja' } });
  application.environment = { QK_BROWSER: '' };
  expect(await exitOf(application.start())).toBe(1);
  expect(JSON.parse(application.log('powershell.log'))).toEqual({
    message: expect.stringMatching(/Google Chrome が必要ですが[\s\S]+google\.com\/chrome/),
  });
});
