import { isAbsolute, relative, resolve, sep, win32 } from 'node:path';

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

/** A program that comes with Windows. By its bare name, one of the same name in the current folder would run instead. */
export function programOfWindows(path: string): string {
  return win32.join(process.env['SystemRoot'] || 'C:\\Windows', path);
}
