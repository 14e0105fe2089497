import { type ChildProcess, spawn } from 'node:child_process';
import { mkdirSync, mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { runtime, setRuntime } from '../../node/runtime.ts';
import type { ImposeAnswer, ImposeRequest } from '../../shared/impose/imposeCommand.ts';
import type { ImposeJob, ImposeJobSummary, ImposeStatus } from '../../shared/impose/imposeJobs.ts';
import { ServiceMediator, serviceMediator } from '../base/ServiceMediator.ts';
import { serviceRegistry } from '../base/ServiceRegistry.ts';
import { SettingsService } from '../settings/SettingsService.ts';
import { ImposeService } from './ImposeService.ts';
import type { ImposeRun } from './runImpose.ts';

const testFolder = runtime().userDataDir;

type Request = Partial<ImposeRequest> & { type: string; no_output?: true };
type Answer = ImposeRun<ImposeAnswer & { features: string[] }>;

/** What imposition stands on in its tests: real settings and files, and an engine that answers as the test says. */
export class ImposeStage {
  /** The shop's files; what the application keeps lies beside them. */
  readonly folder: string;
  readonly log: string[] = [];
  readonly told: ImposeJobSummary[][] = [];
  readonly requests: Request[] = [];
  /** Its output says what the book said when the run began. */
  answer: (request: Request) => Partial<Answer> | Promise<Partial<Answer>> = () => ({});
  readonly settings: SettingsService;
  readonly #context;
  service: ImposeService;

  constructor() {
    const userDataDir = mkdtempSync(join(testFolder, 'stage-'));
    setRuntime({ ...runtime(), userDataDir });
    process.env['HOME'] = userDataDir; // The presets' output folders lie in it.
    this.folder = join(userDataDir, 'shop');
    const write = (...words: unknown[]) => void this.log.push(words.map(String).join(' '));
    const logger = { log: write, info: write, warn: write, error: write };
    this.#context = { serviceMediator: new ServiceMediator(), logger };
    this.settings = new SettingsService(this.#context);
    serviceRegistry.register('settings', this.settings);
    this.#context.serviceMediator.addObserver('ImposeJobsChanged', null, ({ jobs }) => void this.told.push(jobs));
    this.service = new ImposeService(this.#context);
  }

  /** The application starts anew, with what it has stored. */
  async restart(): Promise<void> {
    this.service.stop();
    this.service = new ImposeService(this.#context);
    await this.service.start();
    await this.service.loaded();
  }

  /** Puts a file into the shop's folder; a book's pages are its content. */
  put(name: string, content = name): string {
    const path = join(this.folder, name);
    mkdirSync(dirname(path), { recursive: true });
    writeFileSync(path, content);
    return path;
  }

  async add(...names: string[]): Promise<string[]> {
    const files = names.map((name) => ({ srcPath: this.put(name), source: 'manual' as const, intakeRef: null }));
    return (await this.service.addJobs(files)).map(({ id }) => id);
  }

  /** Waits until nothing goes on by itself any more, and answers how the jobs stand, the newest first. */
  async settled(): Promise<ImposeStatus[]> {
    const { jobs } = this.service;
    const isOnItsWay = ({ status, auto }: ImposeJob) =>
      ['queued', 'running'].includes(status) || auto?.phase === 'auto' || (auto?.exportedBy && !auto.moved);
    do {
      do await new Promise((resolve) => setTimeout(resolve, 5));
      while (jobs.list.some(isOnItsWay));
      await jobs.store(); // After all that is being written: a run ends with it.
    } while (jobs.list.some(isOnItsWay)); // A file may have come meanwhile.
    return jobs.list.map(({ status }) => status);
  }

  /** In place of `runImpose`. */
  readonly engine = async (request: Request): Promise<Answer> => {
    this.requests.push(request);
    const book = request.input && readFileSync(request.input, 'utf8');
    const answer = { ok: true, warnings: [], stops: [], ...(await this.answer(request)) } as Answer;
    if (answer.ok && request.output && !answer.stops?.length) writeFileSync(request.output, `imposed ${book}`);
    if (answer.ok && request.layout_path) writeFileSync(request.layout_path, '{"sheets":[]}');
    return answer;
  };
}

/** Imposition as the application has it, with the real engine, in a process that can be killed. */
export function startImposeProcess(): ChildProcess {
  const script = `
    const { importTypeScript } = await import('./tools/importTypeScript.js');
    const { startImposing } = await importTypeScript('app/service/impose/imposeStage.ts');
    await startImposing();
    process.on('message', () => undefined); // It lives as long as somebody could speak to it.`;
  return spawn(process.execPath, ['--input-type=module', '-e', script], {
    stdio: ['ignore', 'ignore', 'inherit', 'ipc'],
  });
}

export async function startImposing(): Promise<void> {
  const context = { serviceMediator, logger: { ...console, log: () => undefined, info: () => undefined } };
  serviceRegistry.register('settings', new SettingsService(context));
  await new ImposeService(context).start();
}
