import type { TestProject } from 'vitest/node';
import { buildWhenChanged } from './build.js';

/** Workers, the engine and the window run from the built application: it must be that of the sources under test. */
export default async function setup(project: TestProject): Promise<void> {
  await buildWhenChanged();
  project.onTestsRerun(buildWhenChanged);
}
