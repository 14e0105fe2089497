import type { EngineCommandName, EngineCommands, EnginePayload } from '../app/shared/engineCommands.ts';
import { messageOf } from '../app/shared/errors.ts';
import { CommandError } from './CommandError.ts';
import { leavesDisorder } from './leavesDisorder.ts';
import type { Send } from './messages.ts';

/**
 * Carries out one command. What it returns becomes its result message; a command that reports several
 * results sends them itself and returns nothing.
 */
export type Command<Name extends EngineCommandName> = (
  payload: EnginePayload<Name>,
  send: Send,
) => Promise<EngineCommands[Name]['result'] | undefined>;

/** Loaded when asked for, so that no command pays for the libraries of another. */
const commands: { [Name in EngineCommandName]: () => Promise<{ run: Command<Name> }> } = {
  add_spot_color: () => import('./commands/add_spot_color.ts'),
  convert_pdf_svg_flatten: () => import('./commands/convert_pdf_svg_flatten.ts'),
  creating_cutting_line: () => import('./commands/creating_cutting_line.ts'),
  creating_nest_pdf: () => import('./commands/creating_nest_pdf.ts'),
  creating_sheet_nest_pdf: () => import('./commands/creating_sheet_nest_pdf.ts'),
  extract_pdf_dims: () => import('./commands/extract_pdf_dims.ts'),
  impose: () => import('./commands/impose.ts'),
  impose_sample: () => import('./commands/impose_sample.ts'),
  intake_doubira: () => import('./commands/intake_doubira.ts'),
  intake_fontfix: () => import('./commands/intake_fontfix.ts'),
  intake_inspect: () => import('./commands/intake_inspect.ts'),
  intake_outline: () => import('./commands/intake_outline.ts'),
  intake_spot2cmyk: () => import('./commands/intake_spot2cmyk.ts'),
  intake_structfix: () => import('./commands/intake_structfix.ts'),
  intake_unzip: () => import('./commands/intake_unzip.ts'),
  pdf_thumb: () => import('./commands/pdf_thumb.ts'),
  pdf_to_svg: () => import('./commands/pdf_to_svg.ts'),
  print_normalize: () => import('./commands/print_normalize.ts'),
  remove_background_image_bulk: () => import('./commands/remove_background_image_bulk.ts'),
  simplify_path: () => import('./commands/simplify_path.ts'),
  sticker_full_pipeline: () => import('./commands/sticker_full_pipeline.ts'),
  sticker_production_pdf: () => import('./commands/sticker_production_pdf.ts'),
  sticker_resize_diecut: () => import('./commands/sticker_resize_diecut.ts'),
  watch_hotfolder: () => import('./commands/watch_hotfolder.ts'),
};

export interface Ending {
  /**
   * 0 done, 1 failed, 2 not a command of this program. A command that reports each of many files has done its work
   * when some of them were no good.
   */
  exitCode: 0 | 1 | 2;
  /** Nothing more should be run in this thread. */
  isSpent: boolean;
}

export async function runCommand(payload: unknown, send: Send): Promise<Ending> {
  const type = (payload as { type?: unknown } | null)?.type;
  if (!isCommandName(type)) return { exitCode: 2, isSpent: false };
  try {
    const { run } = (await commands[type]()) as { run: Command<EngineCommandName> };
    const result = await run(payload as EnginePayload, send);
    if (result) send({ ok: true, ...(result as object) });
    return { exitCode: 0, isSpent: false };
  } catch (error) {
    send({ ...(error instanceof CommandError && error.details), ok: false, error: messageOf(error) });
    return { exitCode: 1, isSpent: leavesDisorder(error) };
  }
}

function isCommandName(type: unknown): type is EngineCommandName {
  return typeof type === 'string' && Object.hasOwn(commands, type);
}
