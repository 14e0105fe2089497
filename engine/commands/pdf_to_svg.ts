import { statSync } from 'node:fs';
import type { CutLineSource } from '../../app/shared/engineCommands.ts';
import { type CutLineFault, isPdfFault, type PdfFault } from '../../app/shared/partFaults.ts';
import { jobsWithoutOutline, takesCutLineFromPdf } from '../hotfolder/queuedJobs.ts';
import { withNewcomers } from '../hotfolder/withNewcomers.ts';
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
  const begun = new Set<string>();
  await withNewcomers(async () => {
    const jobs: PartJob[] = [];
    for (const job of jobsWithoutOutline(payload.hotfolder_dir)) {
      if (begun.has(job.id) || !takesCutLineFromPdf(job)) continue;
      begun.add(job.id);
      const size = statSync(job.pdf, { throwIfNoEntry: false })?.size;
      if (size === undefined) fail(job.id, 'ERR_PDF_NOT_FOUND');
      else jobs.push({ jobId: job.id, size, pdfPath: job.pdf, outputPath: job.cutLine, search: payload });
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
