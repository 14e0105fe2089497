import { mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { beforeEach, describe, expect, it, vi } from 'vitest';
import { sampleProfile } from '../../../engine/testing/sampleProfile.ts';
import { runtime } from '../../node/runtime.ts';
import { parseIccProfile, sha256Hex } from './iccProfile.ts';
import {
  initIccProfiles,
  loadIccCache,
  loadProfileSelection,
  pickDefaultProfile,
  resolveOutputProfile,
  resolveVerifiedProfile,
  scanIccProfiles,
  userProfileDir,
  verifyProfile,
} from './outputProfiles.ts';
import type { IccProfileEntry } from './profileScan.ts';

/** How often each file can't be read, because another program holds it. */
const { held } = vi.hoisted(() => ({ held: new Map<string, number>() }));
vi.mock('node:fs/promises', async (load) => {
  const real = await load<typeof import('node:fs/promises')>();
  const readFile = async (path: string) => {
    const times = held.get(path) ?? 0;
    held.set(path, times - 1);
    if (times > 0) throw Object.assign(new Error('resource busy'), { code: 'EBUSY' });
    return real.readFile(path);
  };
  return { ...real, readFile };
});

const { userDataDir } = runtime();
const japan = sampleProfile({ description: 'Japan Color 2001 Coated' });

beforeEach(() => {
  for (const name of ['profiles', 'settings', 'icc_profiles.json']) {
    rmSync(join(userDataDir, name), { recursive: true, force: true });
  }
});

function install(files: Record<string, Buffer>) {
  for (const [name, content] of Object.entries(files)) {
    const path = join(userProfileDir(), name);
    mkdirSync(join(path, '..'), { recursive: true });
    writeFileSync(path, content);
  }
}

function choose(record: object, key = 'nesting_options') {
  mkdirSync(join(userDataDir, 'settings'), { recursive: true });
  writeFileSync(join(userDataDir, 'settings', `${key}.json`), JSON.stringify(record));
}

describe('reading a profile', () => {
  it('knows its description in either version', () => {
    expect(parseIccProfile(japan)).toEqual({
      class: 'prtr',
      colorSpace: 'CMYK',
      version: '2.1',
      description: 'Japan Color 2001 Coated',
    });
    const korean = sampleProfile({ texts: { koKR: '코팅지', enUS: 'Coated\0' } });
    expect(parseIccProfile(korean)).toMatchObject({ version: '4.3', description: 'Coated' });
    expect(parseIccProfile(sampleProfile({ texts: { koKR: '코팅지', jaJP: 'コート紙' } }))?.description).toBe('코팅지');
    expect(parseIccProfile(Buffer.alloc(500))).toBeNull();
  });

  const descTag = japan.readUInt32BE(136);
  const localized = sampleProfile({ texts: { enUS: 'Coated' } });
  const mlucTag = localized.readUInt32BE(136);
  it.each<[string, Buffer, number, number]>([
    ['태그 테이블 손상', japan, 128, 1001],
    ['desc 태그 범위 밖', japan, 140, 1e6],
    ['desc 길이 손상', japan, descTag + 8, 1e6],
    ["알 수 없는 desc 형식 'AAAA'", japan, descTag, 0x41414141],
    ['desc 태그 없음', japan, 132, 0],
    ['mluc 손상', localized, mlucTag + 8, 0],
    ['mluc 문자열 범위 밖', localized, mlucTag + 24, 1e6],
    ['mluc 문자열 길이 손상', localized, mlucTag + 20, 3],
  ])('names the damage: %s', (message, profile, at, value) => {
    const damaged = Buffer.from(profile);
    damaged.writeUInt32BE(value, at);
    expect(() => parseIccProfile(damaged)).toThrow(message);
  });
});

it('lists every CMYK press profile once, and keeps the list until somebody asks for a new one', async () => {
  install({
    'b/Press.ICM': japan,
    'a copy.icc': japan,
    'other.icc': sampleProfile({ description: 'An Other Press' }),
    'screen.icc': sampleProfile({ deviceClass: 'mntr', colorSpace: 'RGB ' }),
    'nameless.icc': sampleProfile({ description: '' }),
    'text.icc': Buffer.from('no profile'),
    'old.icc.bak': sampleProfile({ description: 'Old' }),
  });
  const [first, second] = await Promise.all([scanIccProfiles(), scanIccProfiles()]);
  expect(first).toBe(second);
  expect(first.profiles.map(({ path, description, source }) => [path, description, source])).toEqual([
    [join(userProfileDir(), 'other.icc'), 'An Other Press', 'user'],
    [join(userProfileDir(), 'a copy.icc'), 'Japan Color 2001 Coated', 'user'],
  ]);
  expect(first.profiles[1]?.sha256).toBe(sha256Hex(japan));

  install({ 'new.icc': sampleProfile({ description: 'New' }) });
  await initIccProfiles();
  expect(await loadIccCache()).toEqual(first);
  writeFileSync(join(userDataDir, 'icc_profiles.json'), '{');
  expect((await loadIccCache()).profiles).toHaveLength(3);
});

it('prefers the sources in their order among profiles of one description', () => {
  const entry = (source: string, sha256: string) =>
    ({ description: 'Japan Color 2001 Coated', source, sha256 }) as IccProfileEntry;
  const profiles = [entry('system', 'a'), entry('user', 'b'), entry('user', 'c')];
  expect(pickDefaultProfile(profiles, 'keyring')?.sha256).toBe('b');
  expect(pickDefaultProfile(profiles, 'stickerSheet')).toBeNull();
  const fogra = { ...entry('adobe', 'd'), description: 'Coated FOGRA39 (ISO 12647-2:2004)' };
  expect(pickDefaultProfile([fogra], 'intake')?.sha256).toBe('d');
  expect(() => pickDefaultProfile([], 'poster')).toThrow('알 수 없는 상품 키: poster');
});

it('uses the default until the user chooses, then the choice alone', async () => {
  install({ 'press.icc': japan });
  const path = join(userProfileDir(), 'press.icc');
  const verified = { path, sha256: sha256Hex(japan), description: 'Japan Color 2001 Coated' };
  choose({ width: 600 });
  expect(await resolveOutputProfile('keyring')).toMatchObject({ iccPath: path, origin: 'default' });
  expect(await resolveVerifiedProfile('keyring')).toEqual(verified);

  choose({ iccPath: null });
  expect(await loadProfileSelection('keyring')).toEqual({ iccPath: null, iccSha256: null, iccDescription: null });
  expect(await resolveOutputProfile('keyring')).toBeNull();
  expect(await resolveVerifiedProfile('keyring')).toBeNull();
  expect(await resolveVerifiedProfile('poster')).toBeNull();

  choose({ iccPath: path, iccSha256: 'another', iccDescription: '' });
  expect(await resolveVerifiedProfile('keyring')).toBeNull();
});

it('waits for what another program holds, and takes no other press meanwhile', async () => {
  const chosen = sampleProfile({ description: 'Ours' });
  install({ 'press.icc': japan, 'ours.icc': chosen });
  const [path, record] = [join(userProfileDir(), 'ours.icc'), join(userDataDir, 'settings/nesting_options.json')];
  choose({ iccPath: path, iccSha256: sha256Hex(chosen), iccDescription: 'Ours' });
  held.set(path, 1).set(record, 1);
  expect(await resolveVerifiedProfile('keyring')).toMatchObject({ path });
  held.set(record, Number.POSITIVE_INFINITY);
  await expect(resolveOutputProfile('keyring')).rejects.toThrow('busy');
  held.clear();
});

it('says why a chosen file cannot be used', async () => {
  const screen = sampleProfile({ deviceClass: 'mntr' });
  install({ 'press.icc': japan, 'screen.icc': screen });
  const check = (name: string, content: Buffer) =>
    verifyProfile({ iccPath: join(userProfileDir(), name), iccSha256: sha256Hex(content) });
  expect(await check('press.icc', japan)).toEqual({
    ok: true,
    bytes: readFileSync(`${userProfileDir()}/press.icc`).length,
  });
  expect(await check('press.icc', screen)).toMatchObject({ reason: 'sha_mismatch', detail: sha256Hex(japan) });
  expect(await check('screen.icc', screen)).toMatchObject({
    reason: 'invalid',
    detail: 'CMYK 출력(prtr) 프로파일 아님',
  });
  expect(await check('gone.icc', japan)).toMatchObject({ reason: 'missing' });
  expect(await verifyProfile(null)).toEqual({ ok: false, reason: 'none' });
});
