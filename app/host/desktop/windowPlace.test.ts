/*
 * Tests the placing as plain arithmetic on two screens side by side, then the keeping of a place
 * in a real file. Each call of `memory()` makes a new object on the same folder, which plays the
 * next run of the application.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, describe, expect, it } from 'vitest';
import { placeOn, WindowPlaceMemory } from './windowPlace.ts';

const left = { x: 0, y: 40, width: 1920, height: 1160 };
const right = { x: 1920, y: 0, width: 1280, height: 900 };
const last = { x: 100, y: 100, width: 1000, height: 800, maximized: false };

describe('the place of the main window', () => {
  // In the first row the default size is centred on the left screen: x = (1920 - 1400) / 2 = 260,
  // y = 40 + (1160 - 1080) / 2 = 80. In the last row the window shares only a strip 20 wide with
  // the left screen, so the right one wins.
  it.each([
    ['at the first start', [left, right], null, [260, 80, 1400, 1080]],
    ['at the first start on a small screen', [right], null, [1920, 0, 1280, 900]],
    ['as it was left', [left, right], last, [100, 100, 1000, 800]],
    ['moved back whole onto its screen', [left, right], { ...last, x: 2400, y: -30 }, [2200, 0, 1000, 800]],
    ['on a screen that is left when its own is gone', [left], { ...last, x: 2400 }, [920, 100, 1000, 800]],
    ['shrunk to its screen', [left, right], { ...last, x: 1900, width: 3000, height: 3000 }, [1920, 0, 1280, 900]],
  ])('%s', (_, screens, place, [x, y, width, height]) => {
    expect(placeOn(screens, place)).toMatchObject({ x, y, width, height });
  });

  describe('between runs', () => {
    let folder: string;
    beforeEach(() => {
      folder = mkdtempSync(join(tmpdir(), 'moxtrel-place-'));
    });
    afterEach(() => rmSync(folder, { recursive: true, force: true }));
    const memory = () => new WindowPlaceMemory(folder, () => {});

    it('is kept, and a damaged file is no obstacle', async () => {
      const first = memory();
      first.remember(last);
      // It replaces the place still waiting, so only this one is written.
      first.remember({ ...last, maximized: true });
      await first.flush();
      expect(await memory().recall([left])).toEqual({ ...last, maximized: true });

      for (const damaged of ['{"x":', 'null', '{"x":1,"y":2,"width":"wide","height":5}']) {
        writeFileSync(join(folder, 'window-place.json'), damaged);
        expect(await memory().recall([left])).toMatchObject({ width: 1400, height: 1080 });
      }
    });
  });
});
