// Collects the licences of all that the built application consists of into one text, which is shipped with it.
import { existsSync, readdirSync, readFileSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { root } from './target.js';

/** A package may keep the licences of its parts one folder below. */
const LICENCE = /^(licen[cs]e|copying|notice|third-?party)/i;

/** What some packages leave out of what they publish lies in `licenses/`; that of Node.js is of version 22. */
const LEFT_OUT = [
  { of: /^clipper2-wasm$/, text: 'BSL-1.0.txt' },
  { of: /^onnxruntime-/, text: 'onnxruntime.txt' },
  { of: /^node-win-/, text: 'Node.js.txt' },
  { of: /^@img\/sharp-(libvips|win32)-/, text: 'LGPL-3.0.txt' },
];
/** It names the licences of the many libraries inside. */
const TELLS_IN_README = /^@img\/sharp-(libvips|win32)-/;

const LINE = '='.repeat(80);

/**
 * @param {Iterable<string>} folders of the packages that are shipped, or have become a part of what is
 * @returns {string}
 */
export function licencesOf(folders) {
  /** @type {Map<string, Set<string>>} */
  const packagesByText = new Map();
  for (const folder of folders) {
    const { name, version } = JSON.parse(readFileSync(join(folder, 'package.json'), 'utf8'));
    const text = licenceOf(folder, name);
    if (!text) throw new Error(`${name} has no licence text: find it, and note it in tools/licenses.js`);
    packagesByText.set(text, (packagesByText.get(text) ?? new Set()).add(`${name} ${version}`));
  }
  const parts = [...packagesByText].map(([text, names]) => ({ title: [...names].sort().join('\n'), text }));
  return [
    { title: 'Moxtrel Bridge', text: read(join(root, 'LICENSE')) },
    { title: 'Liberation fonts', text: read(join(root, 'app/assets/fonts/Liberation-LICENSE.txt')) },
    ...parts.sort((one, other) => (one.title < other.title ? -1 : 1)),
  ]
    .map(({ title, text }) => `${LINE}\n${title}\n${LINE}\n\n${text}\n`)
    .join('\n\n');
}

/** @param {string} folder @param {string} name */
function licenceOf(folder, name) {
  const entries = readdirSync(folder).filter((entry) => entry !== 'node_modules');
  const below = entries
    .filter((entry) => statSync(join(folder, entry)).isDirectory())
    .flatMap((entry) => readdirSync(join(folder, entry)).map((file) => join(entry, file)));
  const files = [...entries, ...below].filter((file) => LICENCE.test(file.replace(/.*[\\/]/, '')));
  const readme = join(folder, 'README.md');
  return [
    ...files.sort().map((file) => join(folder, file)),
    ...(TELLS_IN_README.test(name) && existsSync(readme) ? [readme] : []),
    ...LEFT_OUT.filter(({ of }) => of.test(name)).map(({ text }) => join(root, 'tools/licenses', text)),
  ]
    .map(read)
    .join('\n\n');
}

/** @param {string} file */
const read = (file) => readFileSync(file, 'utf8').replaceAll('\r\n', '\n').trim();
