import { describe, expect, it } from 'vitest';
import { parseRelease } from './feed.ts';
import { isNewerRelease } from './version.ts';

const sha512 = `${'A'.repeat(86)}==`;
const file = { target: 'win32-x64', url: 'bridge 1.exe', size: 5, sha512 };
const release = { version: '1.4.0', releaseDate: '2026-05-04T08:00:00.000Z', files: [file] };
const address = 'https://releases.example/releases/latest.json';

describe('the release feed', () => {
  it('names files beside it or elsewhere', () => {
    const files = [file, { ...file, url: 'https://files.example/a.exe', blockMap: '/maps/a' }];
    expect(parseRelease(JSON.stringify({ ...release, files }), address).files).toEqual([
      { ...file, url: 'https://releases.example/releases/bridge%201.exe' },
      { ...file, url: 'https://files.example/a.exe', blockMap: 'https://releases.example/maps/a' },
    ]);
  });

  it.each([
    ['version', { ...release, version: 'v1.4' }],
    ['releaseDate', { ...release, releaseDate: 'soon' }],
    ['files', { ...release, files: file }],
    ['size', { ...release, files: [{ ...file, size: '5' }] }],
    ['size', { ...release, files: [{ ...file, size: -1 }] }],
    ['sha512', { ...release, files: [{ ...file, sha512: undefined }] }],
    ['sha512', { ...release, files: [{ ...file, sha512: 'AAAA' }] }],
  ])('is refused for its %s', (field, document) => {
    expect(() => parseRelease(JSON.stringify(document), address)).toThrow(field);
  });
});

it.each([
  ['1.10.0', '1.9.9', true],
  ['2.0.0', '1.99.99', true],
  ['1.4.0', '1.4.0', false],
  ['1.3.9', '1.4.0', false],
  ['1.4.0+build.7', '1.4.0', false],
  ['1.4.0', '1.4.0-beta.2', true],
  ['1.5.0-beta.1', '1.4.0', false],
])('%s updates %s: %s', (offered, running, expected) => {
  expect(isNewerRelease(offered, running)).toBe(expected);
});
