import { MOST_FILES_ADDED } from '../../../../../shared/channels/impose.ts';
import { t } from '../../../../i18nRenderer.ts';
import { isPdf } from '../../../../widgets/fileDrop.ts';
import { showFailure } from '../../../../widgets/message.ts';
import { showNotice } from '../../../../widgets/toast.ts';
import type { ImposeJobsView } from './ImposeJobsView.ts';

export async function chooseFiles(view: ImposeJobsView): Promise<void> {
  try {
    const paths = await window.qk.invoke('fs:openPdfDialog');
    if (paths.length > 0) await add(view, paths);
  } catch (error) {
    showFailure(t('impose.jobs.add'), error);
  }
}

export async function addDropped(view: ImposeJobsView, files: readonly File[]): Promise<void> {
  // An attachment that comes straight out of a mail lies nowhere on the disk.
  const paths = files.map((file) => window.qk.getPathForFile(file)).filter(Boolean);
  await add(view, paths, files.length - paths.length).catch((error) => showFailure(t('impose.jobs.add'), error));
}

/** Makes each PDF a job; the first of them is shown. */
async function add(view: ImposeJobsView, paths: readonly string[], withoutPath = 0): Promise<void> {
  const pdfs = paths.filter(isPdf);
  const skipped = paths.length - pdfs.length + withoutPath;
  if (pdfs.length === 0) {
    if (skipped > 0) showNotice(t(paths.length > 0 ? 'impose.pdfOnly' : 'impose.dropNoPath'));
    return;
  }
  const ids: string[] = [];
  const presetId = view.impose.workPresetId;
  for (let next = 0; next < pdfs.length; next += MOST_FILES_ADDED) {
    const answer = await window.qk.invoke('impose:jobs:add', {
      paths: pdfs.slice(next, next + MOST_FILES_ADDED),
      presetId,
    });
    ids.push(...(answer?.ids ?? []));
  }
  const [first] = ids;
  if (!first) return;
  const count = ids.length;
  showNotice(skipped > 0 ? t('impose.addedSkipped', { count, skipped }) : t('impose.addedToast', { count }));
  await view.impose.refreshState();
  await view.select(first);
}
