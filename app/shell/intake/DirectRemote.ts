import type { DirectDeleteAnswer, DirectRemoteChannels, PushChannels } from '../../shared/channels/index.ts';
import { directIdFromKey, isDirectId } from '../../shared/intake/directIntake.ts';
import { directListForRemote } from '../../shared/intake/remoteRows.ts';
import type { Answers } from '../ChannelDesk.ts';
import type { ShellContext } from '../context.ts';
import type { ManagerPageFollower } from '../views/ManagerView.ts';
import { askIntake, openDirectFolder } from './intakeRequests.ts';
import { KeyThrottle } from './KeyThrottle.ts';

const MOST_DELETED = 100;
/** A page that can show the batches says so soon after it has loaded. */
const SETTLE_MS = 600;

/**
 * The batches of the direct intake on the manager page: its requests, what it is told, and whether it shows
 * the batches itself, so that the window can hide its own list button.
 */
export class DirectRemote implements ManagerPageFollower {
  readonly #changes = new KeyThrottle((direct_id) => this.tellPage({ direct_id }));
  #tabOn = false;
  #reloading = false;
  #settling: NodeJS.Timeout | undefined;

  constructor(private readonly shell: ShellContext) {}

  hearManagerPage(): void {
    const { desk } = this.shell;
    desk.on('qk:direct:announce', 'managerView', () => this.settle(true));
    desk.on('qk:direct:withdraw', 'managerView', () => this.settle(false));
  }

  answers(): Answers<DirectRemoteChannels> {
    return {
      'qk:direct:list': {
        from: 'managerView',
        refusal: [],
        answer: () =>
          askIntake(this.shell, [], async (intake) => directListForRemote(await intake.listDirectIntakes())),
      },
      'qk:direct:open-folder': {
        from: 'managerView',
        refusal: { ok: false },
        answer: (id) => openDirectFolder(this.shell, id),
      },
      'qk:direct:open-result': {
        from: 'managerView',
        refusal: { ok: false },
        answer: (id) => ({ ok: this.openResult(id) }),
      },
      'qk:direct:delete': {
        from: 'managerView',
        refusal: refusedDelete('sender'),
        answer: (keys) => this.delete(keys),
      },
      'intake:direct:tab': { refusal: { on: false }, answer: () => ({ on: this.#tabOn }) },
    };
  }

  /** A new batch: the page may turn to it, so it learns of it at once. */
  forwardNew(id: string): void {
    this.tellPage({ direct_id: id, new: true });
  }

  forwardChanged(id: unknown): void {
    if (isDirectId(id)) this.#changes.notify(id);
  }

  managerNavigating(): void {
    this.#reloading = true;
    clearTimeout(this.#settling);
  }

  managerStoppedLoading(): void {
    if (!this.#reloading) return;
    clearTimeout(this.#settling);
    this.#settling = setTimeout(() => this.settle(false), SETTLE_MS);
  }

  managerClosed(): void {
    this.settle(false);
  }

  private settle(on: boolean): void {
    this.#reloading = false;
    clearTimeout(this.#settling);
    if (on === this.#tabOn) return;
    this.#tabOn = on;
    this.tellWindow('IntakeDirectTabState', { on });
  }

  private openResult(id: unknown): boolean {
    return isDirectId(id) && this.tellWindow('IntakeJobsOpenDirect', { id });
  }

  /** Takes batches off the list; their folders and files stay. */
  private async delete(keys: unknown): Promise<DirectDeleteAnswer> {
    if (!Array.isArray(keys)) return refusedDelete('invalid');
    if (keys.length > MOST_DELETED) return { ...refusedDelete('too_many'), max: MOST_DELETED };
    if (!this.shell.services.get('r2')) return refusedDelete('unavailable');

    const ids = keys.map(directIdFromKey).filter((id) => id !== null);
    const invalid = keys.length - ids.length;
    return askIntake<DirectDeleteAnswer>(this.shell, refusedDelete('failed'), async (intake) => {
      const { deleted, busy, missing } = await intake.deleteDirectIntakes([...new Set(ids)]);
      for (const id of deleted) this.tellPage({ direct_id: id, removed: true });
      return { ok: true, deleted: deleted.length, busy: busy.length, missing: missing.length, invalid };
    });
  }

  private tellPage(change: PushChannels['qk:direct:changed']): void {
    this.shell.stage.managerPage?.send('qk:direct:changed', change);
  }

  private tellWindow(event: string, data: object): boolean {
    const { mainWindow } = this.shell.stage;
    mainWindow?.page.send('mediator:event', { event, data });
    return mainWindow !== null;
  }
}

function refusedDelete(error: (DirectDeleteAnswer & { ok: false })['error']): DirectDeleteAnswer & { ok: false } {
  return { ok: false, deleted: 0, error };
}
