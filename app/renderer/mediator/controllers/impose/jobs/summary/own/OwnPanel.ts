import type { JobPatch } from '../../../../../../../shared/channels/impose.ts';
import type { SizeChoice } from '../../../../../../../shared/impose/imposeCommand.ts';
import { t } from '../../../../../../i18nRenderer.ts';
import { build, html } from '../../../../../../widgets/markup.ts';
import { CreepForm } from './CreepForm.ts';
import { NumbersForm } from './NumbersForm.ts';
import type { JobFacts, OwnForm, OwnKind, OwnValue } from './OwnForm.ts';
import { TrimForm } from './TrimForm.ts';

/** Without an edit for so long, the job is imposed with what the panel holds. */
const APPLY_MS = 300;

const KINDS = {
  numbers: { title: 'impose.panel.numbersTitle', what: 'impose.side.ovNumbers', Form: NumbersForm },
  trim: { title: 'impose.panel.trimTitle', what: 'impose.side.ovTrim', Form: TrimForm },
  creep: { title: 'impose.panel.creepTitle', what: 'impose.creep.title', Form: CreepForm },
} as const;

interface Opening {
  /** The panel opens because its setting was switched on. */
  switchOn: boolean;
  /** Has the job imposed again. It tells failures itself. */
  send: (overrides: NonNullable<JobPatch['overrides']>) => Promise<void>;
}

/**
 * Settings of one file, in place of its summary. What is typed shows in the sheets at once; when the panel closes, it
 * is kept or taken back. The element stays all the time: who types keeps the caret when the column is drawn anew.
 */
export class OwnPanel {
  readonly jobId: string;
  readonly kind: OwnKind;
  element!: HTMLElement;
  #facts: JobFacts;
  readonly #form: OwnForm;
  readonly #send: Opening['send'];
  /** What the job had of its own when the panel was opened, */
  readonly #before: OwnValue;
  readonly #sizeChoiceBefore: SizeChoice | undefined;
  /** and what it has by now, as JSON. */
  #sent: string;
  #sending = Promise.resolve();
  #timer: ReturnType<typeof setTimeout> | undefined;

  constructor(kind: OwnKind, facts: JobFacts, { switchOn, send }: Opening) {
    const { id, overrides } = facts.job;
    this.jobId = id;
    this.kind = kind;
    this.#facts = facts;
    this.#form = new KINDS[kind].Form(facts, switchOn);
    this.#send = send;
    this.#before = overrides[kind] ?? null;
    this.#sizeChoiceBefore = overrides.sizeChoice;
    this.#sent = JSON.stringify(this.#before);
    this.build();
    if (switchOn) this.#plan();
  }

  /** What is set here, as the user reads it. */
  get what(): string {
    return t(KINDS[this.kind].what);
  }

  get isValid(): boolean {
    return this.#value !== undefined;
  }

  /** It holds something else than when it was opened. */
  get isDirty(): boolean {
    return JSON.stringify(this.#value) !== JSON.stringify(this.#before);
  }

  /** In the language of the window. */
  build(): void {
    const [title, cancel] = [t(KINDS[this.kind].title), t('impose.side.cancel')];
    this.element = build(html`
      <section class="imp-panel" aria-label="${title}">
        <header>
          <h3>${title}</h3>
          <button type="button" class="icon-btn sm sign ic-close" data-does="revertPanel" title="${cancel}" aria-label="${cancel}">×</button>
          <p class="hint">${t('impose.panel.thisFileLive')}</p>
        </header>
        <footer>
          <p class="imp-panel-st" role="status"></p>
          <button type="button" class="btn" data-does="revertPanel">${cancel}</button>
          <button type="button" class="btn primary" data-does="keepPanel">${t('impose.panel.applyClose')}</button>
        </footer>
      </section>`);
    this.element.querySelector('header')!.after(this.#form.build(() => this.#changed(), this.#facts));
  }

  /** The job has changed, or what is known of it. */
  refresh(facts: JobFacts): void {
    this.#facts = facts;
    this.#form.refresh(facts);
    this.showStatus();
  }

  /** What is wrong, or how far the sheets are. */
  showStatus(): void {
    const { errors } = this.#form;
    const isBusy = ['queued', 'running'].includes(this.#facts.job.status) || this.#timer !== undefined;
    const line = this.element.querySelector<HTMLElement>('.imp-panel-st')!;
    line.classList.toggle('err', errors !== '');
    line.classList.toggle('busy', !errors && isBusy);
    line.textContent = errors || (isBusy && t('impose.panel.applying')) || (this.isDirty ? t('impose.panel.live') : '');
  }

  /** Nothing more comes of it. */
  drop(): void {
    clearTimeout(this.#timer);
  }

  /** Ends when the application has taken all that was sent. */
  async close(keep: boolean): Promise<void> {
    this.drop();
    this.#apply(keep ? this.#value : this.#before);
    await this.#sending;
  }

  get #value(): OwnValue {
    return this.#form.valueFor(this.#facts.preset);
  }

  #changed(): void {
    this.#plan();
    this.#form.refresh(this.#facts);
    this.showStatus();
  }

  #plan(): void {
    clearTimeout(this.#timer);
    this.#timer = undefined;
    if (!this.isValid) return;
    this.#timer = setTimeout(() => {
      this.#timer = undefined;
      if (!this.#apply(this.#value)) this.showStatus();
    }, APPLY_MS);
  }

  /** Answers whether the job is imposed again for it. */
  #apply(value: OwnValue): boolean {
    const sent = JSON.stringify(value);
    if (value === undefined || sent === this.#sent) return false;
    this.#sent = sent;
    const overrides: Parameters<Opening['send']>[0] = { [this.kind]: value };
    // Another trim takes away what was chosen for pages of another size. With the old one it comes back.
    const isAsBefore = sent === JSON.stringify(this.#before);
    if (this.kind === 'trim' && isAsBefore && this.#sizeChoiceBefore) overrides.sizeChoice = this.#sizeChoiceBefore;
    this.#sending = this.#sending.then(() => this.#send(overrides));
    return true;
  }
}
