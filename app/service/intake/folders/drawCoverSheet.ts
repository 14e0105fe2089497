import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { fileExists } from '../../../node/files.ts';
import { qkProducer } from '../qkProducer.ts';
import { runPythonConvert } from '../runPythonConvert.ts';
import { cameBack, doubiraInputs } from './doubiraInputs.ts';

const LIMIT_MS = 60_000;
const LIMIT_FOR_EACH_FILE_MS = 5000;

/** Files can leave the folder while the engine reads them. */
const MOST_RUNS = 3;

export interface SheetToDraw {
  folder: string;
  inputs: string[];
  output: string;
  title: string;
}

/** Has the engine write the sheet, and once more when it missed files that were only put aside. */
export async function drawCoverSheet(assetsDir: string, sheet: SheetToDraw) {
  let { inputs } = sheet;
  for (let run = 1; ; run += 1) {
    const drawn = await runOnce(assetsDir, { ...sheet, inputs });
    const missed = run < MOST_RUNS ? await inputsMissed(sheet, inputs, drawn) : [];
    if (missed.length === 0) {
      if (drawn.ok) return drawn;
      throw new Error(drawn.error);
    }
    inputs = missed;
  }
}

/** What the next run has to read; nothing when the sheet can stay as it is, or will fail again. */
async function inputsMissed(
  { folder, output }: SheetToDraw,
  inputs: readonly string[],
  drawn: Awaited<ReturnType<typeof runOnce>>,
): Promise<string[]> {
  const there = await Promise.all(inputs.map(fileExists));
  const vanished = inputs.filter((_, index) => !there[index]);
  if (vanished.length === 0) return [];
  if (!drawn.ok) {
    await wait(500);
    return (await doubiraInputs(folder)).inputs;
  }
  if (drawn.skipped || !drawn.size_source?.unreadable) return [];
  const now = (await doubiraInputs(folder)).inputs;
  if (!cameBack(vanished, now)) return [];
  await rm(output, { force: true });
  return now;
}

function runOnce(assetsDir: string, { inputs, output, title }: SheetToDraw) {
  return runPythonConvert(
    {
      type: 'intake_doubira',
      inputs,
      input: inputs[0] ?? '',
      output,
      title,
      subtitle: '',
      font_path: join(assetsDir, 'fonts', 'NotoSansKR-Regular.ttf'),
      font_bold_path: join(assetsDir, 'fonts', 'NotoSansKR-Bold.ttf'),
      producer: qkProducer(),
    },
    'IntakeDoubira',
    LIMIT_MS + LIMIT_FOR_EACH_FILE_MS * inputs.length,
  );
}
