import { t } from '../../../../i18nRenderer.ts';
import { changeInPlace } from '../../../../widgets/changeInPlace.ts';
import { build, Markup } from '../../../../widgets/markup.ts';
import { putInOrder } from '../../../../widgets/putInOrder.ts';
import { type IntakeFileRow, jobsOf } from './fileRows.ts';
import { openPlace } from './openPlace.ts';
import { type Place, resultRow } from './resultRow.ts';

const ANSWER_MS = 1500;

interface DrawnRow {
  row: IntakeFileRow;
  markup: string;
  readonly element: HTMLElement;
}

/**
 * The files of the results window. It is drawn again every second while something runs, with up to a thousand rows: those
 * in which nothing has changed are not even looked at, and of the others only what is new is written.
 */
export class ResultList {
  #drawn = new Map<string, DrawnRow>();

  constructor(private readonly list: HTMLElement) {
    list.addEventListener('click', ({ target }) => {
      if (!(target instanceof HTMLElement)) return;
      const { place, copy } = target.dataset;
      if (copy) void copyText(copy, target);
      const key = target.closest<HTMLElement>('.result-row')?.dataset['key'];
      const row = this.#drawn.get(key ?? '')?.row;
      if (place && row) void openPlace(place as Place, row);
    });
  }

  draw(rows: readonly IntakeFileRow[]): void {
    this.#drawn = new Map(rows.map((row) => [row.key, this.#drawRow(row)]));
    putInOrder(
      this.list,
      [...this.#drawn.values()].map(({ element }) => element),
    );
  }

  #drawRow(row: IntakeFileRow): DrawnRow {
    const drawn = this.#drawn.get(row.key);
    if (drawn && looksAlike(drawn.row, row)) return { ...drawn, row };
    const markup = resultRow(row).text;
    if (!drawn) return { row, markup, element: build(new Markup(markup)) };
    if (drawn.markup !== markup)
      changeInPlace(drawn.element, build(new Markup(drawn.markup)), build(new Markup(markup)));
    return { row, markup, element: drawn.element };
  }
}

/** A job that has not changed is the same record as before. Of running ones the time goes on. */
function looksAlike(before: IntakeFileRow, now: IntakeFileRow): boolean {
  const [old, jobs] = [jobsOf(before), jobsOf(now)];
  return (
    before.child === now.child &&
    old.length === jobs.length &&
    jobs.every((job, index) => job === old[index] && job.state !== 'running')
  );
}

async function copyText(text: string, button: HTMLElement): Promise<void> {
  const isCopied = await navigator.clipboard.writeText(text).then(
    () => true,
    () => false,
  );
  button.textContent = t(isCopied ? 'intakeJobs.printNormCopied' : 'intakeJobs.printNormCopyFailed');
  setTimeout(() => {
    button.textContent = t('intakeJobs.printNormCopy');
  }, ANSWER_MS);
}
