import { mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { TestApplication } from './testApplication.ts';
import { pageOf } from './testPage.ts';

const application = new TestApplication();
const home = mkdtempSync(join(tmpdir(), 'intake-files-'));
const savePath = mkdtempSync(join(tmpdir(), 'intake-folders-'));

beforeAll(async () => {
  application.saveSettings({ language: { lang: 'en' }, customer_intake: { savePath, inspect: false } });
  writeFileSync(join(application.userDataDir, 'qk_auth_session.json'), '{"user":{"email":"shop@print.example"}}');
  await application.startForTools();
  await pageOf(application).shows('#pageTitle', 'Customer Intake');
});
afterAll(async () => {
  await application.remove();
  for (const folder of [home, savePath]) rmSync(folder, { recursive: true });
});

it('answers all the while a thousand files are put in', async () => {
  const paths = Array.from({ length: 1000 }, (_, at) => join(home, `${at}.pdf`));
  for (const path of paths) writeFileSync(path, path);
  const script = `(async () => {
    const { token } = await qk.invoke('intake:direct:add', ${JSON.stringify(paths)});
    const { folder } = await qk.invoke('intake:direct:confirm', token, true);
    for (let longest = 0, asked = 1; ; asked++) {
      const began = performance.now();
      await qk.invoke('intake:direct:gate');
      await new Promise((resolve) => setTimeout(resolve, 5));
      longest = Math.max(longest, performance.now() - began);
      const [batch] = asked % 50 ? [] : await qk.invoke('intake:direct:list');
      if (batch?.status === 'done') return { folder, longest };
    }
  })()`;
  const { folder, longest } = (await application.run(script)) as { folder: string; longest: number };
  expect(readdirSync(folder)).toHaveLength(1000);
  expect(longest).toBeLessThan(1000);
});
