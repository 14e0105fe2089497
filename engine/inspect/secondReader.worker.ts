/*
 * Puts the file to the second reader, PDFium, in a separate thread and posts back its one answer.
 */
import { openSync } from 'node:fs';
import { parentPort, workerData } from 'node:worker_threads';
import { askSecondReader } from '../pdf/pdfium.ts';

export interface SecondReaderTask {
  input: string;
  withSizes: boolean;
}

const task = workerData as SecondReaderTask;
parentPort?.postMessage(askSecondReader(openSync(task.input, 'r'), task));
