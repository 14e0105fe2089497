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
    /** As soon as a user could: it is in view, nothing lies over it, and it can be used. */
    click: (selector: string) =>
      vi.waitFor(async () => {
        const isClicked = `(() => {
          const element = document.querySelector('${selector}');
          if (!element || element.disabled || document.body.ariaBusy) return;
          const isDrawn = element.checkVisibility({ opacityProperty: true, visibilityProperty: true });
          const drawn = isDrawn ? element : (element.labels?.[0] ?? element);
          drawn.scrollIntoView({ block: 'nearest' });
          const { x, y, width, height } = drawn.getBoundingClientRect();
          const isOnTop = drawn.contains(document.elementFromPoint(x + width / 2, y + height / 2));
          if (isOnTop) return element.click() ?? true;
        })()`;
        if (!(await run(isClicked))) throw new Error(`${selector} can't be clicked`);
      }),
    shows: (selector: string, expected: unknown) =>
      vi.waitFor(async () => expect(await text(selector)).toEqual(expected)),
  };
}
