import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createMemoryShell } from '../memoryShell.ts';
import { JobsTaskbar } from './JobsTaskbar.ts';

beforeEach(() => vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] }));
afterEach(() => vi.useRealTimers());

const open = {
  ...{ id: 'b1', startedAt: 1, total: 1, done: 0, failed: 0, danger: 0, caution: 0 },
  ...{ fixedFiles: [], spotFiles: [], structFiles: [], folders: [] },
};
const clean = { ...open, endedAt: 2 };
const troubled = { ...clean, id: 'b2', total: 7, danger: 1, fixedFiles: ['a', 'b'], structFiles: ['c'] };

test('the bar follows a batch and shows for a moment that something went wrong', async () => {
  const { shell, window } = await createMemoryShell();
  const taskbar = new JobsTaskbar(shell);
  const bar = () => [window.progress, window.progressState];

  taskbar.show({ batch: { ...open, total: 7 } });
  expect(bar()).toEqual(['indeterminate', 'normal']);
  taskbar.show({ batch: { ...open, total: 7, done: 9 } });
  expect(bar()).toEqual([1, 'normal']);
  taskbar.show({ batch: null, batchEnded: clean });
  expect(bar()).toEqual([null, 'normal']);

  taskbar.show({ batch: null, batchEnded: troubled });
  taskbar.show({ batch: null, batchEnded: troubled });
  expect(bar()).toEqual([1, 'error']);
  vi.advanceTimersByTime(3000);
  expect(bar()).toEqual([null, 'normal']);

  taskbar.show({ batch: null, batchEnded: { ...troubled, id: 'b3' } });
  taskbar.show({ batch: { ...open, total: 4, done: 1 } });
  vi.advanceTimersByTime(3000);
  expect(bar()).toEqual([0.25, 'normal']);
});

test('a user who looks elsewhere gets one notice, which leads to the list', async () => {
  const { shell, window, host } = await createMemoryShell();
  await shell.translation.changeLanguage('en');
  const taskbar = new JobsTaskbar(shell);
  taskbar.show({ batch: null, batchEnded: troubled });
  taskbar.show({ batch: null, batchEnded: troubled });
  const { notices } = host.desktop;
  const notice = { title: 'Customer files processed', body: '7 files, 1 critical, 3 fixed' };
  await vi.waitFor(() => expect(notices).toMatchObject([notice]));

  notices[0]?.onClick?.();
  expect(window.focused).toBe(true);
  expect(window.page.sent.at(-1)?.payload).toEqual({ event: 'IntakeJobsOpenList', data: {} });
  taskbar.show({ batch: null, batchEnded: clean });
  await new Promise(setImmediate);
  expect(notices).toHaveLength(1);
});
