import type { DirectIntakeChannels } from '../../shared/channels/index.ts';
import { type DirectAddResult, directIntakeBlock, isDirectId } from '../../shared/intake/directIntake.ts';
import type { Answers } from '../ChannelDesk.ts';
import type { ShellContext } from '../context.ts';
import type { LoginSession } from '../login/LoginSession.ts';
import { DirectConfirmation } from './DirectConfirmation.ts';
import { askIntake, openDirectFolder } from './intakeRequests.ts';

const MOST_PATHS = 100_000;
const NOTHING_TAKEN = { accepted: 0, rejected: {} } as const;

/** Files that the user puts into customer intake by hand, from the main window. */
export class DirectIntake {
  readonly #confirmation = new DirectConfirmation();

  constructor(
    private readonly shell: ShellContext,
    private readonly session: LoginSession,
    private readonly announce: (id: string) => void,
  ) {}

  answers(): Answers<DirectIntakeChannels> {
    const refused: DirectAddResult = { ...NOTHING_TAKEN, error: 'sender' };
    return {
      'intake:direct:gate': { refusal: { blocked: 'sender' }, answer: () => ({ blocked: this.block() }) },
      'intake:direct:add': { refusal: refused, answer: (paths) => this.add(paths) },
      'intake:direct:pick': { refusal: refused, answer: () => this.pick() },
      'intake:direct:confirm': { refusal: refused, answer: (token, yes) => this.confirm(token, yes) },
      'intake:direct:list': {
        refusal: [],
        answer: () => askIntake(this.shell, [], (intake) => intake.listDirectIntakes()),
      },
      'intake:direct:detail': {
        refusal: null,
        answer: (id) =>
          isDirectId(id) ? askIntake(this.shell, null, (intake) => intake.getDirectIntakeDetail(id)) : null,
      },
      'intake:direct:openFolder': { refusal: { ok: false }, answer: (id) => openDirectFolder(this.shell, id) },
    };
  }

  private block() {
    return directIntakeBlock({ loggedIn: this.session.isLoggedIn });
  }

  private async add(paths: unknown, confirmed = false): Promise<DirectAddResult> {
    const blocked = this.block();
    if (blocked) return { ...NOTHING_TAKEN, blocked };
    if (!this.shell.services.get('r2')) return { ...NOTHING_TAKEN, error: 'unavailable' };

    const list = Array.isArray(paths) ? paths.slice(0, MOST_PATHS).map(textOrNull) : [];
    const result: DirectAddResult = await askIntake<DirectAddResult>(
      this.shell,
      { ...NOTHING_TAKEN, error: 'failed' },
      (intake) => intake.addDirectIntake(list, { confirmed }),
    );
    if (result.needConfirm) return { ...result, token: this.#confirmation.hold(list) };
    if (result.accepted > 0 && result.id) this.announce(result.id);
    return result;
  }

  private async pick(): Promise<DirectAddResult> {
    const blocked = this.block();
    if (blocked) return { ...NOTHING_TAKEN, blocked };
    const { host, translation } = this.shell;
    const files = await host.dialogs.openFiles({
      title: translation.t('main.directIntake.pickTitle'),
      filters: [{ name: translation.t('main.directIntake.pickFilter'), extensions: ['pdf', 'ai', 'zip'] }],
      multiple: true,
    });
    return files.length > 0 ? this.add(files) : { ...NOTHING_TAKEN, canceled: true };
  }

  private async confirm(token: string, yes: boolean): Promise<DirectAddResult> {
    const paths = this.#confirmation.take(token);
    if (!paths) return { ...NOTHING_TAKEN, error: 'expired' };
    return yes === true ? this.add(paths, true) : { ...NOTHING_TAKEN, canceled: true };
  }
}

function textOrNull(value: unknown): string | null {
  return typeof value === 'string' ? value : null;
}
