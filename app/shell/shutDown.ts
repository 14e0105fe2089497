import type { ShellContext, Views } from './context.ts';
import { attempt } from './outcome.ts';

const RESULTS_LIMIT_MS = 2000;
const WATCHERS_LIMIT_MS = 2000;
const COOKIES_LIMIT_MS = 3000;

/** The processes of the engine program, however they were started. */
export interface EngineProcesses {
  shutdownDaemon(): unknown;
  killAllSpawnedProcesses(): void;
  killEngineProcesses(): void;
}

/**
 * Holds the first request to quit until everything is put away: what is unfinished stays queued for the next
 * start. Nothing that hangs can keep the application from ending, and a second request ends it at once.
 */
export function shutDownBeforeQuit(shell: ShellContext, views: Views, engine: EngineProcesses): void {
  const { host, services } = shell;
  let started = false;

  host.life.onBeforeQuit((quit) => {
    if (started) return;
    started = true;
    quit.hold();
    void putAway().finally(() => host.life.exit(0));
  });

  const putAway = async () => {
    const intake = services.get('r2');
    const hotFolders = services.get('hotfolder');
    await attempt('Outline queue', () => intake?.shutdownOutlineQueue());
    await attempt('Intake results', () => intake?.flushIntakeResults(), RESULTS_LIMIT_MS);
    await attempt('Engine daemon', () => engine.shutdownDaemon());
    await attempt(
      'Hot folders',
      async () => {
        await hotFolders?.stopHotFolderWatcher();
        await hotFolders?.stopStickerHotFolderWatcher();
        await hotFolders?.stopSheetHotFolderWatcher();
      },
      WATCHERS_LIMIT_MS,
    );
    await attempt('Engine runs', () => engine.killAllSpawnedProcesses());
    await attempt('Engine processes', () => engine.killEngineProcesses());
    await attempt('Admin login', () => saveAdminLogin(shell, views), COOKIES_LIMIT_MS);
  };
}

async function saveAdminLogin({ host }: ShellContext, views: Views): Promise<void> {
  await host.session('persist:admin').flush();
  await views.saveAdminCookieBackup();
}
