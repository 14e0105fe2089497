import type { CustomerIntake } from '../../service/intake/CustomerIntake.ts';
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

/** Shows a folder in the system's file browser. */
export async function openFolder({ host }: ShellContext, folder: string | null) {
  if (!folder) return { ok: false, reason: 'missing' } as const;
  const problem = await host.desktop.openPath(folder);
  return problem ? ({ ok: false, reason: 'open_failed' } as const) : ({ ok: true } as const);
}
