import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { basename, join } from 'node:path';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { makeZip } from '../../../../engine/testing/makeZip.ts';
import type { PeerMessage } from '../../../shared/mediator/events.ts';
import { intakeStage } from '../intakeStage.ts';
import { R2Service } from '../R2Service.ts';

const home = mkdtempSync(join(tmpdir(), 'direct-road-'));
const stage = intakeStage();
const intake = new R2Service({ serviceMediator: stage.bus, logger: stage.core.logger }, () => undefined);
const usage: PeerMessage[] = [];
stage.bus.addObserver('SocketClientToServer', null, (message) => void usage.push(message));

beforeAll(async () => {
  await stage.set({ originalsMode: 'separate', inspect: false }); // So many files take their time there.
  await intake.start();
});
afterAll(async () => {
  await intake.stop();
  rmSync(home, { recursive: true });
});

test('an archive that was put in is unpacked beside the other files', async () => {
  writeFileSync(join(home, 'a.pdf'), 'a');
  makeZip(join(home, 'more.zip'), [{ name: 'b.pdf' }, { name: 'inside/c.pdf' }]);
  const { folder, id } = await intake.addDirectIntake([join(home, 'a.pdf'), join(home, 'more.zip')], {
    confirmed: false,
  });
  await vi.waitFor(() => expect(usage[0]).toMatchObject({ detail: { files: 2, ok: 4, failed: 0 } }));
  expect(readdirSync(folder!, { recursive: true }).sort()).toEqual([
    '_검사결과.txt',
    'a.pdf',
    'b.pdf',
    'inside_c.pdf',
    '원본',
    join('원본', 'a.pdf'),
    join('원본', 'more.zip'),
  ]);
  expect(await intake.listDirectIntakes()).toMatchObject([{ id, files: 2, entries: 4, status: 'done' }]);
});

// Under Wine every file takes a tenth of a second.
test.skipIf(process.platform === 'win32')(
  'the application answers all the while five hundred files are put in',
  async () => {
    const paths = Array.from({ length: 500 }, (_, at) => join(home, `customer file ${at}.pdf`));
    for (const path of paths) writeFileSync(path, path);
    const turns = measureTurns();
    const { folder, id } = await intake.addDirectIntake(paths, { confirmed: true });
    await vi.waitFor(() => expect(usage[1]).toMatchObject({ detail: { files: 500, ok: 500 } }), { interval: 200 });
    await intake.flushIntakeResults();
    expect(turns.longestShare()).toBeLessThan(1 / 16);

    const names = paths.map((path) => basename(path));
    expect(readdirSync(folder!).sort()).toEqual([...names, '원본'].sort());
    for (const path of paths) expect(readFileSync(join(folder!, basename(path)), 'utf8')).toBe(path);
    const { jobs } = (await intake.getDirectIntakeDetail(id!))!;
    expect(jobs.filter(({ kind, state }) => kind === 'download' && state === 'done')).toHaveLength(500);
  },
);

/** Known to Node.js from version 24 on. */
const { threadCpuUsage } = process as unknown as { threadCpuUsage: typeof process.cpuUsage };

/**
 * The longest that this thread has worked without listening, as a share of all its work: so it says the same on a slow
 * machine, and on one that is busy with other things.
 */
function measureTurns(): { longestShare(): number } {
  const workSince = (before: NodeJS.CpuUsage) => {
    const { user, system } = threadCpuUsage(before);
    return user + system;
  };
  const start = threadCpuUsage();
  let [longest, last] = [0, start];
  const timer = setInterval(() => {
    longest = Math.max(longest, workSince(last));
    last = threadCpuUsage();
  }, 1);
  return {
    longestShare: () => {
      clearInterval(timer);
      return longest / workSince(start);
    },
  };
}
