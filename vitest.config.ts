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
      // Each of these starts a browser: many side by side would only wait for one another.
      {
        test: {
          ...common,
          name: 'window',
          include: ['**/*.window.test.ts'],
          exclude: ['node_modules', 'dist'],
          maxWorkers: 3,
          sequence: { groupOrder: 1 },
          testTimeout: 60_000,
          hookTimeout: 60_000,
        },
      },
    ],
  },
});
