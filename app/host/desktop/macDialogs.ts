/*
 * Shows the file dialogs of macOS by running a fixed JavaScript through osascript. The request
 * travels as one JSON argument and the chosen paths come back as a JSON array, so no outside text
 * becomes part of the script.
 */
import { basename } from 'node:path';
import type { AskForPaths } from './dialogs.ts';

const USER_CANCELLED = '-128';

const script = `function run([request]) {
  const { kind, title, extensions, multiple, name } = JSON.parse(request);
  const app = Application.currentApplication();
  app.includeStandardAdditions = true;
  app.activate();
  const options = title ? { withPrompt: title } : {};
  if (kind === 'save') return JSON.stringify([String(app.chooseFileName({ ...options, defaultName: name }))]);
  if (kind === 'folder') return JSON.stringify([String(app.chooseFolder(options))]);
  if (extensions.length > 0) options.ofType = extensions;
  const chosen = app.chooseFile({ ...options, multipleSelectionsAllowed: multiple });
  return JSON.stringify([chosen].flat().map(String));
}`;

export const askMac: AskForPaths = async (programs, { kind, title, filters, multiple, proposal }) => {
  // The dialog takes one list of types for all filters. A single '*' among them lifts the limit:
  // pdf, p1 and * together give an empty list, and the script then sets no types.
  const extensions = filters.flatMap((filter) => filter.extensions);
  const request = {
    kind,
    title,
    multiple,
    extensions: extensions.includes('*') ? [] : extensions,
    name: basename(proposal),
  };
  const args = ['-l', 'JavaScript', '-e', script, JSON.stringify(request)];
  const { exitCode, output, errors } = await programs.run('osascript', args);
  if (exitCode === 0) return JSON.parse(output) as string[];
  // No exit code means that the program was ended from outside, which counts as a cancel too.
  if (exitCode === null || errors.includes(USER_CANCELLED)) return [];
  throw new Error(`The dialog failed: ${errors.trim()}`);
};
