/*
 * Runs the index of received files against real files in a staged folder, with its lists kept in a
 * directory beside the customer's folder. The age of a file is set by hand through its
 * modification time, because the scan accepts only files older than the one it is asked about.
 * Hash and size are taken from the file on disk, so a file has to be put there before it is
 * remembered or looked for.
 */
import { readdirSync, readFileSync, renameSync, rmSync, utimesSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { beforeEach, expect, test } from 'vitest';
import { fileSha256 } from '../../../node/fileSha256.ts';
import { intakeStage } from '../intakeStage.ts';
import { IntakeSameFileIndex } from './IntakeSameFileIndex.ts';

let stage: ReturnType<typeof intakeStage>;
let index: IntakeSameFileIndex;
let dir: string;
let customer: string;

beforeEach(() => {
  stage = intakeStage();
  dir = join(stage.base, 'known');
  index = new IntakeSameFileIndex(dir, stage.core.logger);
  customer = join(stage.base, 'Kim');
});

/** Puts a file there that came so many minutes ago. */
function put(name: string, content: string, minutesAgo: number): string {
  stage.put({ [name]: content });
  const time = new Date(Date.now() - minutesAgo * 60_000);
  utimesSync(join(stage.base, name), time, time);
  return join(stage.base, name);
}

async function earlierThan(name: string, prior?: Parameters<IntakeSameFileIndex['findEarlier']>[2]) {
  const filePath = join(customer, name);
  return index.findEarlier(customer, { filePath, name, ...(await fileSha256(filePath)) }, prior);
}

async function remember(name: string, submittedAt: string | null = null): Promise<void> {
  await index.remember(customer, { name, ...(await fileSha256(join(customer, name))), submittedAt });
}

test('a file that came before is known again, also when it is gone', async () => {
  put('Kim/a.pdf', 'same', 9);
  await remember('a.pdf', '2026-11-05 05:30:00');
  // The list holds this very content, but under the file's own name, and that entry is no match
  // for itself.
  expect(await earlierThan('a.pdf')).toBeNull();
  // With the file deleted, only the list can still tell that its content came before.
  rmSync(join(customer, 'a.pdf'));
  put('Kim/b.ai', 'same', 0);
  expect(await earlierThan('b.ai')).toMatchObject({
    name: 'a.pdf',
    submittedAt: '2026-11-05 05:30:00',
    source: 'index',
  });
  // Remembering a name again replaces its entry and moves it to the front, so the list ends with
  // two items, newest first.
  await remember('b.ai');
  await remember('b.ai');
  const [list] = readdirSync(dir);
  expect(JSON.parse(readFileSync(join(dir, list!), 'utf8')).items.map(({ name }: { name: string }) => name)).toEqual([
    'b.ai',
    'a.pdf',
  ]);
});

test('in folders without a list the files themselves are compared: older ones, and none of ours', async () => {
  put('Kim/b.pdf', 'same', 5);
  put('Kim/later.pdf', 'same', 1);
  // Has the same size as b.pdf, four bytes, so only the hash tells them apart; later.pdf drops out
  // by age, 1 minute against 5.
  put('Kim/other.pdf', 'else', 9);
  put('Kim/b_보정.pdf', 'same', 9);
  expect(await earlierThan('b.pdf')).toBeNull();
  put('Kim/Originals/a.pdf', 'same', 9);
  expect(await earlierThan('b.pdf')).toMatchObject({ name: 'a.pdf', source: 'scan', submittedAt: null });
});

test('a file that was asked for again is compared with the first one, whatever its name', async () => {
  put('Lee/b.pdf', 'same', 9);
  put('Kim/b.pdf', 'same', 0);
  // The file's own name is left out only in its own folder, so b.pdf in the prior folder counts as
  // a match.
  expect(await earlierThan('b.pdf', [{ folder: join(stage.base, 'Lee'), where: 'parent' }])).toMatchObject({
    name: 'b.pdf',
    where: 'parent',
  });
});

test('a list that is no list any more is set aside, and old ones are forgotten', async () => {
  put('Kim/a.pdf', 'a', 0);
  await remember('a.pdf');
  const [list] = readdirSync(dir);
  writeFileSync(join(dir, list!), '{"items":');
  await remember('a.pdf');
  // One is the unreadable list that was set aside, the other the new list written in its place.
  expect(readdirSync(dir)).toHaveLength(2);

  const day = 24 * 60;
  renameSync(put(`known/${'a'.repeat(24)}.json`, '{}', 61 * day), join(dir, `${'a'.repeat(24)}.json`));
  put(`known/${'b'.repeat(24)}.json`, '{}', 59 * day);
  // Older than the 60 days, but its name is not 24 hex digits, so pruning leaves it alone.
  put('known/notes.json', '{}', 99 * day);
  await index.prune();
  expect(readdirSync(dir)).not.toContain(`${'a'.repeat(24)}.json`);
  expect(readdirSync(dir)).toHaveLength(4);
});
