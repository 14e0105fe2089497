import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { ImposeStage } from '../../service/impose/imposeStage.ts';
import { createMemoryShell } from '../memoryShell.ts';
import { imposeAnswers } from './imposeChannels.ts';

const { engine } = vi.hoisted(() => ({ engine: { run: async (_request: never): Promise<unknown> => undefined } }));
vi.mock('../../service/impose/runImpose.ts', () => ({
  runImpose: (request: never) => engine.run(request),
  imposeFont: () => 'font',
}));

const { ask, host, services, shell } = await createMemoryShell();
shell.desk.answer(imposeAnswers(shell));

test('Only the window learns of books and their paths', async () => {
  expect(await ask('impose:state')).toBeNull();
  const stage = new ImposeStage();
  engine.run = stage.engine as never;
  services.impose = stage.service;
  const view = await host.openMainWindow({ title: '', width: 100, height: 100, theme: 'dark' });
  await view.page.load('https://example.com/');
  expect(await host.channels.request(view.page.sender(), 'impose:state')).toBeNull();

  const paths = [stage.put('a.pdf'), stage.put('b.PDF'), stage.put('c.ai')];
  const added = (await ask('impose:jobs:add', { paths, presetId: '' })) as { ids: string[] };
  expect(added).toEqual({ ok: true, ids: [expect.any(String), expect.any(String)], skipped: 1 });
  expect(await ask('impose:jobs:add')).toEqual({ ok: true, ids: [], skipped: 0 });

  stage.answer = () => ({ warnings: [{ code: 'outer_bleed_cut' }] });
  const [id] = added.ids;
  await ask('impose:jobs:rerun', id);
  await stage.settled();
  expect(await ask('impose:jobs:export', id, { mode: 'save', ack: true })).toEqual({ ok: false, reason: 'canceled' });
  const savePath = join(stage.folder, 'saved.pdf');
  host.dialogs.savePath = savePath;
  expect(await ask('impose:jobs:export', id, { mode: 'save', ack: 'yes' })).toMatchObject({ reason: 'needs_ack' });
  expect(await ask('impose:jobs:export', id, { mode: 'save', ack: true })).toEqual({ ok: true, path: savePath });
  expect(await ask('impose:jobs:showExported', id)).toEqual({ ok: true });
  expect(await ask('impose:jobs:showExported', added.ids[1])).toEqual({ ok: false });
  expect(await ask('impose:auto:openFolder', 'saddle')).toEqual({ ok: false });
});
