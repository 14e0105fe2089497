import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import type { Host } from '../index.ts';
import { type ChromiumHostOptions, createChromiumHost } from './index.ts';

/** A host with a small application of its own in a temporary folder. */
export class TestHost {
  readonly dir = mkdtempSync(join(tmpdir(), 'moxtrel-host-'));
  readonly appDir = join(this.dir, 'app');
  readonly userDataDir = join(this.dir, 'data');
  readonly said: string[] = [];

  constructor(files: Readonly<Record<string, string>>) {
    for (const [name, content] of Object.entries(files)) {
      mkdirSync(dirname(join(this.appDir, name)), { recursive: true });
      writeFileSync(join(this.appDir, name), content);
    }
  }

  create(options: Partial<ChromiumHostOptions> = {}): Host {
    return createChromiumHost({
      userDataDir: this.userDataDir,
      appDir: this.appDir,
      headless: true,
      log: (message) => void this.said.push(message),
      ...options,
    });
  }

  remove(): void {
    rmSync(this.dir, { recursive: true, force: true });
  }
}
