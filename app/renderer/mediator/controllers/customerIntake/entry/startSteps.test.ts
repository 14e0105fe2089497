/*
 * Feeds a table of situations to startSteps and isAllDone and compares three things: the states,
 * the path of the save step and whether everything is done. Each row with readable settings starts
 * from the same empty folders and fills in what it is about.
 */
import { expect, it } from 'vitest';
import { isAllDone, type Progress, startSteps } from './startSteps.ts';

const nothing = { savePath: '', printCopyPath: '', hotfolder: '', suggested: '/suggested' };

it.each<[string, Progress, states: string, path: string | undefined, isDone: boolean]>([
  [
    'a new installation',
    { isSignedIn: false, setup: nothing, asksForCopy: true },
    'current todo todo',
    '/suggested',
    false,
  ],
  [
    'the folder chosen first',
    { isSignedIn: false, setup: { ...nothing, savePath: '/a' }, asksForCopy: true },
    'current done todo',
    '/a',
    false,
  ],
  [
    'print copies still to decide',
    { isSignedIn: true, setup: { ...nothing, savePath: '/a' }, asksForCopy: true },
    'done done current',
    '/a',
    false,
  ],
  [
    'a computer that has only lost its login',
    { isSignedIn: false, setup: { ...nothing, hotfolder: '/hot' }, asksForCopy: false },
    'current done later',
    '/hot',
    false,
  ],
  [
    'files received below the hot folder',
    { isSignedIn: true, setup: { ...nothing, hotfolder: '/hot' }, asksForCopy: false },
    'done done later',
    '/hot',
    true,
  ],
  [
    'a folder for print copies',
    { isSignedIn: true, setup: { ...nothing, savePath: '/a', printCopyPath: '/b' }, asksForCopy: true },
    'done done done',
    '/a',
    true,
  ],
  [
    'settings that cannot be read',
    { isSignedIn: false, setup: null, asksForCopy: true },
    'current later later',
    undefined,
    false,
  ],
])('%s', (_, progress, states, path, isDone) => {
  const { login, save, copy } = startSteps(progress);
  expect([login, save, copy].map(({ state }) => state).join(' ')).toBe(states);
  // Without settings the save step carries no path at all, hence undefined and not an empty
  // string.
  expect([save.path, isAllDone(progress)]).toEqual([path, isDone]);
});
