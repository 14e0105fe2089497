/** The path of something below a folder, with the separator that the folder's own path uses. */
export function joinPath(folder: string, ...names: string[]): string {
  const separator = folder.includes('\\') ? '\\' : '/';
  return [folder.replace(/[\\/]+$/, ''), ...names].join(separator);
}
