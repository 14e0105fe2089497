import { join } from 'node:path';
import type { ServiceRegistry } from '../service/base/ServiceRegistry.ts';
import { startDaemon } from '../service/engine/pythonDaemon.ts';
import { messageOf } from '../shared/errors.ts';
import type { ShellContext, Views } from './context.ts';
import { attempt } from './outcome.ts';

/** Starts the services one after another, then the engine, then what needs all of them. */
export async function startServices(shell: ShellContext, registry: ServiceRegistry, views: Views): Promise<void> {
  const { services, outputProfiles } = shell;
  await attempt('Language', () => useSavedLanguage(shell));
  // The window is there already, and the engine may take long to start: somebody may log in meanwhile.
  views.observeAdminEvents();
  const identity = services.get('identity');
  if (identity) {
    identity.onAuthComplete = views.completeAdminLogin;
    identity.onAuthInitAck = views.resolveAuthInitAck;
  }
  await registry.startAll();

  if (outputProfiles) void attempt('Output profiles', () => outputProfiles.initIccProfiles());
  await startEngine(shell);

  void attempt('Clean-up', () => services.get('startInit')?.init());
  await attempt('Earlier parts', () => services.get('hotfolder')?.finishEarlierParts());
}

async function useSavedLanguage({ services, translation }: ShellContext): Promise<void> {
  const saved = await services.get('settings')?.loadSettings('language');
  await translation.changeLanguage(saved?.lang || 'ko');
}

/** Without its long-lived process the engine still works, one process a command; the window is told. */
async function startEngine({ runtime, stage, bus }: ShellContext): Promise<void> {
  try {
    await startDaemon();
  } catch (error) {
    console.error('[Shell] Engine daemon:', error);
    const logPath = join(runtime.userDataDir, 'daemon-debug.log');
    stage.mainWindow?.page.send('daemon:status', { ok: false, error: messageOf(error), logPath });
    bus.notification('TroubleChanged', { spot: 'engine', trouble: { kind: 'engineSlow' } });
  }
}
