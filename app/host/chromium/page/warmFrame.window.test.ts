import { afterAll, expect, test, vi } from 'vitest';
import { APP_ORIGIN } from '../../../shared/address.ts';
import { TestHost } from '../testHost.ts';

vi.mock(import('./warmFrame.ts'), async (original) => {
  const module = await original();
  return { ...module, warmFrame: (browser, frame) => module.warmFrame(browser, frame, 1) };
});

const home = new TestHost({ 'renderer/index.html': '<!doctype html><title>Test</title>' });
afterAll(() => home.remove());

test('the window shows its page also on a machine too busy to prepare the frame in time', async () => {
  const host = await home.start();
  await host.session().clearCaches();
  const { page } = await host.openMainWindow({ title: 'Test', width: 1000, height: 700, theme: 'dark' });
  await page.load(`${APP_ORIGIN}/renderer/index.html`);
  expect(await page.runScript('document.title')).toBe('Test');
});
