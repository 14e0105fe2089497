import { stat } from 'node:fs/promises';
import type { FolderAnswer, RequestChannels, SubmissionChannels } from '../../shared/channels/index.ts';
import { intakeRow, reacceptFields, sanitizeIntakeRow } from '../../shared/intake/orderRow.ts';
import { intakeResultForRemote } from '../../shared/intake/remoteRows.ts';
import type { Answers } from '../ChannelDesk.ts';
import type { ShellContext } from '../context.ts';
import { askIntake } from './intakeRequests.ts';

const MOST_ROWS = 200;
const LONGEST_ID = 64;

/** What the manager page may ask about the submissions of customers. */
export function submissionAnswers(shell: ShellContext): Answers<SubmissionChannels> {
  const { stage } = shell;
  return {
    'qk:intake:open-folder': {
      from: ['managerView', 'mainWindow'],
      refusal: { ok: false, reason: 'sender' },
      answer: (row) => openSubmissionFolder(shell, row),
    },
    'qk:intake:result-summaries': {
      from: 'managerView',
      refusal: [],
      answer: (rows) =>
        askIntake(shell, [], async (intake) => {
          const wanted = Array.isArray(rows) ? rows.slice(0, MOST_ROWS).map(sanitizeIntakeRow) : [];
          return (await intake.getIntakeResultSummaries(wanted)).map(intakeResultForRemote);
        }),
    },
    'qk:intake:open-result': {
      from: 'managerView',
      refusal: { ok: false },
      answer: (row) => {
        const data = { row: sanitizeIntakeRow(row) };
        stage.mainWindow?.page.send('mediator:event', { event: 'IntakeJobsOpenSubmission', data });
        return { ok: stage.mainWindow !== null };
      },
    },
  };
}

/** Opens the folder of a submission, or the nearest one above it that is there. */
async function openSubmissionFolder(
  shell: ShellContext,
  value: Parameters<RequestChannels['qk:intake:open-folder']>[0],
): Promise<FolderAnswer> {
  if (!shell.services.get('r2')) return { ok: false, reason: 'r2_unavailable' };
  const row = intakeRow(value);
  const order = {
    name: row.order_name,
    tel4: row.order_tel4,
    product: row.order_product_label,
    ...reacceptFields(row),
  };
  const submitId = row.submit_id.slice(0, LONGEST_ID) || null;
  const candidates = await askIntake(shell, null, (intake) =>
    intake.resolveIntakeFolderLadder(row.client_label, row.submitted_at, order, { submitId }),
  );
  const expected = candidates?.[0];
  if (!candidates || !expected) return { ok: false, reason: 'no_base_dir' };

  const opened = await firstExisting(candidates);
  if (!opened) return { ok: false, reason: 'not_downloaded_yet', expected };
  const detail = await shell.host.desktop.openPath(opened);
  return detail ? { ok: false, reason: 'open_failed', detail } : { ok: true, opened, exact: opened === expected };
}

async function firstExisting(paths: readonly string[]): Promise<string | null> {
  for (const path of paths) {
    if (await stat(path).catch(() => null)) return path;
  }
  return null;
}
