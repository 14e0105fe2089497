import type { ShellContext } from '../context.ts';
import { applicationAnswers } from './application.ts';
import { databaseAnswers } from './databases.ts';
import { deviceAnswers } from './device.ts';
import { engineAnswers } from './engine.ts';
import { fileAnswers } from './files.ts';
import { hotFolderAnswers } from './hotFolders.ts';
import { profileAnswers } from './profiles.ts';
import { settingsAnswers } from './settings.ts';
import { sheetAnswers } from './sheets.ts';

export { hearMainWindow } from './application.ts';

/** Everything the main window's page may ask of the application itself. */
export const mainWindowAnswers = (shell: ShellContext) => ({
  ...applicationAnswers(shell),
  ...fileAnswers(shell),
  ...settingsAnswers(shell),
  ...profileAnswers(shell),
  ...databaseAnswers(shell),
  ...sheetAnswers(shell),
  ...hotFolderAnswers(shell),
  ...engineAnswers(shell),
  ...deviceAnswers(shell),
});
