import { execFile } from 'node:child_process';
import { resolve } from 'node:path';
import { promisify } from 'node:util';
import { type EnginePayload, readReply } from '../../app/shared/engineCommands.ts';

const ENGINE = resolve('dist/resources/python/engine.js');

/** Tells at the end how much memory the process had at most, in kilobytes. */
const TELL_MEMORY =
  'data:text/javascript,process.on("exit",()=>console.error("memory",process.resourceUsage().maxRSS))';

/** Lets the built engine carry out one command in a process of its own. */
export async function measureEngine<Answer>(
  payload: EnginePayload,
): Promise<{ answer: Answer; seconds: number; megabytes: number }> {
  const start = performance.now();
  const args = ['--import', TELL_MEMORY, ENGINE, 'convert', '--json', JSON.stringify(payload)];
  const { stdout, stderr } = await promisify(execFile)(process.execPath, args);
  const seconds = (performance.now() - start) / 1000;
  const answer = stdout
    .split('\n')
    .map(readReply)
    .findLast((message) => message?.ok) as Answer;
  return { answer, seconds, megabytes: Number(/memory (\d+)/.exec(stderr)?.[1]) / 1024 };
}
