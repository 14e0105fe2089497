import { checkCopyDest, createCopyDest } from '../../service/intake/copyDestination.ts';
import type { CopyDestStatus } from '../../shared/channels.ts';
import { sanitizeIntakeRow } from '../../shared/intake/orderRow.ts';
import type { ShellContext } from '../context.ts';
import { askIntake } from './intakeRequests.ts';

const LONGEST_KEY = 200;

/** What the window asks about the processing of received files, and about the folders they go to. */
export function registerIntakeChannels(shell: ShellContext): void {
  const { desk } = shell;
  const window = <T>(refusal: T) => ({ from: 'mainWindow', refusal: () => refusal }) as const;
  const unknownFolder: CopyDestStatus = { status: 'error', error: 'unknown' };

  desk.handle('intake:jobs:snapshot', window(null), () => askIntake(shell, null, (r2) => r2.intakeJobSnapshot()));
  desk.handle('intake:outline:status', window(null), () => askIntake(shell, null, (r2) => r2.intakeOutlineStatus()));
  desk.handle('intake:outline:row', window(null), (_, key) =>
    askIntake(shell, null, (r2) => r2.intakeOutlineRow(text(key).slice(0, LONGEST_KEY))),
  );
  desk.handle('intake:outline:supported', window(false), () =>
    askIntake(shell, false, (r2) => r2.outlineEngineSupported()),
  );
  desk.handle('intake:outline:apply', window(null), () => askIntake(shell, null, (r2) => r2.applyOutlineSettings()));
  desk.handle('intake:results:detail', window(null), (_, row) =>
    askIntake(shell, null, (r2) => r2.getIntakeResultDetail(sanitizeIntakeRow(row))),
  );
  desk.handle('intake:printCopy:retryNow', window(0), () => askIntake(shell, 0, (r2) => r2.retryPrintCopyNow()));
  desk.handle('intake:imposeSend:retryNow', window(0), () => askIntake(shell, 0, (r2) => r2.retryImposeSendNow()));

  desk.handle('intake:printCopyPath:check', window(unknownFolder), (_, path) => checkCopyDest(text(path)));
  desk.handle('intake:printCopyPath:create', window(unknownFolder), (_, path) => createCopyDest(text(path)));
  desk.handle('intake:outlinePath:check', window(unknownFolder), async (_, paths) => {
    const { dir, savePath, printCopyPath, imposePath } = paths ?? {};
    const folders = {
      dir: text(dir),
      savePath: text(savePath),
      printCopyPath: text(printCopyPath),
      imposePath: text(imposePath),
    };
    return (await askIntake(shell, null, (r2) => r2.checkOutlinePath(folders))) ?? unknownFolder;
  });
}

function text(value: unknown): string {
  return String(value ?? '');
}
