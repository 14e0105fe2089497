import type { TextKey } from '../../../../i18nRenderer.ts';

/** What the screen needs to know before it can receive customers' files. Unset folders are empty. */
export interface IntakeStartSetup {
  readonly savePath: string;
  readonly printCopyPath: string;
  /** Of free-form nesting: files are received below it as long as there is no folder of their own. */
  readonly hotfolder: string;
  /** For those who don't care where. */
  readonly suggested: string;
}

/** Current: the first one still to do. */
export type StepState = 'done' | 'current' | 'todo' | 'later';
export type StepName = 'login' | 'save' | 'copy';

export interface Step {
  readonly state: StepState;
  readonly text: TextKey;
  readonly path?: string;
}

export interface Progress {
  readonly isSignedIn: boolean;
  /** Null when the settings can't be read: then no folder is asked for, so that none is written over. */
  readonly setup: IntakeStartSetup | null;
  /** Only a new installation is asked for the folder of print copies, and only until the user says "later". */
  readonly asksForCopy: boolean;
}

export function canReceive({ savePath, hotfolder }: IntakeStartSetup): boolean {
  return savePath !== '' || hotfolder !== '';
}

export function isAllDone({ isSignedIn, setup, asksForCopy }: Progress): boolean {
  if (!isSignedIn || !setup) return false;
  return canReceive(setup) && (setup.printCopyPath !== '' || !asksForCopy);
}

export function startSteps(progress: Progress): Record<StepName, Step> {
  const steps = { login: loginStep(progress), save: saveStep(progress), copy: copyStep(progress) };
  const next = (Object.keys(steps) as StepName[]).find((name) => steps[name].state === 'todo');
  return next ? { ...steps, [next]: { ...steps[next], state: 'current' } } : steps;
}

function loginStep({ isSignedIn }: Progress): Step {
  return isSignedIn
    ? { state: 'done', text: 'intake.start.loginDone' }
    : { state: 'todo', text: 'intake.start.loginDesc' };
}

function saveStep({ setup }: Progress): Step {
  if (!setup) return { state: 'later', text: 'intake.start.settingsUnreadable' };
  const { savePath, hotfolder, suggested } = setup;
  if (savePath) return { state: 'done', text: 'intake.start.saveDone', path: savePath };
  if (hotfolder) return { state: 'done', text: 'intake.start.saveFallback', path: hotfolder };
  return { state: 'todo', text: 'intake.start.saveDesc', path: suggested };
}

function copyStep({ setup, asksForCopy }: Progress): Step {
  if (!setup) return { state: 'later', text: 'intake.start.settingsUnreadable' };
  if (setup.printCopyPath) return { state: 'done', text: 'intake.start.copyDone', path: setup.printCopyPath };
  if (asksForCopy) return { state: 'todo', text: 'intake.start.copyDesc' };
  return { state: 'later', text: 'intake.start.copyLaterDone' };
}
