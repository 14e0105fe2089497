/** Screens name a file in several ways: by its path, or by a record that holds the path in one of these fields. */
export type PathArgument =
  string | { path?: string; filePath?: string; filename?: string; dir?: string; encoding?: string };

/** The empty text when there is none. */
export function pathOf(argument: PathArgument | null | undefined): string {
  if (typeof argument === 'string') return argument;
  return argument?.path || argument?.filePath || argument?.filename || argument?.dir || '';
}
