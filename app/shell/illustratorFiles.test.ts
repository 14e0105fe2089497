import { mkdirSync, mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it } from 'vitest';
import { runtime } from '../node/runtime.ts';
import { refreshPlugin } from './illustratorFiles.ts';

function plugin(page: string | null, script: string): string {
  const folder = mkdtempSync(join(runtime().userDataDir, 'plugin-'));
  mkdirSync(join(folder, 'jsx'));
  if (page !== null) writeFileSync(join(folder, 'index.html'), page);
  writeFileSync(join(folder, 'moxtrel.js'), script);
  writeFileSync(join(folder, 'jsx/script.jsxbin'), script);
  return folder;
}

it.each([
  ['another version', '<body version="2">', '<BODY class="a" version="1">', true],
  ['no installed version', "<body version='2'>", '<body class="version">', true],
  ['the same version', '<body version="2">', '<body\n version=2>', false],
  ['no version of its own', '<body>', '<body version="1">', false],
  ['no plug-in installed', '<body version="2">', null, false],
])('with %s', async (_case, ours, theirs, isRefreshed) => {
  const installed = plugin(theirs, 'old');
  await refreshPlugin(plugin(ours, 'new'), installed);
  expect(readFileSync(join(installed, 'jsx/script.jsxbin'), 'utf8')).toBe(isRefreshed ? 'new' : 'old');
  if (isRefreshed) expect(readFileSync(join(installed, 'index.html'), 'utf8')).toBe(ours);
});
