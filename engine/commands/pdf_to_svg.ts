import { statSync } from 'node:fs';
import type { CutLineSource } from '../../app/shared/engineCommands.ts';
import { type CutLineFault, isPdfFault, type PdfFault } from '../../app/shared/partFaults.ts';
import { prepareQueued } from '../hotfolder/prepareQueued.ts';
import { takesCutLineFromPdf } from '../hotfolder/queuedJobs.ts';
import { JobThreads } from '../jobThreads.ts';
import type { CutLineJob } from '../outline/makeCutLine.ts';
import { mupdfWasm } from '../pdf/mupdfWasm.ts';
import type { Command } from '../runCommand.ts';

interface PartJob extends CutLineJob {
  jobId: string;
  size: number;
}

const threads = new JobThreads<PartJob, CutLineSource | { fault: CutLineFault }>('cutLine.worker', {
  shared: { mupdfWasm },
  worthAThread: 3,
});

export const run: Command<'pdf_to_svg'> = async (payload, send) => {
  if ('input' in payload) {
    const { makeCutLine } = await import('../outline/makeCutLine.ts');
    const answer = makeCutLine({ pdfPath: payload.input, outputPath: payload.output, search: payload });
    if (typeof answer === 'object') throw new Error(answer.fault);
    return { cutline_source: answer };
  }
  const fail = (jobId: string, error: CutLineFault | PdfFault) => send({ job_id: jobId, ok: false, error });
  await prepareQueued(payload.hotfolder_dir, takesCutLineFromPdf, async (queued) => {
    const jobs: PartJob[] = [];
    for (const { id, pdf, cutLine } of queued) {
      const size = statSync(pdf, { throwIfNoEntry: false })?.size;
      if (size === undefined) fail(id, 'ERR_PDF_NOT_FOUND');
      else jobs.push({ jobId: id, size, pdfPath: pdf, outputPath: cutLine, search: payload });
    }
    jobs.sort((one, other) => one.size - other.size); // Most small files are quick, and so are soon on the list.
    await threads.run(jobs, ({ jobId }, outcome) => {
      if ('error' in outcome) {
        fail(jobId, isPdfFault(outcome.error) ? outcome.error : `ERR_CONVERSION_FAILED_IN_LAYER|${payload.layer}`);
      } else if (typeof outcome.value === 'object') fail(jobId, outcome.value.fault);
      else send({ job_id: jobId, ok: true, cutline_source: outcome.value });
    });
  });
  send({ job_id: 'complete', ok: true });
  return undefined;
};
