import { isWithinReach } from '../../../node/askFolder.ts';
import type { AutoKind } from '../../../shared/impose/autoLink.ts';
import {
  type AutoSelect,
  fileSizeForMatch,
  firstPresetOfKind,
  KIND_METHOD,
  pickPresetFor,
} from '../../../shared/impose/autoRules.ts';
import { toEnginePreset } from '../../../shared/impose/enginePreset.ts';
import type { ImposeDetect } from '../../../shared/impose/imposeCommand.ts';
import { withoutPdf } from '../../../shared/impose/outputNames.ts';
import { type ImposePreset, normalizePreset } from '../../../shared/impose/preset.ts';
import { imposeFont, runImpose } from '../runImpose.ts';

const PROBE_TIMEOUT_MS = 2 * 60_000;

interface Book {
  srcPath: string;
  fileName: string;
}

/** Which preset suits a book of that kind. One comes with it in any case if there is one, so that there is something to see. */
export async function selectPreset(
  book: Book,
  kind: AutoKind,
  presets: readonly ImposePreset[],
): Promise<{ select: AutoSelect; preset: ImposePreset | null }> {
  const started = Date.now();
  const first = firstPresetOfKind(presets, kind);
  const size = fileSizeForMatch(await detect(book, first ?? normalizePreset({ method: KIND_METHOD[kind] })));
  const picked = pickPresetFor(presets, kind, size);
  const many = picked.status === 'many' ? picked.presets : [];
  return {
    select: {
      status: picked.status,
      ...(size ?? { w: null, h: null, size: null }),
      ms: Date.now() - started,
      ...(many.length > 0 && { count: many.length, names: many.map(({ name }) => name) }),
    },
    preset: picked.status === 'ok' ? picked.preset : (many[0] ?? first),
  };
}

/** Only the size; a preset that fixes it would answer its own. */
async function detect({ srcPath, fileName }: Book, preset: ImposePreset): Promise<Partial<ImposeDetect> | undefined> {
  if (!(await isWithinReach(srcPath))) return undefined;
  const answer = await runImpose(
    {
      type: 'impose',
      input: srcPath,
      no_output: true,
      preset: toEnginePreset({ ...preset, trim: { ...preset.trim, auto: true } }),
      choices: {},
      font_path: imposeFont(),
      file_label: withoutPdf(fileName),
    },
    'ImposeProbe',
    PROBE_TIMEOUT_MS,
  );
  return answer.ok ? answer.detect : undefined;
}
