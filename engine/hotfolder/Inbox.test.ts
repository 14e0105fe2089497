/*
 * Runs `Inbox` on a real temporary folder but on an invented clock, so that waits of half a minute
 * take no time. `completeAt` plays the watcher: it looks, asks what is due, then asks whether the
 * file is complete, and gives back the first moment at which all of that holds. Tests about
 * failures and vanished folders call the methods directly with times of their own. Each test
 * starts with an empty folder, while the copy notes lie beside it and stay.
 */
import { appendFileSync, mkdirSync, mkdtempSync, renameSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeEach, expect, test } from 'vitest';
import { copyNote } from '../../app/shared/copyNote.ts';
import { Inbox } from './Inbox.ts';

const root = mkdtempSync(join(tmpdir(), 'inbox-'));
const [folder, notes] = [join(root, 'in'), join(root, 'copies')];
afterAll(() => rmSync(root, { recursive: true }));
beforeEach(() => {
  rmSync(folder, { recursive: true, force: true });
  mkdirSync(folder);
});

const put = (name: string, content: string | Buffer) => writeFileSync(join(folder, name), content);

/** Looks every half second, as the watcher does, and tells when a file was found complete. */
function completeAt(inbox: Inbox, name: string, events: Record<number, () => void> = {}): number | undefined {
  for (let now = 0; now <= 40_000; now += 500) {
    // The change comes before the look, so the same round sees it and the wait starts again at
    // `now`.
    events[now]?.();
    inbox.look(now);
    // An incomplete file stays due, as asking does not move its next try; it is asked again in
    // every round.
    if (inbox.due(now).includes(name) && inbox.isComplete(name, now)) return now;
  }
  return undefined;
}

test('a file is complete when it ends as its kind does and stands still', () => {
  put('whole.pdf', '%PDF-1.4 … %%EOF\n');
  put('reserved.pdf', Buffer.alloc(5000));
  // A size of 0 counts as incomplete without its end being read.
  put('empty.pdf', '');
  put('scan.tif', 'II*');
  expect(completeAt(new Inbox(folder, notes), 'whole.pdf')).toBe(1000);
  expect(completeAt(new Inbox(folder, notes), 'scan.tif')).toBe(5000);
  // Damaged files come in late, so that their jobs can say what is wrong.
  expect(completeAt(new Inbox(folder, notes), 'reserved.pdf')).toBe(30_000);
  expect(completeAt(new Inbox(folder, notes), 'empty.pdf')).toBe(30_000);
});

test('a slow copy is not taken half', () => {
  put('slow.pdf', '%PDF-1.4 …');
  const more = (text: string) => () => appendFileSync(join(folder, 'slow.pdf'), text);
  // The text at 20 s restarts the wait of 30 s, which would have ended at 30 s. The end arrives at
  // 36 s, and a whole file needs one more second: 37 s.
  const complete = completeAt(new Inbox(folder, notes), 'slow.pdf', { 20000: more('…'), 36000: more('%%EOF') });
  expect(complete).toBe(37_000);
});

test('a copy of the application is complete at once, but not a file that has taken its place', () => {
  const note = (name: string) => {
    mkdirSync(notes, { recursive: true });
    writeFileSync(join(notes, name), copyNote(statSync(join(folder, name))));
  };
  for (const name of ['damaged.pdf', 'replaced.pdf']) {
    put(name, '%PDF-1.4 …');
    note(name);
  }
  put('replaced.pdf', '%PDF-1.4 still on its way …');
  const inbox = new Inbox(folder, notes);
  expect(completeAt(inbox, 'damaged.pdf')).toBe(1000);
  // This removes the note but not the file, so a new inbox judges the file by its missing end.
  inbox.taken('damaged.pdf');
  expect(completeAt(new Inbox(folder, notes), 'damaged.pdf')).toBe(30_000);
  expect(completeAt(new Inbox(folder, notes), 'replaced.pdf')).toBe(30_000);
});

test('unfinished downloads, hidden files and order records neither count nor come in', () => {
  // All end as a whole PDF does, so only their names can keep them out.
  for (const name of ['a.pdf.part', 'b.tmp', '.c.pdf', 'd.pdf.moxtrel.json', 'e.pdf.crdownload']) put(name, '%%EOF');
  const inbox = new Inbox(folder, notes);
  expect([inbox.look(0), inbox.waiting, inbox.due(60_000)]).toEqual([0, 0, []]);
});

test('a folder that disappears is empty until it comes back', () => {
  put('part.pdf', '%%EOF');
  const inbox = new Inbox(folder, notes);
  inbox.look(0);
  renameSync(folder, `${folder} away`);
  inbox.look(500);
  expect(inbox.waiting).toBe(0);
  renameSync(`${folder} away`, folder);
  // The look at 500 forgot the file, so it counts as new.
  expect([inbox.look(1000), inbox.waiting]).toEqual([1, 1]);
});

test('a file that cannot be taken stops counting after some tries, and counts anew when it changes', () => {
  put('locked.pdf', '%%EOF');
  const inbox = new Inbox(folder, notes);
  inbox.look(0);
  // The fifth failure sets a pause of 1000 · 2^5 = 32,000 ms, so the next try is at 33,000 and the
  // file is due at 40,000 although it no longer counts.
  const last = [1, 2, 3, 4, 5].map(() => inbox.failed('locked.pdf', new Error(), 1000));
  expect(last).toEqual([false, false, false, false, true]);
  expect(inbox.waiting).toBe(0);
  expect(inbox.due(40_000)).toEqual(['locked.pdf']);
  put('locked.pdf', 'more %%EOF');
  inbox.look(41_000);
  expect(inbox.waiting).toBe(1);
});

test('a full disk is told as such, and held against no file', () => {
  put('part.pdf', '%%EOF');
  const inbox = new Inbox(folder, notes);
  inbox.look(0);
  const full = Object.assign(new Error(), { code: 'ENOSPC' });
  // One try more than a file is allowed, to show that none of them was counted.
  const tries = [1, 2, 3, 4, 5, 6].map((second) => inbox.failed('part.pdf', full, second * 1000));
  expect([tries.includes(true), inbox.waiting, inbox.error]).toEqual([false, 1, 'ENOSPC']);
  inbox.taken('part.pdf');
  expect(inbox.error).toBe(undefined);
});
