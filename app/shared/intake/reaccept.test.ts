/*
 * Checks what is made of a repeated submission: its times are brought to one UTC form, its notice
 * is parsed, and the local time then names its folder and stands in its report's first line.
 */
import { expect, test } from 'vitest';
import { localPartsOfUtc, normalizeUtc, submissionTime } from './localTime.ts';
import { isReacceptDirName, parseReaccept, reacceptDirName, reacceptReportLine } from './reaccept.ts';

// The offset is subtracted: 14:30 at +09:00 and 20:30 of the day before at -09:00 are both 05:30
// UTC. Without an offset the time counts as UTC already, and a day or hour that does not exist
// gives the empty text.
test.each([
  ['2026-11-05T05:30:00Z', '2026-11-05 05:30:00'],
  ['2026-11-05T14:30:00.123+09:00', '2026-11-05 05:30:00'],
  ['2026-11-05 14:30:00 +0900', '2026-11-05 05:30:00'],
  ['2026-11-04t20:30:00-09:00', '2026-11-05 05:30:00'],
  ['2026-11-05 05:30', '2026-11-05 05:30:00'],
  ['2026-02-30 10:00:00', ''],
  ['2026-11-05 24:00:00', ''],
  ['2026/11/05 05:30:00', ''],
  [null, ''],
])('the time %s is read as %j', (given, utc) => expect(normalizeUtc(given)).toBe(utc));

test('a submission without a readable time was made now, a request without one at no time', () => {
  const year = String(new Date().getFullYear());
  expect(submissionTime('soon').y).toBe(year);
  expect(submissionTime('2011-06-15 12:00:00.5+09:00')).toMatchObject({ y: '2011', mo: '06', mi: '00', ss: '00' });
  expect(localPartsOfUtc('soon')).toBeNull();
});

test('only a proper notice makes a submission one that was asked for', () => {
  const told = {
    reaccept_notice_id: ' 42 ',
    reaccept_requested_at: 'soon',
    reaccept_base_submit_id: '../7',
    reaccept_base_submitted_at: '2026-11-05T14:30:00+09:00',
  };
  const read = { noticeId: 42, requestedAt: '', baseSubmitId: '', baseSubmittedAt: '2026-11-05 05:30:00' };
  expect(parseReaccept(told)).toEqual(read);
  // The fields may also lie under `payload`, but one at the top wins: 'S-7' is taken over the
  // '../7' inside.
  expect(parseReaccept({ payload: told, reaccept_base_submit_id: 'S-7' })).toEqual({ ...read, baseSubmitId: 'S-7' });
  for (const reaccept_notice_id of [0, -3, 1.5, 'abc', '', '1234567890123456', undefined]) {
    expect(parseReaccept({ ...told, reaccept_notice_id })).toBeNull();
  }
});

test('its folder and the first line of its report tell when', () => {
  const time = localPartsOfUtc('2026-11-05 05:30:00')!;
  const name = reacceptDirName(time);
  // Day and hour depend on the computer's time zone, and a half-hour offset turns minute 30 into
  // 00, hence the loose pattern.
  expect(name).toMatch(/^재접수_110[456]-\d\d[03]0$/);
  // A file system may hand Hangul back in decomposed form, so the check must accept that too.
  expect(isReacceptDirName(name.normalize('NFD'))).toBe(true);
  expect(isReacceptDirName(`${name} (1)`)).toBe(false);
  expect(reacceptReportLine('2026-11-05 05:30:00')).toContain(
    `주문 확인 요청(${time.mo}-${time.d} ${time.hh}:${time.mi}) 뒤`,
  );
  expect(reacceptReportLine('')).toMatch(/^주문 확인 요청 뒤 다시 받은/);
});
