import { expect, vi } from 'vitest';
import type { TestApplication } from './testApplication.ts';

/** What tests do on the main window's page, and what they see there. */
export function pageOf(application: TestApplication) {
  const run = (script: string) => application.run(script);
  const text = (selector: string) =>
    run(`document.querySelector('${selector}')?.textContent.replace(/\\s+/g, ' ').trim()`);
  return {
    run,
    text,
    click: (selector: string) => run(`document.querySelector('${selector}').click()`),
    shows: (selector: string, expected: unknown) =>
      vi.waitFor(async () => expect(await text(selector)).toEqual(expected), { timeout: 40_000, interval: 50 }),
  };
}
