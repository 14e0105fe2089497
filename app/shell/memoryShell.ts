import { MemoryHost } from '../host/memory/MemoryHost.ts';
import { runtime } from '../node/runtime.ts';
import { ServiceMediator } from '../service/base/ServiceMediator.ts';
import type { EngineBridge } from '../service/engine/runEngine.ts';
import { APP_ORIGIN } from '../shared/address.ts';
import type { ShellContext } from './context.ts';
import { createShell } from './createShell.ts';
import type { ServiceTable } from './services.ts';
import { loadTranslation } from './translation.ts';

/**
 * The shell on a host without a screen, for tests. Its main window shows the application's page; services are
 * those that the test puts into `services`.
 */
export async function createMemoryShell(engine: EngineBridge = noEngine) {
  const host = new MemoryHost();
  const services: Partial<ServiceTable> = {};
  const shell: ShellContext = createShell({
    host,
    engine,
    bus: new ServiceMediator(),
    services: { get: (key) => services[key] },
    runtime: runtime(),
    translation: await loadTranslation(runtime().appDir),
  });
  const window = await host.openMainWindow({ title: '', width: 1400, height: 1080, theme: 'dark' });
  await window.page.load(`${APP_ORIGIN}/renderer/index.html`);
  shell.stage.mainWindow = window;

  return {
    shell,
    host,
    services,
    window,
    /** The main window's page asks. */
    ask: (channel: string, ...args: unknown[]) => host.channels.request(window.page.sender(), channel, ...args),
  };
}

const noEngine: EngineBridge = {
  getDaemon: () => null,
  spawnPython: () => ({ promise: Promise.reject(new Error('This test runs no engine')) }),
};
