import { chmodSync, mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { findBrowser } from './findBrowser.ts';

test.runIf(process.platform === 'linux')(
  'takes an installed Chrome, and never the snap that Ubuntu has for Chromium',
  () => {
    const dir = mkdtempSync(join(tmpdir(), 'moxtrel-browsers-'));
    const install = (path: string, script: string) => {
      mkdirSync(join(dir, path, '..'), { recursive: true });
      writeFileSync(join(dir, path), script);
      chmodSync(join(dir, path), 0o755);
    };
    const env = { PATH: `${dir}/usr/bin:${dir}/snap/bin` };
    try {
      install('usr/bin/snap', '');
      install('usr/bin/chromium-browser', '#!/bin/sh\nexec /snap/bin/chromium "$@"\n');
      mkdirSync(join(dir, 'snap/bin'), { recursive: true });
      symlinkSync('../../usr/bin/snap', join(dir, 'snap/bin/chromium'));
      expect(() => findBrowser(env)).toThrow('install Chrome (');

      install('usr/bin/google-chrome', '#!/bin/bash\nexec /opt/google/chrome/chrome "$@"\n');
      expect(findBrowser(env)).toBe(join(dir, 'usr/bin/google-chrome'));
    } finally {
      rmSync(dir, { recursive: true });
    }
  },
);
