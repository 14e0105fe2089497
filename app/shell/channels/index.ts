import type { ShellContext } from '../context.ts';
import { registerApplicationChannels } from './application.ts';
import { registerDatabaseChannels } from './databases.ts';
import { registerDeviceChannels } from './device.ts';
import { registerEngineChannels } from './engine.ts';
import { registerFileChannels } from './files.ts';
import { registerHotFolderChannels } from './hotFolders.ts';
import { registerProfileChannels } from './profiles.ts';
import { registerSettingsChannels } from './settings.ts';
import { registerSheetChannels } from './sheets.ts';

/** Everything the main window's page may ask of the application itself. */
export function registerMainWindowChannels(shell: ShellContext): void {
  registerApplicationChannels(shell);
  registerFileChannels(shell);
  registerSettingsChannels(shell);
  registerProfileChannels(shell);
  registerDatabaseChannels(shell);
  registerSheetChannels(shell);
  registerHotFolderChannels(shell);
  registerEngineChannels(shell);
  registerDeviceChannels(shell);
}
