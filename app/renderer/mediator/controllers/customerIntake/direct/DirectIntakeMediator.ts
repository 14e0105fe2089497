import type { DirectAddResult } from '../../../../../shared/intake/directIntake.ts';
import type { Notifications } from '../../../../../shared/mediator/events.ts';
import { t } from '../../../../i18nRenderer.ts';
import { confirm } from '../../../../widgets/confirm.ts';
import { element } from '../../../../widgets/element.ts';
import { html } from '../../../../widgets/markup.ts';
import { ScreenMediator } from '../../../ScreenMediator.ts';
import { DirectHistory } from './DirectHistory.ts';
import { DropCover } from './DropCover.ts';
import { DropStrip } from './DropStrip.ts';
import { messageOf, type Rejected } from './stripMessage.ts';

const NOTHING_TAKEN = { accepted: 0, rejected: {} } as const;

/** Files of this computer that take the same way as those of customers: dropped or chosen, and what came of them. */
export class DirectIntakeMediator extends ScreenMediator {
  #strip!: DropStrip;
  #cover!: DropCover;
  #history!: DirectHistory;
  #isManagerOpen = false;
  /** The manager page lists the batches itself. */
  #hasDirectTab = false;

  override init(): void {
    const places = {
      isSignedIn: () => this.#isSignedIn,
      onFiles: (files: File[]) => void this.#takeDropped(files),
    };
    const ways = {
      openFolder: (id: string) => void this._openFolder(id),
      openResult: (id: string) => this.screens.intakeJobsMediator.openDirect(id),
    };
    this.#cover = new DropCover(places);
    this.#history = new DirectHistory(ways);
    this.#strip = new DropStrip({
      ...places,
      ...ways,
      isManagerOpen: () => this.#isManagerOpen,
      showCover: () => this.#cover.show(),
      onHeight: (height) => this.#isManagerOpen && window.qk.send('qk:manager:inset', height),
      pick: () => void this.pick(),
      login: () => void this.screens.mainTopMenuMediator.logIn(),
    });
    element('intakeDirectAddBtn').addEventListener('click', () => void this.pick());
    element('intakeDirectHistoryBtn').addEventListener('click', () => this.openHistory());
    this.#writeTooltips();
    window.qk.on('qk:auth:complete', () => this.#strip.draw());
    // The manager page may have said so before this page was loaded anew.
    window.qk.invoke('intake:direct:tab').then(
      (state) => this.respondToIntakeDirectTabState(state),
      () => undefined, // The button stays, and leads to the same list.
    );
  }

  get isManagerOpen(): boolean {
    return this.#isManagerOpen;
  }

  /** Customer intake is on the screen, with the manager page or with the start card. */
  setManagerOpen(open: boolean): void {
    if (!open) this.#strip.collapse();
    this.#isManagerOpen = open;
    this.#cover.hide();
    this.#strip.show(true);
    this.#showHistoryButton();
  }

  leave(): void {
    this.#isManagerOpen = false;
    this.#cover.hide();
    this.#strip.show(false);
    this.#showHistoryButton();
  }

  /** What the manager page leaves free below it, in px. */
  stripInset(): number {
    return this.#strip.height;
  }

  /** The window may have left out some files before. */
  async add(paths: string[], leftOut: Rejected = {}): Promise<void> {
    if (!this.#isSignedIn) return this.#strip.say({ kind: 'login' });
    const answer: DirectAddResult | null =
      paths.length === 0
        ? { ...NOTHING_TAKEN, error: 'none' }
        : await orNull('넣기', window.qk.invoke('intake:direct:add', paths));
    await this.#finish(answer, leftOut);
  }

  /** The application lets the user choose them. */
  async pick(): Promise<void> {
    if (!this.#isSignedIn) return this.#strip.say({ kind: 'login' });
    await this.#finish(await orNull('파일 선택', window.qk.invoke('intake:direct:pick')));
  }

  openHistory(): void {
    this.#history.open();
  }

  async _openFolder(id: string): Promise<void> {
    await window.qk.invoke('intake:direct:openFolder', id).catch((error: unknown) => {
      console.warn('[DirectIntake] 폴더 열기 실패:', error);
    });
  }

  respondToIntakeDirectDragHint(): void {
    if (this.#isManagerOpen) this.#strip.expand();
  }

  respondToIntakeDirectTabState({ on }: Notifications['IntakeDirectTabState']): void {
    this.#hasDirectTab = on;
    this.#showHistoryButton();
  }

  respondToIntakeDirectChanged(): void {
    this.#history.refreshSoon();
  }

  respondToIntakeJobStatus(): void {
    this.#history.refreshSoon();
  }

  respondToIntakeOutlineStatus(): void {
    this.#history.refreshSoon();
  }

  respondToLoggedOut(): void {
    this.#strip.draw();
  }

  respondToLanguageChanged(): void {
    this.#writeTooltips();
    this.#strip.draw();
  }

  _recreateModal(): void {
    this.#history.rebuild();
  }

  get #isSignedIn(): boolean {
    return this.screens.mainTopMenuMediator.moxtrelConnected;
  }

  async #takeDropped(files: readonly File[]): Promise<void> {
    const paths = files.map((file) => window.qk.getPathForFile(file)).filter(Boolean);
    // An attachment that comes straight out of a mail lies nowhere on the disk.
    await this.add(paths, { no_path: files.length - paths.length });
  }

  async #finish(answer: DirectAddResult | null, leftOut?: Rejected): Promise<void> {
    const last = answer?.needConfirm ? await this.#confirmMany(answer) : answer;
    if (!last?.canceled) this.#strip.say(messageOf(last, leftOut));
  }

  /** The application holds the files until the user has said whether there shall be so many. */
  async #confirmMany({ count: n, token = '' }: DirectAddResult): Promise<DirectAddResult | null> {
    const isWanted = await confirm({
      id: 'intakeDirectConfirm',
      facts: html`${t('intakeDirect.label')}`,
      message: t('intakeDirect.confirmMany', { n }),
      yes: t('intakeDirect.confirmAdd'),
      no: t('intakeDirect.confirmCancel'),
    });
    const answer = await orNull('넣기 확인', window.qk.invoke('intake:direct:confirm', token, isWanted));
    return isWanted ? answer : { ...NOTHING_TAKEN, canceled: true };
  }

  #writeTooltips(): void {
    element('intakeDirectAddBtn').title = t('intakeDirect.addButtonTitle');
    element('intakeDirectHistoryBtn').title = t('intakeDirect.historyButtonTitle');
  }

  #showHistoryButton(): void {
    const isWanted = this.#strip.isShown && !(this.#isManagerOpen && this.#hasDirectTab);
    element('intakeDirectHistoryBtn').classList.toggle('hidden', !isWanted);
  }
}

function orNull(what: string, answer: Promise<DirectAddResult>): Promise<DirectAddResult | null> {
  return answer.catch((error: unknown) => {
    console.warn(`[DirectIntake] ${what} 실패:`, error);
    return null;
  });
}
