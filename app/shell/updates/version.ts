const VERSION = /^(\d+)\.(\d+)\.(\d+)(-[0-9A-Za-z.-]+)?(?:\+[0-9A-Za-z.-]+)?$/;

export function isVersion(text: string): boolean {
  return VERSION.test(text);
}

/** Whether `offered` is a finished release that comes after the running version. Pre-releases never count. */
export function isNewerRelease(offered: string, running: string): boolean {
  const [theirs, ours] = [VERSION.exec(offered), VERSION.exec(running)];
  if (!theirs || !ours) throw new Error(`These are no versions to compare: ${offered}, ${running}`);
  if (theirs[4]) return false;
  for (const part of [1, 2, 3]) {
    const difference = Number(theirs[part]) - Number(ours[part]);
    if (difference !== 0) return difference > 0;
  }
  return ours[4] !== undefined;
}
