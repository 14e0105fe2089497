import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { licencesOf } from './licenses.js';
import { dist } from './target.js';

test('the built application has the licences of itself and of its parts with it', () => {
  // Names and licences take turns.
  const pieces = readFileSync(join(dist, 'LICENSES.txt'), 'utf8').split(/^={80}$/m);
  const isLicensed = (part: string, words: string) =>
    pieces.some((piece, at) => piece.includes(part) && pieces[at + 1]?.includes(words));
  const parts = {
    'Moxtrel Bridge': 'GNU AFFERO GENERAL PUBLIC LICENSE',
    i18next: 'The MIT License',
    '@expo-google-fonts/noto-sans-kr': 'SIL OPEN FONT LICENSE',
    '@img/sharp': 'GNU LESSER GENERAL PUBLIC LICENSE',
    'onnxruntime-node': 'Microsoft Corporation',
    'node-': 'Node.js is licensed for use as follows',
  };
  expect(Object.entries(parts).filter(([part, words]) => !isLicensed(part, words))).toEqual([]);
});

test('a package without a licence text is not shipped: the build fails', () => {
  const folder = mkdtempSync(join(tmpdir(), 'moxtrel-licences-'));
  const add = (name: string, file: string) => {
    mkdirSync(join(folder, name));
    writeFileSync(join(folder, name, 'package.json'), JSON.stringify({ name, version: '1.0.0', license: 'MIT' }));
    writeFileSync(join(folder, name, file), 'Do what you like.');
    return join(folder, name);
  };
  const packages = [add('two', 'LICENSE.md'), add('one', 'license')];
  expect(licencesOf(packages)).toContain('\none 1.0.0\ntwo 1.0.0\n');
  expect(() => licencesOf([...packages, add('three', 'index.js')])).toThrow('three has no licence text');
  rmSync(folder, { recursive: true });
});
