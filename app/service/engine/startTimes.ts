import { execFileSync } from 'node:child_process';
import { readFileSync } from 'node:fs';

/** When the processes among these ids that still run were started, in milliseconds since 1970. Not on Windows. */
export function startTimes(pids: readonly number[]): Map<number, number> {
  const starts = new Map<number, number>();
  try {
    if (process.platform === 'linux') {
      const uptime = Number.parseFloat(readFileSync('/proc/uptime', 'utf8'));
      for (const pid of pids) {
        const ticks = startTicks(pid);
        if (ticks !== null) starts.set(pid, Date.now() - (uptime - ticks / 100) * 1000);
      }
    } else {
      for (const line of listStartTimes(pids).split('\n')) {
        const [, pid, time = ''] = /^\s*(\d+)\s+(.+?)\s*$/.exec(line) ?? [];
        if (pid) starts.set(Number(pid), Date.parse(time));
      }
    }
  } catch {
    // Without start times nothing is ended: better a leftover than a foreign process.
  }
  return starts;
}

function startTicks(pid: number): number | null {
  try {
    const stat = readFileSync(`/proc/${pid}/stat`, 'utf8');
    // The program's name stands in brackets and may hold spaces; the start is the 20th value after it.
    return Number(stat.slice(stat.lastIndexOf(')') + 2).split(' ')[19]);
  } catch {
    return null;
  }
}

function listStartTimes(pids: readonly number[]): string {
  return execFileSync('ps', ['-o', 'pid=,lstart=', '-p', pids.join(',')], {
    encoding: 'utf8',
    timeout: 10_000,
    env: { ...process.env, LC_ALL: 'C' },
  });
}
