import type { EngineCommandName, EngineCommands, EnginePayload } from '../app/shared/engineCommands.ts';
import { reasonOf, type Send } from './messages.ts';

/**
 * Carries out one command. What it returns becomes its result message; a command that reports several
 * results sends them itself and returns nothing.
 */
export type Command<Name extends EngineCommandName> = (
  payload: EnginePayload<Name>,
  send: Send,
) => Promise<EngineCommands[Name]['result'] | undefined>;

/** Loaded when asked for, so that no command pays for the libraries of another. */
const commands: { [Name in EngineCommandName]?: () => Promise<{ run: Command<Name> }> } = {
  creating_sheet_nest_pdf: () => import('./commands/creating_sheet_nest_pdf.ts'),
  pdf_thumb: () => import('./commands/pdf_thumb.ts'),
};

/** Answers the exit code: 0 done, 1 at least one result was a failure, 2 not a command of this program. */
export async function runCommand(payload: unknown, send: Send): Promise<number> {
  const type = (payload as { type?: unknown } | null)?.type;
  if (!isCommandName(type)) {
    console.error(`not type '${type}'`);
    return 2;
  }
  let exitCode = 0;
  const report: Send = (message) => {
    if (message.ok === false) exitCode = 1;
    send(message);
  };
  try {
    const { run } = (await commands[type]!()) as { run: Command<EngineCommandName> };
    const result = await run(payload as EnginePayload, report);
    if (result) report({ ok: true, ...result });
  } catch (error) {
    report({ ok: false, error: reasonOf(error) });
  }
  return exitCode;
}

function isCommandName(type: unknown): type is EngineCommandName {
  return typeof type === 'string' && Object.hasOwn(commands, type);
}
