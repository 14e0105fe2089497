import { checkCopyDest, createCopyDest } from '../../node/copyDestination.ts';
import { defaultOutputFolder } from '../../node/defaultFolders.ts';
import type { CopyDestStatus, IntakeChannels } from '../../shared/channels/index.ts';
import { sanitizeIntakeRow } from '../../shared/intake/orderRow.ts';
import type { Answers } from '../ChannelDesk.ts';
import type { ShellContext } from '../context.ts';
import { askIntake } from './intakeRequests.ts';

const LONGEST_KEY = 200;

/** What the window asks about the processing of received files, and about the folders they go to. */
export function intakeAnswers(shell: ShellContext): Answers<IntakeChannels> {
  const unknownFolder: CopyDestStatus = { status: 'error', error: 'unknown' };
  return {
    'intake:suggestedFolder': { refusal: '', answer: () => defaultOutputFolder('intake') },
    'intake:jobs:snapshot': { refusal: null, answer: () => askIntake(shell, null, (r2) => r2.intakeJobSnapshot()) },
    'intake:outline:status': { refusal: null, answer: () => askIntake(shell, null, (r2) => r2.intakeOutlineStatus()) },
    'intake:outline:row': {
      refusal: null,
      answer: (key) => askIntake(shell, null, (r2) => r2.intakeOutlineRow(text(key).slice(0, LONGEST_KEY))),
    },
    'intake:outline:supported': {
      refusal: false,
      answer: () => askIntake(shell, false, (r2) => r2.outlineEngineSupported()),
    },
    'intake:outline:apply': { refusal: null, answer: () => askIntake(shell, null, (r2) => r2.applyOutlineSettings()) },
    'intake:results:detail': {
      refusal: null,
      answer: (row) => askIntake(shell, null, (r2) => r2.getIntakeResultDetail(sanitizeIntakeRow(row))),
    },
    'intake:printCopy:retryNow': { refusal: 0, answer: () => askIntake(shell, 0, (r2) => r2.retryPrintCopyNow()) },
    'intake:imposeSend:retryNow': { refusal: 0, answer: () => askIntake(shell, 0, (r2) => r2.retryImposeSendNow()) },

    'intake:printCopyPath:check': { refusal: unknownFolder, answer: (path) => checkCopyDest(text(path)) },
    'intake:printCopyPath:create': { refusal: unknownFolder, answer: (path) => createCopyDest(text(path)) },
    'intake:outlinePath:check': {
      refusal: unknownFolder,
      answer: async (paths) => {
        const { dir, savePath, printCopyPath, imposePath } = paths ?? {};
        const folders = {
          dir: text(dir),
          savePath: text(savePath),
          printCopyPath: text(printCopyPath),
          imposePath: text(imposePath),
        };
        return (await askIntake(shell, null, (r2) => r2.checkOutlinePath(folders))) ?? unknownFolder;
      },
    },
  };
}

function text(value: unknown): string {
  return String(value ?? '');
}
