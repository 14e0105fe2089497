import { dirname, join, resolve } from 'node:path';
import type { FileFilter } from '../index.ts';
import type { AskForPaths, DialogRequest } from './dialogs.ts';
import type { Finished } from './Programs.ts';
import { systemFolder } from './systemFolders.ts';

/** These dialogs don't remember by themselves where their user was last. */
let lastFolder: string | undefined;

/** No path holds it, while a line feed may stand in one. */
const SEPARATOR = '\x1f';

export const askZenity: AskForPaths = async (programs, request) => {
  const { kind, title, filters, multiple } = request;
  const args = ['--file-selection', `--separator=${SEPARATOR}`];
  if (title) args.push(`--title=${title}`);
  if (multiple) args.push('--multiple');
  if (kind === 'folder') args.push('--directory');
  if (kind === 'save') args.push('--save', '--confirm-overwrite');
  args.push(`--filename=${startingPath(request)}`);
  for (const filter of filters) args.push(`--file-filter=${filterName(filter)} | ${patterns(filter, anyCase)}`);
  return chosen(await programs.run('zenity', args), SEPARATOR);
};

export const askKdialog: AskForPaths = async (programs, request) => {
  const { kind, title, filters, multiple } = request;
  const args = title ? [`--title=${title}`] : [];
  const start = startingPath(request);
  const filter = filters.map((one) => `${filterName(one)} (${patterns(one)})`).join('|');
  if (kind === 'folder') args.push('--getexistingdirectory', start);
  else if (kind === 'save') args.push('--getsavefilename', start, filter);
  else args.push(...(multiple ? ['--multiple', '--separate-output'] : []), '--getopenfilename', start, filter);
  return chosen(await programs.run('kdialog', args), '\n');
};

function chosen({ exitCode, output, errors }: Finished, separator: string): string[] {
  if (exitCode === 0) {
    const paths = output.replace(/\n$/, '').split(separator).filter(Boolean);
    if (paths[0]) lastFolder = dirname(paths[0]);
    return paths;
  }
  // 1 is the user's cancel; without a code the application closed the dialog as it quit.
  if (exitCode === 1 || exitCode === null) return [];
  throw new Error(`The dialog failed with code ${exitCode}: ${errors.trim()}`);
}

/** A folder ends with a slash, so that neither program takes it for a file of the folder above. */
function startingPath({ proposal }: DialogRequest): string {
  const folder = lastFolder ?? systemFolder('downloads');
  return proposal ? resolve(folder, proposal) : join(folder, '/');
}

/** In both programs these characters end the name. */
function filterName(filter: FileFilter): string {
  return filter.name.replace(/[|()]/g, ' ').trim();
}

function patterns(filter: FileFilter, spell = (extension: string) => extension): string {
  return filter.extensions.map((extension) => (extension === '*' ? '*' : `*.${spell(extension)}`)).join(' ');
}

/** "pdf" as "[pP][dD][fF]": the patterns of zenity know no other way to ignore case. */
function anyCase(extension: string): string {
  return extension.replace(/\p{L}/gu, (letter) => `[${letter.toLowerCase()}${letter.toUpperCase()}]`);
}
