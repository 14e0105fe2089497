import type { NestingResult } from '../../../../shared/nest/nestingResult.ts';

const KEY = 'unansweredNesting';

/** Remembers a result until the user has answered, so that a reload of the page in between does not lose the sheet. */
export function rememberResult(result: NestingResult): void {
  // The drawings are only for the application itself, and can be larger than what the browser keeps.
  sessionStorage.setItem(KEY, JSON.stringify({ ...result, groups: [], offsets: [], finalSvg: null }));
}

export function forgetResult(): void {
  sessionStorage.removeItem(KEY);
}

/** The result that still waits for an answer, as long as its files are there. */
export async function rememberedResult(): Promise<NestingResult | null> {
  const result = JSON.parse(sessionStorage.getItem(KEY) ?? 'null') as NestingResult | null;
  if (!result?.nestedPdfPath) return null;
  return (await window.qk.invoke('fs:fileExists', result.nestedPdfPath)) ? result : null;
}
