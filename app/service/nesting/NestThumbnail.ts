import type { ChildProcess } from 'node:child_process';
import { messageOf } from '../../shared/errors.ts';
import type { ServiceLogger } from '../base/ServiceLogger.ts';
import { endProcessTree } from '../engine/engineProcesses.ts';
import { runEngine } from '../engine/runEngine.ts';

const SMALLEST = 150;
const LIMIT_MS = 120_000;

/** Draws the preview of a finished sheet. Drawing a large one can fail for want of memory: then a smaller one will do. */
export class NestThumbnail {
  readonly #logger: ServiceLogger;
  #child: ChildProcess | null = null;
  /** The picture that is being drawn: the one before may still be on its way when the next begins. */
  #drawing = { killed: false };

  constructor(logger: ServiceLogger) {
    this.#logger = logger;
  }

  async draw(pdfPath: string, outputPath: string, width = 800): Promise<void> {
    const drawing = { killed: false };
    this.#drawing = drawing;
    let failure: unknown;
    for (const [attempt, size] of thumbnailWidths(width).entries()) {
      try {
        await this.#attempt(pdfPath, outputPath, size);
        if (attempt > 0) this.#logger.log(`[NestThumb] recovered at reduced width=${size} (attempt ${attempt + 1})`);
        return;
      } catch (error) {
        if (drawing.killed) return;
        failure = error;
        this.#logger.warn(`[NestThumb] width=${size} failed: ${messageOf(error)}`);
      }
    }
    throw failure;
  }

  /** Lets go of the sheet's files. The daemon cannot be stopped: it finishes its drawing, and gets no further one. */
  kill(): void {
    this.#drawing.killed = true;
    if (!this.#child) return;
    this.#logger.log('[NestThumb] killed');
    endProcessTree(this.#child);
    this.#child = null;
  }

  async #attempt(pdf_path: string, output_path: string, width: number): Promise<void> {
    try {
      await runEngine({
        payload: { type: 'pdf_thumb', pdf_path, output_path, width },
        label: 'NestThumb',
        timeout: LIMIT_MS,
        onStart: (child) => {
          this.#child = child;
        },
      });
    } finally {
      this.#child = null;
    }
  }
}

/** Each about half as large an image as the one before. */
export function thumbnailWidths(width: number): number[] {
  const widths: number[] = [];
  for (let next = width; next >= SMALLEST; next = Math.floor(next * 0.6)) widths.push(next);
  if (widths.length === 0) return [width];
  if (widths.at(-1)! > SMALLEST) widths.push(SMALLEST);
  return widths;
}
