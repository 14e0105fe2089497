import { fileURLToPath } from 'node:url';
import { defineConfig } from 'vitest/config';

/** Tests of the window that know no Linux paths: they run on Windows just as well. */
const ALSO_ON_WINDOWS = ['impose', 'imposeDecisions', 'nesting', 'pdfThumb', 'webServicePages', 'stickers'];

/** The application's Windows form, under Wine: `npm run test:windows`. */
export default defineConfig({
  resolve: {
    alias: [
      {
        find: /^\.\/testApplication\.ts$/,
        replacement: fileURLToPath(new URL('testApplication.ts', import.meta.url)),
      },
    ],
  },
  test: {
    name: 'windows',
    include: ['**/*.windows.test.ts', ...ALSO_ON_WINDOWS.map((name) => `app/${name}.window.test.ts`)],
    exclude: ['node_modules', 'dist', '.cache'],
    globalSetup: ['tools/windows/testSetup.ts'],
    setupFiles: ['tools/test-runtime.ts'],
    silent: 'passed-only',
    testTimeout: 300_000,
    hookTimeout: 300_000,
    maxWorkers: 3,
  },
});
