import { mkdir } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { fileExists } from '../../node/files.ts';
import { runEngine } from '../../service/engine/runEngine.ts';
import { amendTicket, readTicket } from '../../service/hotfolder/jobFolders.ts';
import type { EngineChannels } from '../../shared/channels/engine.ts';
import type { EnginePayload } from '../../shared/engineCommands.ts';
import type { Answers } from '../ChannelDesk.ts';
import type { ShellContext } from '../context.ts';
import { orFailure, present } from '../outcome.ts';
import { resizeDieCut } from './dieCutSize.ts';

const PREVIEW_LIMIT_MS = 120_000;
const PAGE_RUN_LIMIT_MS = 180_000;

/** Work of the engine program and of the no-fit module that a page asks for itself. */
export function engineAnswers(shell: ShellContext): Answers<EngineChannels> {
  const { engine, services, stage } = shell;
  return {
    'pdf:preview': ({ pdfPath, outputPath, width }) =>
      orFailure(async () => {
        const ticketPath = join(dirname(pdfPath), 'ticket.json');
        const known = await knownPreview(ticketPath, outputPath);
        if (known) return { ok: true, outputPath, ...known };

        await mkdir(dirname(outputPath), { recursive: true });
        const payload = { type: 'pdf_thumb' as const, pdf_path: pdfPath, output_path: outputPath, width: width || 800 };
        const page = await runEngine({ payload, label: 'PdfPreview', timeout: PREVIEW_LIMIT_MS }, engine);

        const widthMm = millimetres(page.page_width_pt);
        const heightMm = millimetres(page.page_height_pt);
        // The size only spares the next preview a run; a job without a ticket goes without.
        if (widthMm && heightMm) await amendTicket(ticketPath, { pdf_size: { widthMm, heightMm } }).catch(() => {});
        return { ok: true, outputPath, widthMm, heightMm };
      }),

    'sticker:resizeDieCut': (order) => orFailure(() => resizeDieCut(shell, order)),

    'nfp:calculate': (request) => present(services.get('nfp'), 'The no-fit service').respondToCalculateNFP(request),
    'nfp:batch': (request) => present(services.get('nfp'), 'The no-fit service').respondToBatchCalculateNFP(request),

    'nest:pdfToSvg': async ({ jsonString }) => {
      const page = stage.mainWindow?.page;
      const lines: string[] = [];
      const code = await engine.spawnPython({
        payload: typeof jsonString === 'string' ? JSON.parse(jsonString) : (jsonString as EnginePayload),
        timeout: PAGE_RUN_LIMIT_MS,
        label: 'PdfToSvg',
        onStdout: (line) => {
          lines.push(line);
          page?.send('nest:pdfToSvg:stdout', line);
        },
        onStderr: (line) => page?.send('nest:pdfToSvg:stderr', line),
      }).promise;
      return { code, stdout: lines.join('\n') };
    },
  };
}

/** The size of a preview that was made before and is still there. */
async function knownPreview(ticketPath: string, outputPath: string) {
  if (!(await fileExists(outputPath))) return null;
  const { widthMm, heightMm } = readTicket(ticketPath)?.pdf_size ?? {};
  return widthMm && heightMm ? { widthMm, heightMm } : null;
}

/** From points, to a tenth of a millimetre. */
function millimetres(points: unknown): number | null {
  return typeof points === 'number' && points ? Math.round((25.4 * points * 10) / 72) / 10 : null;
}
