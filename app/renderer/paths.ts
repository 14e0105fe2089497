/** The path of something below a folder, with the separator that the folder's own path uses. */
export function joinPath(folder: string, ...names: string[]): string {
  const separator = folder.includes('\\') ? '\\' : '/';
  return [folder.replace(/[\\/]+$/, ''), ...names].join(separator);
}

/** Names of the folders for today's sheets: year, month and day, one in the other. */
export function folderOfToday(): string[] {
  const now = new Date();
  return [now.getFullYear(), now.getMonth() + 1, now.getDate()].map((part) => String(part).padStart(2, '0'));
}
