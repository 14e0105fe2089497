import { serveJobs } from './jobThreads.ts';
import { drawThumbnail } from './pdf/thumbnail.ts';

serveJobs(drawThumbnail);
