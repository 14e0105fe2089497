import type { CustomerIntake } from '../../service/intake/CustomerIntake.ts';
import type { OpenedFolder } from '../../shared/channels/index.ts';
import { isDirectId } from '../../shared/intake/directIntake.ts';
import type { ShellContext } from '../context.ts';

/**
 * Asks the intake service. A page never sees an exception of it: without the service, and when it fails,
 * the answer is the fixed one of the request.
 */
export async function askIntake<T>(
  { services }: ShellContext,
  otherwise: T,
  question: (intake: CustomerIntake) => T | Promise<T>,
): Promise<T> {
  const intake = services.get('r2');
  if (!intake) return otherwise;
  try {
    return await question(intake);
  } catch (error) {
    const { name, code } = error as NodeJS.ErrnoException; // The message could name a customer's file.
    console.warn('[Intake] A request of a page failed:', name, code ?? '');
    return otherwise;
  }
}

/** Shows the folder of a direct intake in the system's file browser. */
export async function openDirectFolder(shell: ShellContext, id: string): Promise<OpenedFolder> {
  if (!isDirectId(id)) return { ok: false };
  const folder = await askIntake(shell, null, (intake) => intake.directIntakeFolder(id));
  if (!folder) return { ok: false, reason: 'missing' };
  const problem = await shell.host.desktop.openPath(folder);
  return problem ? { ok: false, reason: 'open_failed' } : { ok: true };
}
