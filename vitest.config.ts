import { defineConfig } from 'vitest/config';

// The limit is there for what hangs: a busy machine may take its time.
const common = { setupFiles: ['tools/test-runtime.ts'], testTimeout: 60_000, hookTimeout: 60_000 };

export default defineConfig({
  test: {
    globalSetup: ['tools/test-build.ts'],
    projects: [
      {
        test: {
          ...common,
          name: 'code',
          include: ['**/*.test.ts'],
          exclude: ['node_modules', 'dist', '.cache', '**/*.window.test.ts', '**/*.windows.test.ts'],
        },
      },
      // Each of these starts a browser: many side by side would only wait for one another.
      {
        test: {
          ...common,
          name: 'window',
          include: ['**/*.window.test.ts'],
          exclude: ['node_modules', 'dist', '.cache'],
          maxWorkers: 3,
          sequence: { groupOrder: 1 },
        },
      },
    ],
  },
});
