import { expect, it, vi } from 'vitest';
import { showNotice } from '../../../../widgets/toast.ts';
import { addDropped } from './addFiles.ts';
import type { ImposeJobsView } from './ImposeJobsView.ts';

vi.mock(import('../../../../widgets/toast.ts'), () => ({ showNotice: vi.fn() }));
vi.mock(import('../../../../widgets/message.ts'), () => ({ showFailure: vi.fn() }));

it('adds every one of many files that are dropped at once', async () => {
  const asked: number[] = [];
  const invoke = async (_channel: string, { paths }: { paths: string[] }) => {
    asked.push(paths.length);
    return { ok: true, ids: paths.map((path) => `job of ${path}`), skipped: 0 };
  };
  vi.stubGlobal('window', { qk: { invoke, getPathForFile: ({ name }: File) => `/books/${name}` } });
  const select = vi.fn();
  const view = { impose: { workPresetId: 'p', refreshState: async () => {} }, select } as unknown as ImposeJobsView;

  const files = Array.from({ length: 401 }, (_, index) => ({ name: `${index}.pdf` }) as File);
  await addDropped(view, files);
  expect(asked).toEqual([200, 200, 1]);
  expect(select).toHaveBeenCalledWith('job of /books/0.pdf');
  expect(showNotice).toHaveBeenCalledOnce();
});
