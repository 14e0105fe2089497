import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { TestProject } from 'vitest/node';
import { buildWhenChanged } from './build.js';

/** Workers, the engine and the window run from the built application: it must be that of the sources under test. */
export default async function setup(project: TestProject): Promise<() => void> {
  await buildWhenChanged();
  project.onTestsRerun(buildWhenChanged);
  // Some of what is killed, or still writes after its test, leaves files.
  const temporary = mkdtempSync(join(tmpdir(), 'moxtrel-tests-'));
  process.env['TMPDIR'] = temporary;
  return () => rmSync(temporary, { recursive: true, force: true, maxRetries: 5 });
}
