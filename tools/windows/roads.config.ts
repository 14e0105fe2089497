import { defineConfig } from 'vitest/config';

/** The tests of the code, as they run on Windows: `roads.ts` starts them there. */
export default defineConfig({
  test: {
    include: ['**/*.test.ts'],
    exclude: ['node_modules', 'dist', '**/*.window.test.ts', '**/*.windows.test.ts'],
    setupFiles: ['tools/test-runtime.ts'],
    testTimeout: 300_000,
    hookTimeout: 300_000,
    // Each process takes its time to start there.
    expect: { poll: { timeout: 20_000 } },
    // Every call of a program goes through the one server process of Wine. What waits for a file asks it all the time, and
    // another test beside it can take ten times as long.
    maxWorkers: 1,
  },
});
