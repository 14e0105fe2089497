import { copyFile, cp, mkdir, readFile, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { fileExists, renameWhenFree } from '../node/files.ts';

/** Gives the user a copy of the files for Illustrator, once. */
export async function copyIllustratorAssets(resourcesDir: string, userDataDir: string): Promise<void> {
  const source = join(resourcesDir, 'assets/illustrator/moxtrel');
  const target = join(userDataDir, 'illustrator/moxtrel');
  if (!(await fileExists(source)) || (await fileExists(target))) return;
  const part = `${target}.part`;
  await mkdir(join(userDataDir, 'illustrator'), { recursive: true });
  await rm(part, { recursive: true, force: true });
  await cp(source, part, { recursive: true });
  await renameWhenFree(part, target);
}

/** Brings an installed plug-in to the version that this application speaks with. It is never installed here. */
export async function refreshPlugin(source: string, installed: string): Promise<void> {
  if (!(await fileExists(join(source, 'index.html'))) || !(await fileExists(join(installed, 'index.html')))) return;
  const version = await pageVersion(source);
  if (!version || version === (await pageVersion(installed))) return;
  await copyFile(join(source, 'moxtrel.js'), join(installed, 'moxtrel.js'));
  await mkdir(join(installed, 'jsx'), { recursive: true });
  await copyFile(join(source, 'jsx/script.jsxbin'), join(installed, 'jsx/script.jsxbin'));
  // The page names the version: it comes last, so that a refresh that was cut off is done again.
  await copyFile(join(source, 'index.html'), join(installed, 'index.html'));
}

async function pageVersion(plugin: string): Promise<string | undefined> {
  const page = await readFile(join(plugin, 'index.html'), 'utf8');
  const [, double, single, bare] = /<body\b[^>]*?\sversion\s*=\s*(?:"([^"]*)"|'([^']*)'|([^\s"'>]+))/i.exec(page) ?? [];
  return double ?? single ?? bare;
}
