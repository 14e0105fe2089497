/*
 * Tests the search for a PDF of the same name on a staged core whose job list stands for the files
 * of one submission. The web service is a mock that answers with the content codes of that
 * submission. A search first looks at the names it was given, then at the jobs, and only then asks
 * for the codes, so several tests count the questions as well as the result.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { intakeFolderRef } from '../../../shared/intake/orderInfo.ts';
import type { IntakeFileRef } from '../../../shared/intake/receivedFile.ts';
import { intakeStage } from '../intakeStage.ts';
import { SiblingSearch } from './SiblingSearch.ts';

const intake = intakeFolderRef('Kim', '2026-11-05 05:30:00', null, 'S1');
const ask = vi.fn();
let stage: ReturnType<typeof intakeStage>;
let search: SiblingSearch;

beforeEach(async () => {
  stage = intakeStage();
  await stage.set({});
  // Without an identity the search would give up before it asks the web service.
  stage.bus.addObserver('GetQkIdentity', null, () => ({ qk_id: 'a'.repeat(32) }));
  answerWith(['ai', 'other']);
  search = new SiblingSearch(stage.core, ask);
});
afterEach(() => void vi.useRealTimers());

/**
 * The reset also clears the call count and any one-time answers left from the test before.
 */
function answerWith(content_codes: string[]): void {
  ask.mockReset().mockResolvedValue({ http: 200, json: { ok: true, content_codes } });
}

function download(origName: string, contentCode: string): string {
  return stage.core.jobs.add('download', {
    file: `Kim_${origName}`,
    origName,
    contentCode,
    folder: stage.base,
    intake,
  });
}

const find = (origName: string, more: Partial<Parameters<SiblingSearch['find']>[0]> = {}) =>
  search.find({ ref: { origName } as IntakeFileRef, submitId: 'S1', ...more });

// The download has not finished, and the names differ in case; the job alone is enough, so no
// question is sent.
test('a PDF that is still on its way is found at once', async () => {
  download('Card.ai', 'ai');
  download('card.PDF', 'pdf');
  expect(await find('Card.ai')).toEqual({ orig: 'card.PDF' });
  expect(ask).not.toHaveBeenCalled();
});

test('several files wait for what is still to come, and the web service is asked once', async () => {
  download('a.ai', 'ai');
  const found = Promise.all([find('a.ai'), find('b.ai')]);
  const zip = download('more.zip', 'other');
  // Added before the download is finished, so the archive's contents are still pending when its
  // own job ends.
  const unzip = stage.core.jobs.add('unzip', { fileKey: zip, file: 'more.zip', folder: stage.base, intake });
  stage.core.jobs.finish(zip, 'done');
  // Makes sure that a search has already looked once in vain before b.pdf appears.
  await vi.waitFor(() => expect(ask).toHaveBeenCalled());
  const member = download('b.pdf', 'other');
  stage.core.jobs.update(member, { summary: { fromArchive: 'more.zip' } });
  stage.core.jobs.finish(unzip, 'done');
  expect(await found).toEqual([null, { orig: 'b.pdf' }]);
  // Both searches share one remembered promise for the codes of S1.
  expect(ask).toHaveBeenCalledTimes(1);
  expect(ask).toHaveBeenCalledWith({ action: 'submit_codes', qk_id: 'a'.repeat(32), submit_id: 'S1' });
});

test('without an answer of the web service, what is known has to do, and it is asked again the next time', async () => {
  ask.mockRejectedValueOnce(new Error('offline')).mockResolvedValueOnce({ http: 404, json: null });
  download('a.ai', 'ai');
  // The calls run one after the other: the first meets the rejection, the second the 404, and the
  // third has no submission to ask about, which leaves two questions.
  expect([await find('a.ai'), await find('a.ai'), await find('a.ai', { submitId: null })]).toEqual([null, null, null]);
  expect(ask).toHaveBeenCalledTimes(2);
});

test('files that were put in or packed together are compared among themselves', async () => {
  const archive = { contentCode: 'ai', names: ['a.ai', 'a.pdf'] } as never;
  expect(await find('a.ai', { archive })).toEqual({ orig: 'a.pdf' });
  expect(await find('a.ai', { submitId: null, batchNames: ['a.ai', 'A.pdf'] })).toEqual({ orig: 'A.pdf' });
  // With inspection switched off the search ends before it compares any names, even those of the
  // archive.
  await stage.set({ inspect: false });
  expect(await find('a.ai', { archive })).toBeNull();
  expect(ask).not.toHaveBeenCalled();
});

test('nobody waits longer than ten minutes for a file that never comes', async () => {
  // Only the clock that measures the wait is faked; the mock moves it 600,000 ms ahead while it
  // answers, so the limit is reached in the first round, before any pause between polls.
  vi.useFakeTimers({ toFake: ['performance'] });
  ask.mockImplementation(async () => {
    vi.advanceTimersByTime(600_000);
    return { http: 200, json: { ok: true, content_codes: ['lost'] } };
  });
  expect(await find('a.ai')).toBeNull();
  expect(stage.log.join()).toContain('다 오지 않음');
});
