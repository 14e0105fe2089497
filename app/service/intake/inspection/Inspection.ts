import { isAiName } from '../../../shared/intake/madeNames.ts';
import { SerialQueue } from '../../../shared/serial.ts';
import type { IntakeCore } from '../IntakeCore.ts';
import type { Originals } from '../originals/Originals.ts';
import type { InspectionOrder } from '../steps.ts';

/** What happens to a received PDF or Illustrator file. None is inspected yet: they pass as they do with inspection off. */
export class Inspection {
  readonly #files = new SerialQueue();

  constructor(
    private readonly core: IntakeCore,
    private readonly originals: Originals,
  ) {}

  /** Nobody waits for it, and it never fails. */
  queue({ ref, policy, pdfPath, targetDir, archive }: InspectionOrder): void {
    const { fileKey, file, folder, intake, contentCode } = ref;
    const jobId = this.core.jobs.add('inspect', { fileKey, file, folder, path: pdfPath, intake, contentCode });
    void this.#files.run(async () => {
      this.core.jobs.drop(jobId);
      const type = isAiName(pdfPath) ? 'other' : 'pdf';
      const fromArchive = archive !== undefined;
      await this.originals.placeAndApply({ policy, filePath: pdfPath, targetDir, type, fromArchive, ref });
      await this.core.results.markProcessed(ref);
      archive?.ended(null);
    });
  }
}
