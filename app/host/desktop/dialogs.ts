import type { Dialogs, FileFilter } from '../index.ts';
import type { Facilities } from './Facilities.ts';
import { askKdialog, askZenity } from './linuxDialogs.ts';
import { askMac } from './macDialogs.ts';
import { isInstalled, type Programs } from './Programs.ts';
import { askWindows, tellWindowsFailure } from './windowsDialogs.ts';

export interface DialogRequest {
  readonly kind: 'open' | 'folder' | 'save';
  readonly title: string;
  readonly filters: readonly FileFilter[];
  readonly multiple: boolean;
  /** Name or path that a save dialog proposes. */
  readonly proposal: string;
}

/** Shows the dialog and answers the chosen paths; none when the user cancelled. */
export type AskForPaths = (programs: Programs, request: DialogRequest) => Promise<string[]>;

const plain: DialogRequest = { kind: 'open', title: '', filters: [], multiple: false, proposal: '' };

const NO_PROGRAM = 'install zenity or kdialog';

/** The system's own dialogs for files and folders. */
export function createDialogs(programs: Programs, facilities: Facilities): Dialogs {
  let isOpen = false;
  const ask = async (request: Partial<DialogRequest>): Promise<string[]> => {
    const dialog = dialogOfThisSystem();
    if (typeof dialog === 'string') throw facilities.unavailable('A dialog for files and folders', dialog);
    if (isOpen) return []; // They take a moment to appear, in which some users click again.
    isOpen = true;
    try {
      return await dialog(programs, { ...plain, ...request });
    } finally {
      isOpen = false;
    }
  };
  return {
    openFiles: (options) => ask({ ...options, kind: 'open' }),
    openFolder: async (options) => (await ask({ ...options, kind: 'folder' }))[0] ?? null,
    saveFile: async ({ defaultPath, ...options }) =>
      (await ask({ ...options, kind: 'save', ...(defaultPath && { proposal: defaultPath }) }))[0] ?? null,
    tellFailure: (message) => tellFailure(programs, message),
  };
}

/** Or why there is none. */
function dialogOfThisSystem(): AskForPaths | string {
  if (process.platform === 'win32') return askWindows;
  if (process.platform === 'darwin') return askMac;
  if (!process.env['DISPLAY'] && !process.env['WAYLAND_DISPLAY']) return 'there is no display';
  if (isInstalled('zenity')) return askZenity;
  if (isInstalled('kdialog')) return askKdialog;
  return NO_PROGRAM;
}

/** The window can be seen, but nothing on this computer shows a dialog for files. */
export function lacksDialogProgram(): boolean {
  return dialogOfThisSystem() === NO_PROGRAM;
}

/** On Windows, where nobody reads what a program with windows prints. */
export async function tellFailure(programs: Programs, message: string): Promise<void> {
  if (process.platform === 'win32') await tellWindowsFailure(programs, message);
}
