import { defineConfig } from 'vitest/config';

const common = { setupFiles: ['tools/test-runtime.ts'], testTimeout: 20_000 };

export default defineConfig({
  test: {
    projects: [
      {
        test: {
          ...common,
          name: 'code',
          include: ['**/*.test.ts'],
          exclude: ['node_modules', 'dist', '**/*.window.test.ts'],
        },
      },
      // Each of these starts a browser; side by side they would only wait for one another.
      {
        test: {
          ...common,
          name: 'window',
          include: ['**/*.window.test.ts'],
          exclude: ['node_modules', 'dist'],
          fileParallelism: false,
          testTimeout: 60_000,
          hookTimeout: 60_000,
        },
      },
    ],
  },
});
