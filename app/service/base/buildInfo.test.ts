/*
 * Checks how the identity of a build is gathered and how it is shortened to a tag. Before each
 * test the runtime facts are swapped for ones that point to a fresh folder, and the manifests
 * which a test writes there decide what is found. The facts from before come back afterwards.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { runtime, setRuntime } from '../../node/runtime.ts';
import { type BuildIdentity, buildTag, getBuildInfo } from './buildInfo.ts';

const commit = '0123456789abcdef0123456789abcdef01234567';
const before = runtime();
let folder: string;

// A new folder for each test also matters because answers of version control are remembered by
// folder: an old name could bring back an old answer.
beforeEach(() => {
  folder = mkdtempSync(join(before.userDataDir, 'build-'));
  mkdirSync(join(folder, 'python'));
  // One folder serves as application and resources folder, so both manifests are sought below it.
  setRuntime({ ...before, version: '1.2.3', appDir: folder, resourcesDir: folder });
});
afterEach(() => {
  setRuntime(before);
  rmSync(folder, { recursive: true });
});

const identity = {
  git_describe: 'v1-0-g01234567',
  git_commit: commit,
  git_dirty: false,
  built_at: 'now',
  build: 'tag',
};
const read = { describe: 'v1-0-g01234567', commit, dirty: false, built_at: 'now', build: 'tag' };

it('reads a release from its manifest, the engine from its own when that names none', () => {
  const manifest = join(folder, 'build-manifest.json');
  writeFileSync(manifest, JSON.stringify({ version: '1.9.1', ...identity, tool: { ...identity, build: 'engine' } }));
  expect(getBuildInfo()).toEqual({ bridge: { version: '1.9.1', ...read }, tool: { ...read, build: 'engine' } });

  // This manifest names no engine, so the engine is unknown until its own file exists.
  writeFileSync(manifest, JSON.stringify({ version: '1.9.1', ...identity }));
  expect(getBuildInfo().tool).toBeNull();
  writeFileSync(join(folder, 'python', 'build_info.json'), JSON.stringify(identity));
  expect(getBuildInfo().tool).toEqual(read);
});

it('names a release without a manifest by its version', () => {
  // Text that is no JSON counts as no manifest at all.
  writeFileSync(join(folder, 'build-manifest.json'), 'damaged');
  const info = getBuildInfo();
  expect(info).toEqual({ bridge: { describe: '1.2.3-dev', dev: true }, tool: null });
  expect(buildTag(info.bridge)).toBe('dev');
});

it.each<[BuildIdentity | null, string | null]>([
  [null, null],
  [{}, null],
  [{ build: 'x'.repeat(70), commit }, 'x'.repeat(64)],
  [{ commit, dirty: true, dev: true }, '01234567-dirty@dev'],
  [{ commit, built_at: '2026-01-02T03:04:05Z' }, '01234567@2026-01-02T03:04:05Z'],
  [{ describe: 'v1', built_at: 'noon' }, 'v1@noon'],
])('tags %j as %s', (part, tag) => {
  expect(buildTag(part)).toBe(tag);
});
