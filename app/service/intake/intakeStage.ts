import { mkdirSync, mkdtempSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { runtime } from '../../node/runtime.ts';
import type { IntakeEvents } from '../../shared/mediator/events/intake.ts';
import { ServiceMediator } from '../base/ServiceMediator.ts';
import { serviceRegistry } from '../base/ServiceRegistry.ts';
import { SettingsService } from '../settings/SettingsService.ts';
import { IntakeCore } from './IntakeCore.ts';

/** What steps of customer intake stand on in their tests: real settings, a log to look into, a folder for files. */
export function intakeStage() {
  const log: string[] = [];
  const write = (...words: unknown[]) => void log.push(words.map(String).join(' '));
  const context = {
    serviceMediator: new ServiceMediator(),
    logger: { log: write, info: write, warn: write, error: write },
  };
  const settings = new SettingsService(context);
  serviceRegistry.register('settings', settings);
  const notices: IntakeEvents['IntakeNotice'][] = [];
  context.serviceMediator.addObserver('IntakeNotice', null, (notice) => void notices.push(notice));

  const base = mkdtempSync(join(runtime().userDataDir, 'intake-'));
  return {
    core: new IntakeCore(context),
    bus: context.serviceMediator,
    log,
    notices,
    /** The folder below which customers' folders lie. */
    base,
    /** Replaces the settings of customer intake; the save folder is the base folder unless told otherwise. */
    set: (record: Readonly<Record<string, unknown>>) =>
      settings.saveSettings('customer_intake', { savePath: base, ...record }),
    /** Puts files below the base folder: names with their content. */
    put(files: Readonly<Record<string, string>>): void {
      for (const [name, content] of Object.entries(files)) {
        mkdirSync(dirname(join(base, name)), { recursive: true });
        writeFileSync(join(base, name), content);
      }
    },
  };
}
