import { chmodSync, existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { installPackages } from './debianPackage.js';

/** Programs that stand in for those of the system. */
let programs: string;
beforeEach(() => {
  programs = mkdtempSync(join(tmpdir(), 'moxtrel-apt-'));
  vi.stubEnv('PATH', `${programs}:${process.env['PATH']}`);
});
afterEach(() => {
  vi.unstubAllEnvs();
  rmSync(programs, { recursive: true });
});

function write(name: string, script: string): void {
  writeFileSync(join(programs, name), `#!/bin/sh\ncd ${programs}\n${script}`);
  chmodSync(join(programs, name), 0o755);
}

test.runIf(existsSync('/usr/bin/apt-get'))(
  'waits while another program holds a lock of the package lists',
  async () => {
    write('sudo', '[ "$1" = -n ] && shift\nexec "$@"');
    write(
      'apt-get',
      `echo "$@" >> asked
    [ -e free ] && exit 0
    touch free
    echo "E: Could not get lock /var/lib/apt/lists/lock. It is held by process 300 (apt-get)" >&2
    exit 100`,
    );
    await installPackages('chromium', 'zenity');
    const asked = readFileSync(join(programs, 'asked'), 'utf8').trim().split('\n');
    expect(asked).toEqual(['-qq update', '-qq update', expect.stringMatching(/^-qq install .* chromium zenity$/)]);
  },
);
