import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { type Config, config } from '../../shared/mediator/Config.ts';
import type { CustomerIntakeSettings } from '../../shared/settings/customerIntake.ts';
import { serviceMediator } from '../base/ServiceMediator.ts';
import { serviceRegistry } from '../base/ServiceRegistry.ts';
import { QKIdentityService } from '../link/QKIdentityService.ts';
import { SocketService } from '../link/SocketService.ts';
import { SettingsService } from '../settings/SettingsService.ts';
import type { CustomerIntake } from './CustomerIntake.ts';
import { R2Service } from './R2Service.ts';

/** Starts what receives customers' files, as the application does, but without its window: for tests. */
export async function startIntake(settings: Partial<CustomerIntakeSettings>, configuration: Partial<Config> = {}) {
  Object.assign(config, configuration);
  const context = { serviceMediator, logger: { ...console, log: () => undefined, info: () => undefined } };
  const services = {
    settings: new SettingsService(context),
    identity: new QKIdentityService(context),
    socket: new SocketService(context),
    r2: new R2Service(context, () => undefined),
  };
  serviceMediator.setServices(services);
  serviceRegistry.register('settings', services.settings);
  await services.settings.saveSettings('customer_intake', settings);
  for (const service of Object.values(services)) await service.start();
  return services;
}

/** The same in a process of its own, which can be killed. It speaks with the web service that the environment names. */
export function startIntakeProcess(env: NodeJS.ProcessEnv, ...given: Parameters<typeof startIntake>): ChildProcess {
  const script = `
    const { importTypeScript } = await import('./tools/importTypeScript.js');
    const { startIntake } = await importTypeScript('app/service/intake/intakeProcess.ts');
    const { r2 } = await startIntake(...${JSON.stringify(given)});
    process.on('message', async ([method, ...given]) => process.send((await r2[method](...given)) ?? null));
    process.on('SIGTERM', async () => {
      await r2.stop();
      process.exit();
    });`;
  return spawn(process.execPath, ['--input-type=module', '-e', script], {
    env: { ...process.env, ...env },
    stdio: ['ignore', 'ignore', 'inherit', 'ipc'],
  });
}

/** Asks such a process what the shell would ask, one question at a time. */
export async function askIntakeProcess<Method extends keyof CustomerIntake>(
  application: ChildProcess,
  method: Method,
  ...given: Parameters<CustomerIntake[Method]>
): Promise<Awaited<ReturnType<CustomerIntake[Method]>>> {
  application.send([method, ...given]);
  const [answer] = await once(application, 'message');
  return answer;
}
