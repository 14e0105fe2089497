import { serveJobs } from './jobThreads.ts';
import { makeOutline } from './outline/makeOutline.ts';

serveJobs(makeOutline);
