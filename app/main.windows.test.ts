import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { WindowsApplication } from '../tools/windows/WindowsApplication.ts';

let application: WindowsApplication;
beforeEach(async () => {
  application = await new WindowsApplication().prepare();
});
afterEach(() => application.remove());

const soon = { timeout: 60_000, interval: 100 };

test('the window’s page works with the application, and the engine is ready', async () => {
  application.start();
  await vi.waitFor(() => application.run('qk.invoke("settings:load", "language")'), soon);
  await vi.waitFor(() => expect(application.log('daemon-debug.log')).toContain('daemon is ready'), soon);
});
