import { SerialQueue } from '../../../shared/serial.ts';
import type { IntakeCore } from '../IntakeCore.ts';
import type { InspectionOrder } from '../steps.ts';

/** What happens to a received PDF or Illustrator file. None is inspected yet: they pass as they do with inspection off. */
export class Inspection {
  readonly #files = new SerialQueue();

  constructor(private readonly core: IntakeCore) {}

  /** Nobody waits for it, and it never fails. */
  queue(order: InspectionOrder): void {
    const { fileKey, file, folder, intake, contentCode } = order.ref;
    const jobId = this.core.jobs.add('inspect', { fileKey, file, folder, path: order.pdfPath, intake, contentCode });
    void this.#files.run(async () => {
      this.core.jobs.drop(jobId);
      await this.core.results.markProcessed(order.ref);
      order.archive?.ended(null);
    });
  }
}
