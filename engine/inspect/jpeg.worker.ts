/*
 * Runs scanJpeg in a worker thread, on the bytes of each job.
 */
import { serveJobs } from '../jobThreads.ts';
import { type JpegState, scanJpeg } from './JpegScanner.ts';

serveJobs<Uint8Array, JpegState | undefined>(scanJpeg);
