import { chmodSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { delimiter, join } from 'node:path';

/**
 * For tests: programs that stand in for those of the system. Each writes down the arguments it gets and answers
 * what the test has set.
 */
export class StandInPrograms {
  readonly #folder = mkdtempSync(join(tmpdir(), 'moxtrel-programs-'));
  readonly #path = process.env['PATH'] ?? '';

  /** Nothing but the stand-ins can be found from now on. */
  constructor() {
    process.env['PATH'] = this.#folder;
  }

  add(program: string, answer = '', exitCode = 0): void {
    const file = join(this.#folder, program);
    writeFileSync(`${file}.answer`, answer);
    writeFileSync(
      file,
      `#!/bin/sh
PATH='${this.#path.split(delimiter).join(':')}'
printf '%s\\0' "$@" > '${file}.new' && mv '${file}.new' '${file}.arguments'
cat '${file}.answer'
exit ${exitCode}
`,
    );
    chmodSync(file, 0o755);
  }

  argumentsOf(program: string): string[] {
    return readFileSync(join(this.#folder, `${program}.arguments`), 'utf8')
      .split('\0')
      .slice(0, -1);
  }

  remove(): void {
    process.env['PATH'] = this.#path;
    rmSync(this.#folder, { recursive: true, force: true });
  }
}
