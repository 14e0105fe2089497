import type { ThumbJob } from '../../app/shared/engineCommands.ts';
import { JobThreads } from '../jobThreads.ts';
import { mupdfWasm } from '../pdf/mupdfWasm.ts';
import type { DrawnPage, Thumbnail } from '../pdf/thumbnail.ts';
import type { Command } from '../runCommand.ts';

const DEFAULT_WIDTH = 800;

const threads = new JobThreads<Thumbnail & { jobId: string }, DrawnPage>('thumbnail.worker', {
  shared: { mupdfWasm },
  worthAThread: 3,
});

export const run: Command<'pdf_thumb'> = async (payload, send) => {
  const width = payload.width || DEFAULT_WIDTH;
  if (!('jobs' in payload)) {
    const { drawThumbnail } = await import('../pdf/thumbnail.ts');
    return drawThumbnail({ pdfPath: payload.pdf_path, outputPath: payload.output_path, width });
  }
  const jobs = payload.jobs.map((job: ThumbJob) => ({
    jobId: job.job_id,
    pdfPath: job.pdf_path,
    outputPath: job.output_path,
    width,
  }));
  await threads.run(jobs, ({ jobId }, outcome) => {
    if ('value' in outcome) send({ job_id: jobId, ok: true, ...outcome.value });
    else send({ job_id: jobId, ok: false, error: outcome.error });
  });
  return undefined;
};
