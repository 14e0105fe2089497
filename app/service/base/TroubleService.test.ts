import { expect, test, vi } from 'vitest';
import { ServiceMediator } from './ServiceMediator.ts';
import { TroubleService } from './TroubleService.ts';

async function startTroubles() {
  const serviceMediator = new ServiceMediator();
  const troubles = new TroubleService({ serviceMediator });
  serviceMediator.setServices({ troubles });
  const told: unknown[] = [];
  serviceMediator.addObserver('TroubleChanged', null, ({ spot, trouble }) => void told.push([spot, trouble]));
  await troubles.start();
  return { troubles, told };
}

test('what happened once is told after a restart, too, until somebody has read of it', async () => {
  const aside = { spot: 'hotfolder-aside', trouble: { kind: 'filesAside', folder: '/bins', files: ['a.ai'] } } as const;
  const first = await startTroubles();
  await first.troubles.respondToTroubleChanged({ spot: 'engine', trouble: { kind: 'engineSlow' } });
  await first.troubles.respondToTroubleChanged(aside);

  const second = await startTroubles();
  await vi.waitFor(() => expect(second.told).toEqual([[aside.spot, aside.trouble]]));
  await second.troubles.respondToTroubleChanged({ ...aside, trouble: null });

  const third = await startTroubles();
  third.troubles.mediator.notification('TroubleChanged', { spot: 'output', trouble: null });
  await vi.waitFor(() => expect(third.told).toEqual([['output', null]]));
});
