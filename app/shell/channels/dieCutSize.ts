import { dirname, join } from 'node:path';
import { runEngine } from '../../service/engine/runEngine.ts';
import { amendTicket, readTicket } from '../../service/hotfolder/jobFolders.ts';
import type { EngineChannels } from '../../shared/channels/engine.ts';
import type { EnginePayload } from '../../shared/engineCommands.ts';
import type { JobTicket } from '../../shared/jobs.ts';
import type { SavedRecord } from '../../shared/settingsRecords.ts';
import { DEFAULT_DIE_CUT_NAME, resolveCutNames } from '../../shared/sticker/stickerCutNames.ts';
import { perMM } from '../../shared/units.ts';
import type { ShellContext } from '../context.ts';

const RESIZED_PDF = 'resized.pdf';
const LIMIT_MS = 120_000;

type ResizeOrder = Parameters<EngineChannels['sticker:resizeDieCut']>[0];

/** Gives a sticker a rectangle of another size as its die-cut line, in a PDF beside the original. */
export async function resizeDieCut({ services, engine }: ShellContext, order: ResizeOrder) {
  const { uuid, folderPath, dieCutWidthMm, dieCutHeightMm } = order;
  if (!uuid || !folderPath) return failure('uuid/folderPath required');
  if (!(dieCutWidthMm > 0 && dieCutHeightMm > 0)) return failure('invalid die-cut size');

  const recordOf = async (key: 'sticker_sheet_nesting_options' | 'sticker_nesting_options'): Promise<SavedRecord> => {
    const record = services.get('settings')?.loadSettings(key);
    return (await record?.catch(() => null)) ?? {};
  };
  const ticketPath = join(folderPath, 'ticket.json');
  const payload = resizeCommand(
    order,
    readTicket(ticketPath) ?? {},
    await recordOf('sticker_sheet_nesting_options'),
    await recordOf('sticker_nesting_options'),
  );
  await runEngine({ payload, label: 'ResizeDieCut', timeout: LIMIT_MS }, engine);

  const dieCutRectMm = { widthMm: dieCutWidthMm, heightMm: dieCutHeightMm };
  // The PDF is there all the same.
  await amendTicket(ticketPath, { dieCutMode: 'rectangle', dieCutRectMm, resizedPdf: RESIZED_PDF }).catch(() => {});
  return { ok: true as const, outputPath: payload.output_pdf };
}

function resizeCommand(
  { uuid, folderPath, dieCutWidthMm, dieCutHeightMm }: ResizeOrder,
  ticket: Partial<JobTicket>,
  sheet: SavedRecord,
  dieCut: SavedRecord,
): EnginePayload<'sticker_resize_diecut'> {
  const numberOf = (value: unknown) => (value === undefined || value === null ? null : Number(value));
  const isSpotColor = sheet['spotColorEnabled'] === true;
  const names = resolveCutNames(sheet);
  const { widthMm = null, heightMm = null } = ticket.pdf_size ?? {};
  const maskOffset = numberOf(dieCut['maskOffset']);
  return {
    type: 'sticker_resize_diecut',
    hotfolder: dirname(dirname(folderPath)),
    job_id: uuid,
    input_pdf: join(folderPath, 'original.pdf'),
    output_pdf: join(folderPath, RESIZED_PDF),
    die_cut_width_mm: dieCutWidthMm,
    die_cut_height_mm: dieCutHeightMm,
    die_cut_option: {
      cutline_width_pt: perMM * (numberOf(sheet['cutlineWidth']) ?? numberOf(sheet['dieCutWidth']) ?? 0.1),
      spot_color_enabled: isSpotColor,
      spot_color_name: isSpotColor ? names.die : null,
      spot_color_cmyk: [100, 0, 0, 0],
    },
    kiss_cut_regen: {
      target_size_mm: widthMm && heightMm ? Math.max(widthMm, heightMm) : numberOf(dieCut['targetSizeMm']),
      orig_width_mm: widthMm,
      orig_height_mm: heightMm,
      offset_mm: ticket.cutlineOffset ?? numberOf(dieCut['cutlineOffset']) ?? 3,
      mask_offset_mm: maskOffset === null ? null : -maskOffset,
      simplify_tolerance_mm: 0.05,
      kiss_cut_offset_mm: numberOf(sheet['kissCutOffset']) ?? 2,
      kiss_cut_width_pt: perMM * (numberOf(sheet['kissCutWidth']) ?? 0.1),
      kiss_cut_spot_enabled: isSpotColor,
      kiss_cut_spot_color_name: isSpotColor ? names.kiss : null,
      kiss_cut_spot_color_cmyk: [0, 100, 0, 0],
    },
    existing_die_cut: { spot_color_name: ticket.dieCutSpotName || DEFAULT_DIE_CUT_NAME, layer_name: 'CutLine' },
  };
}

const failure = (error: string) => ({ ok: false as const, error });
