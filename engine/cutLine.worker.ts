import { serveJobs } from './jobThreads.ts';
import { makeCutLine } from './outline/makeCutLine.ts';

serveJobs(makeCutLine);
