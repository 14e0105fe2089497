import type { ChildProcess } from 'node:child_process';
import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { freePort, TestApplication } from '../../app/testApplication.ts';
import { BrowserBridge } from './BrowserBridge.ts';
import { installedBuild, standIns, startInWine, userFolder, windowsPath } from './wine.ts';

/** The installed application on Windows, with its window; every run can be driven, since its browser is ours. */
export class WindowsApplication extends TestApplication {
  /** For the next start. */
  environment: NodeJS.ProcessEnv = {};
  program = join(installedBuild, 'Moxtrel Bridge.exe');
  #bridge: BrowserBridge | undefined;
  #bridgePort = 0;

  constructor() {
    mkdirSync(userFolder, { recursive: true });
    super(userFolder);
  }

  /** Before the first start. */
  async prepare(): Promise<this> {
    this.debuggingPort = await freePort();
    this.#bridge = new BrowserBridge(this.debuggingPort);
    this.#bridgePort = await this.#bridge.listen();
    return this;
  }

  override async startForTools(): Promise<ChildProcess> {
    await this.prepare();
    return this.start();
  }

  protected override spawn(options: readonly string[]): ChildProcess {
    return startInWine(
      windowsPath(this.program),
      [`--user-data-dir=${windowsPath(this.userDataDir)}`, '--headless', ...options],
      {
        env: {
          QK_RUNTIME: '',
          QK_BROWSER: windowsPath(standIns),
          MOXTREL_BRIDGE_PORT: String(this.#bridgePort),
          UV_THREADPOOL_SIZE: '16',
          TEST_FOLDER: this.userDataDir,
          MOXTREL_REQUEST_LOG: windowsPath(join(this.userDataDir, 'powershell.log')),
          ...this.environment,
        },
      },
    );
  }

  /** As a user does. */
  async closeWindow(): Promise<void> {
    const browser = `http://127.0.0.1:${this.debuggingPort}/json`;
    const targets = (await (await fetch(browser)).json()) as { id: string; url: string }[];
    const window = targets.find(({ url }) => url.startsWith('isolated-app:'));
    await fetch(`${browser}/close/${window?.id}`);
  }

  /** Wine leaves the host of a hidden console behind for a while. */
  override processes(): string[] {
    return super.processes().filter((process) => !process.includes('conhost.exe'));
  }

  override async remove(): Promise<void> {
    this.#bridge?.close();
    await super.remove();
  }
}
