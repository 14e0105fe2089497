import type { HostPage } from '../../host/index.ts';
import { APP_ORIGIN, originOf } from '../../shared/address.ts';
import { webService } from '../../shared/webService.ts';
import type { ShellContext } from '../context.ts';
import { attempt } from '../outcome.ts';
import { openOutside } from './outside.ts';

const START_PAGE = `${APP_ORIGIN}/renderer/index.html`;

export async function openMainWindow(shell: ShellContext, layOutViews: () => void): Promise<void> {
  const { host, runtime, stage } = shell;
  const title = `Moxtrel Bridge v${runtime.version}`;
  const window = await host.openMainWindow({
    title,
    width: 1400,
    height: 1080,
    theme: 'dark',
    background: '#111111',
    script: 'main',
    arguments: { 'web-service-origin': webService.origin },
  });
  stage.mainWindow = window;

  const { page } = window;
  page.setNavigationRule((target) => target.split('#', 1)[0] === START_PAGE);
  page.setWindowOpenRule((address) => {
    if (originOf(address) === webService.origin) return { action: 'child', script: 'main' };
    openOutside(shell, address);
    return { action: 'deny' };
  });
  // A page may name the window as it likes while it loads.
  page.onLoaded(() => window.setTitle(title));
  window.onResize(layOutViews);
  await page.load(START_PAGE);
  if (!runtime.isPackaged) void attempt('Developer tools', () => lookInside(page));
}

/** Loads the page once more, so that the tools show its start too. */
async function lookInside(page: HostPage): Promise<void> {
  await page.openDeveloperTools();
  await page.reload();
}
