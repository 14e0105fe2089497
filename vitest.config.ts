import { globSync, readFileSync } from 'node:fs';
import { availableParallelism } from 'node:os';
import { defineConfig } from 'vitest/config';

// The limit is there for what hangs: a busy machine may take its time.
const common = { setupFiles: ['tools/test-runtime.ts'], testTimeout: 300_000, hookTimeout: 300_000 };

const exclude = ['node_modules', 'dist', '.cache', '**/*.window.test.ts', '**/*.windows.test.ts'];

/** Modules are replaced for a whole process: a test that does so needs one of its own. */
const withMocks = globSync('{app,engine,tools}/**/*.test.ts').filter((file) =>
  /\bvi\.(do)?mock\(/i.test(readFileSync(file, 'utf8')),
);

export default defineConfig({
  test: {
    globalSetup: ['tools/test-build.ts'],
    silent: 'passed-only', // What the code logs is told where a test fails.
    projects: [
      // One after another in a few processes: starting one takes longer than most tests. `test-runtime.ts` cleans up.
      {
        test: {
          ...common,
          name: 'code',
          include: ['**/*.test.ts'],
          exclude: [...exclude, ...withMocks],
          isolate: false,
        },
      },
      { test: { ...common, name: 'alone', include: withMocks, exclude } },
      // Each of these starts a browser: many side by side would only wait for one another.
      {
        test: {
          ...common,
          name: 'window',
          include: ['**/*.window.test.ts'],
          exclude: ['node_modules', 'dist', '.cache'],
          maxWorkers: Math.min(3, availableParallelism()),
          sequence: { groupOrder: 1 },
        },
      },
    ],
  },
});
