/** Where copies with outlined text go. */
import { basename, relative, resolve } from 'node:path';
import { comparable, isInsideDir } from '../../../node/paths.ts';
import type { OutlinePathConflict } from '../../../shared/channels/index.ts';

/** Of a customer's folder below the one that gathers all copies: as it lies below the save folder. */
export function outlineRelDir(savePath: string, folder: string): string {
  const base = savePath.trim();
  return isInsideDir(folder, base) ? relative(base, folder) : basename(resolve(folder));
}

/** The first folder that the chosen one shares files with: copies in it would be taken for customers' files. */
export function outlinePathConflict(
  dir: string,
  others: Readonly<Record<OutlinePathConflict['key'], string>>,
): OutlinePathConflict | null {
  const chosen = dir.trim();
  for (const [name, path] of Object.entries(others)) {
    const key = name as OutlinePathConflict['key'];
    const other = path.trim();
    if (!chosen || !other) continue;
    if (comparable(chosen) === comparable(other)) return { key, relation: 'same' };
    if (isInsideDir(chosen, other)) return { key, relation: 'inside' };
    if (isInsideDir(other, chosen)) return { key, relation: 'above' };
  }
  return null;
}
