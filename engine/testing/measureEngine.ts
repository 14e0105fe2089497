import { execFile } from 'node:child_process';
import { resolve } from 'node:path';
import { promisify } from 'node:util';
import { type EnginePayload, readReply } from '../../app/shared/engineCommands.ts';

const ENGINE = resolve('dist/resources/python/engine.js');

/** Tells at the end what the process took: memory at most, in kilobytes, and processor time, in microseconds. */
const TELL_USE = `data:text/javascript,process.on("exit",()=>{
  const { maxRSS, userCPUTime, systemCPUTime } = process.resourceUsage();
  console.error("used", maxRSS, userCPUTime + systemCPUTime);
})`;

/** Lets the built engine carry out one command in a process of its own. */
export async function measureEngine<Answer>(
  payload: EnginePayload,
): Promise<{ answer: Answer; seconds: number } & Use> {
  const start = performance.now();
  const { stdout, ...use } = await measureNode([ENGINE, 'convert', '--json', JSON.stringify(payload)]);
  const seconds = (performance.now() - start) / 1000;
  const answer = stdout
    .split('\n')
    .map(readReply)
    .findLast((message) => message?.ok) as Answer;
  return { answer, seconds, ...use };
}

interface Use {
  megabytes: number;
  /** Of all its threads. */
  processorSeconds: number;
}

export async function measureNode(args: readonly string[]): Promise<Use & { stdout: string }> {
  const { stdout, stderr } = await promisify(execFile)(process.execPath, ['--import', TELL_USE, ...args]);
  const [, kilobytes, microseconds] = /used (\d+) (\d+)/.exec(stderr) ?? [];
  return { stdout, megabytes: Number(kilobytes) / 1024, processorSeconds: Number(microseconds) / 1_000_000 };
}
