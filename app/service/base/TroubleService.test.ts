/*
 * Runs the service through restarts: each `startTroubles` builds a new bus and a new service, so
 * only the stored file links one to the next. That file is removed before each test, not between
 * restarts. What a service tells is collected in `told` as pairs of spot and trouble.
 */
import { rmSync } from 'node:fs';
import { join } from 'node:path';
import { beforeEach, expect, test, vi } from 'vitest';
import { runtime } from '../../node/runtime.ts';
import type { Trouble } from '../../shared/troubles.ts';
import { ServiceMediator } from './ServiceMediator.ts';
import { TroubleService } from './TroubleService.ts';

beforeEach(() => rmSync(join(runtime().userDataDir, 'unread-troubles.json'), { force: true }));

async function startTroubles() {
  const bus = new ServiceMediator();
  const troubles = new TroubleService({ serviceMediator: bus, logger: console });
  bus.setServices({ troubles });
  const told: unknown[] = [];
  // Observing begins before `start`, because `start` itself tells the stored troubles.
  bus.addObserver('TroubleChanged', null, ({ spot, trouble }) => void told.push([spot, trouble]));
  await troubles.start();
  return { bus, told };
}

test('what happened once is told after a restart, too, until somebody has read of it', async () => {
  const aside = { spot: 'hotfolder-aside', trouble: { kind: 'filesAside', folder: '/bins', files: ['a.ai'] } } as const;
  const first = await startTroubles();
  first.bus.notification('TroubleChanged', { spot: 'engine', trouble: { kind: 'engineSlow' } });
  await first.bus.request('KeepUntilRead', aside);

  const second = await startTroubles();
  // The engine trouble was only in the first service's memory, so it is missing here.
  await vi.waitFor(() => expect(second.told).toEqual([[aside.spot, aside.trouble]]));
  second.bus.notification('TroubleChanged', { ...aside, trouble: null });
  await second.bus.request('KeepUntilRead', { spot: 'jobs-replaced', trouble: { kind: 'databaseReplaced' } });

  const third = await startTroubles();
  await vi.waitFor(() => expect(third.told).toEqual([['jobs-replaced', { kind: 'databaseReplaced' }]]));
});

test('what is found later joins what nobody has read yet, and what is found again after a crash does not', async () => {
  const found = (batch: string, ...files: string[]): Trouble => ({ kind: 'directInterrupted', files, about: [batch] });
  // The second find adds nothing, as batch 1 is already in `about`. The third brings batch 2, so
  // its files are appended, and `a.pdf` stands there twice: names are not deduplicated.
  const finds = [found('1', 'a.pdf'), found('1', 'a.pdf'), found('2', 'b.pdf', 'a.pdf')];
  for (const trouble of finds) {
    await (await startTroubles()).bus.request('KeepUntilRead', { spot: 'direct_intake', trouble });
  }
  const { told, bus } = await startTroubles();
  const names = Array.from({ length: 1000 }, (_, index) => `${index}.txt`);
  const aside = (name: string): Trouble => ({ kind: 'filesAside', files: [name] });
  // Requests made before the queued write begins share it, so a thousand finds lead to few
  // notifications. Without `about`, each find is joined to the earlier ones.
  await Promise.all(
    names.map((name) => bus.request('KeepUntilRead', { spot: 'hotfolder-aside', trouble: aside(name) })),
  );
  await vi.waitFor(() => expect(told.at(-1)).toEqual(['hotfolder-aside', { kind: 'filesAside', files: names }]));
  expect(told[0]).toMatchObject(['direct_intake', { files: ['a.pdf', 'b.pdf', 'a.pdf'] }]);
  expect(told.length).toBeLessThan(5); // Each of them names all files.
});
