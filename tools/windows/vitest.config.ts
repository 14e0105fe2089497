import { defineConfig } from 'vitest/config';

/** The application's Windows form, under Wine: `npm run test:windows`. */
export default defineConfig({
  test: {
    name: 'windows',
    include: ['**/*.windows.test.ts'],
    exclude: ['node_modules', 'dist', '.cache'],
    globalSetup: ['tools/windows/testSetup.ts'],
    setupFiles: ['tools/test-runtime.ts'],
    testTimeout: 120_000,
    hookTimeout: 120_000,
    maxWorkers: 3,
  },
});
