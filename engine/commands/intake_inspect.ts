/*
 * Hands the `intake_inspect` command straight to `inspectFile`, without changing payload or
 * answer.
 */
import { inspectFile } from '../inspect/inspectFile.ts';
import type { Command } from '../runCommand.ts';

export const run: Command<'intake_inspect'> = inspectFile;
