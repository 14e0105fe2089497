import { mkdirSync, mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { beforeEach, expect, it } from 'vitest';
import { runtime } from '../node/runtime.ts';
import { applyFreshInstallDefaults, formatFreshInstallLog, isFreshInstall } from './firstInstall.ts';

let userData: string;
beforeEach(() => {
  userData = mkdtempSync(join(runtime().userDataDir, 'install-'));
});

it.each([
  ['an empty folder', [], true],
  ['settings that are no records', ['settings/notes.txt'], true],
  ['a language that was chosen', ['settings/language.json'], false],
  ['a record named in capitals', ['settings/LANGUAGE.JSON'], false],
  ['a job database', ['moxtrel_qk.db'], false],
  ['an identity', ['qk_identity.json'], false],
  ['settings that cannot be read as a folder', ['settings'], false],
])('judges %s', (_what, files, fresh) => {
  for (const file of files) {
    if (file.includes('/')) mkdirSync(join(userData, 'settings'));
    writeFileSync(join(userData, file), '');
  }
  expect(isFreshInstall(userData)).toBe(fresh);
});

it('switches outline copies on for a new installation, once', () => {
  const now = new Date('2026-01-02T03:04:05.678Z');
  const result = applyFreshInstallDefaults(userData, { version: '1.9.1', now });
  expect(formatFreshInstallLog(result)).toBe('[install] fresh=true written=customer_intake');
  expect(JSON.parse(readFileSync(join(userData, 'settings/customer_intake.json'), 'utf8'))).toEqual({
    type: 'customer_intake',
    outlineCopy: true,
    outlineSeparate: false,
    installDefaults: { version: '1.9.1', at: '2026-01-02T03:04:05.678Z' },
  });
  expect(formatFreshInstallLog(applyFreshInstallDefaults(userData))).toBe('[install] fresh=false written=-');
});

it('names what it left alone and what failed', () => {
  const result = { fresh: true, written: [], skipped: ['customer_intake'], failed: ['other'] };
  expect(formatFreshInstallLog(result)).toBe('[install] fresh=true written=- skipped=customer_intake failed=other');
});
