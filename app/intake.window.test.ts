import { mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import { TestApplication } from './testApplication.ts';
import { WebServiceStandIn } from './testing/WebServiceStandIn.ts';
import { pageOf } from './testPage.ts';

const application = new TestApplication();
const web = await new WebServiceStandIn().open();
const home = mkdtempSync(join(tmpdir(), 'intake-files-'));
const savePath = mkdtempSync(join(tmpdir(), 'intake-folders-'));

beforeAll(async () => {
  application.saveSettings({ language: { lang: 'en' }, customer_intake: { savePath, inspect: false } });
  writeFileSync(join(application.userDataDir, 'qk_auth_session.json'), '{"user":{"email":"shop@print.example"}}');
  process.env['QK_WEB_SERVICE'] = web.setting;
  web.addIntakeFile('', { submit_id: 'submit-7' });
  await application.startForTools();
  await pageOf(application).shows('#pageTitle', 'Customer Intake');
});
afterAll(async () => {
  await application.remove();
  await web.close();
  for (const folder of [home, savePath]) rmSync(folder, { recursive: true });
});

it('answers all the while a thousand files are put in', async () => {
  const paths = Array.from({ length: 1000 }, (_, at) => join(home, `${at}.pdf`));
  for (const path of paths) writeFileSync(path, path);
  const script = `(async () => {
    const { token } = await qk.invoke('intake:direct:add', ${JSON.stringify(paths)});
    const { folder } = await qk.invoke('intake:direct:confirm', token, true);
    const start = performance.now();
    for (let longest = 0, asked = 1; ; asked++) {
      const began = performance.now();
      await qk.invoke('intake:direct:gate');
      await new Promise((resolve) => setTimeout(resolve, 5));
      longest = Math.max(longest, performance.now() - began);
      const [batch] = asked % 50 ? [] : await qk.invoke('intake:direct:list');
      if (batch?.status === 'done') return { folder, share: longest / (performance.now() - start) };
    }
  })()`;
  const { folder, share } = (await application.run(script)) as { folder: string; share: number };
  expect(readdirSync(folder)).toHaveLength(1000);
  expect(share).toBeLessThan(1 / 4); // Of the whole time, which is longer on a busy machine.
});

it('lists every file, and draws only those in sight', async () => {
  const { click, shows, run } = pageOf(application);
  await shows('#intakeJobsChip', 'Done: 1000 files — View results');
  await click('#intakeJobsChip');
  await shows('.result-summary', '1000 of 1000 files finished');
  await shows('.result-row:nth-child(2) .stages', '✓ Copy');
  const drawn = `document.querySelectorAll('.result-row').length + ' ' + document.querySelectorAll('.stages').length`;
  expect(await run(drawn)).toMatch(/^1000 \d\d$/);

  await run(`document.querySelector('.result-row:last-child').scrollIntoView()`);
  await shows('.result-row:last-child .stages', '✓ Copy');
  await application.press('Escape');
  expect(await run('intakeJobsChip.checkVisibility()')).toBe(false); // Its results have been looked at.
});

it('shows the manager page what was put in, and takes it off the list from there', async () => {
  const look = (script: string) => application.run(script, web.origin);
  const shows = (selector: string, length: number) =>
    vi.waitFor(async () => expect(await look(`document.querySelectorAll('${selector}').length`)).toBe(length));
  await application.run(`window.heard = []; qk.on('mediator:event', ({ event }) => heard.push(event))`);
  await shows('#submissions [data-id=submit-7]', 1);
  await shows('#direct [data-id]', 1);
  await vi.waitFor(async () => expect(await look(`direct.querySelector('tr').textContent`)).toContain('done10001000'));
  await vi.waitFor(async () => expect(await application.run(`qk.invoke('intake:direct:tab')`)).toEqual({ on: true }));
  expect(await application.run('intakeDirectHistoryBtn.checkVisibility()')).toBe(false); // The same list.

  await look(`{
    const dataTransfer = new DataTransfer();
    dataTransfer.items.add(new File([], 'design.pdf'));
    dispatchEvent(new DragEvent('dragover', { dataTransfer }));
    for (const does of ['Results', 'Delete']) direct.querySelector('[data-does=' + does + ']').click();
  }`);
  await shows('#direct [data-id]', 0);
  expect(await look('answer')).toEqual({ ok: true, deleted: 1, busy: 0, missing: 0, invalid: 0 });
  const heard = ['IntakeDirectDragHint', 'IntakeJobsOpenDirect'];
  expect(await application.run('heard')).toEqual(expect.arrayContaining(heard));
  expect(readdirSync(savePath)).not.toEqual([]);
});
