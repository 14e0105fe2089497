import { isAbsolute, relative, resolve, sep } from 'node:path';

/** A folder counts as inside itself. */
export function isInsideDir(child: string, parent: string, ignoresCase = process.platform === 'win32'): boolean {
  if (!child || !parent) return false;
  const way = relative(comparable(parent, ignoresCase), comparable(child, ignoresCase));
  return way !== '..' && !way.startsWith(`..${sep}`) && !isAbsolute(way);
}

/** Two paths of the same file or folder become the same text. */
export function comparable(path: string, ignoresCase = process.platform === 'win32'): string {
  const whole = resolve(path);
  return ignoresCase ? whole.toLowerCase() : whole;
}
