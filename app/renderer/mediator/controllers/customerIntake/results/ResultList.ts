import { t } from '../../../../i18nRenderer.ts';
import { changeInPlace } from '../../../../widgets/changeInPlace.ts';
import { copyText } from '../../../../widgets/copyText.ts';
import { build, html, Markup } from '../../../../widgets/markup.ts';
import { putInOrder } from '../../../../widgets/putInOrder.ts';
import { type IntakeFileRow, jobsOf } from './fileRows.ts';
import { openPlace } from './openPlace.ts';
import { type Place, resultRow } from './resultRow.ts';

const ANSWER_MS = 1500;

/** Rows are filled in so far above and below those in sight. */
const MARGIN = '600px 0px';

interface ListedRow {
  readonly element: HTMLElement;
  row: IntakeFileRow;
  /** What the element was filled with; none: it is empty. */
  filled: { readonly row: IntakeFileRow; readonly markup: string } | null;
  isNear: boolean;
}

/**
 * The files of the results window. It is drawn again every second while something runs, with up to a thousand rows: only
 * those in sight have a content, and of that only what is new is written.
 */
export class ResultList {
  #rows = new Map<string, ListedRow>();
  readonly #sight: IntersectionObserver;

  constructor(private readonly list: HTMLElement) {
    this.#sight = new IntersectionObserver((changes) => this.#scrolled(changes), {
      root: list.parentElement,
      rootMargin: MARGIN,
    });
    list.addEventListener('click', ({ target }) => {
      if (!(target instanceof HTMLElement)) return;
      const { place, copy } = target.dataset;
      if (copy) void copyPages(copy, target);
      const row = this.#rowAround(target)?.row;
      if (place && row) void openPlace(place as Place, row);
    });
  }

  draw(rows: readonly IntakeFileRow[]): void {
    const before = this.#rows;
    this.#rows = new Map(rows.map((row) => [row.key, before.get(row.key) ?? this.#add(row)]));
    for (const row of rows) this.#rows.get(row.key)!.row = row;
    const listed = [...this.#rows.values()];
    for (const { element, row } of before.values()) if (!this.#rows.has(row.key)) this.#sight.unobserve(element);
    for (const row of listed) if (row.isNear) fill(row);
    putInOrder(
      this.list,
      listed.map(({ element }) => element),
    );
  }

  #add(row: IntakeFileRow): ListedRow {
    const element = build(html`<div class="result-row" data-key="${row.key}"></div>`);
    this.#sight.observe(element);
    return { element, row, filled: null, isNear: false };
  }

  #scrolled(changes: readonly IntersectionObserverEntry[]): void {
    const inUse = nodesInUse();
    for (const { target, isIntersecting, boundingClientRect } of changes) {
      const row = this.#rowAround(target);
      if (!row) continue;
      row.isNear = isIntersecting;
      if (isIntersecting) fill(row);
      else if (row.filled && !inUse.some((node) => target.contains(node))) clear(row, boundingClientRect.height);
    }
  }

  #rowAround(element: Element): ListedRow | undefined {
    return this.#rows.get(element.closest<HTMLElement>('.result-row')?.dataset['key'] ?? '');
  }
}

function fill(listed: ListedRow): void {
  const { element, row, filled } = listed;
  if (filled && looksAlike(filled.row, row)) return;
  const { text } = resultRow(row);
  listed.filled = { row, markup: text };
  if (text === filled?.markup) return;
  const next = build(new Markup(text));
  if (filled) {
    changeInPlace(element, build(new Markup(filled.markup)), next);
    return;
  }
  element.className = next.className;
  element.style.height = '';
  element.replaceChildren(...next.childNodes);
}

/** Its place stays as high as it was. */
function clear(listed: ListedRow, height: number): void {
  const { element } = listed;
  element.style.height = `${height}px`;
  element.replaceChildren();
  listed.filled = null;
}

/** Where the focus is, and where the text that the user has selected begins and ends. */
function nodesInUse(): (Node | null)[] {
  const { anchorNode = null, focusNode = null } = getSelection() ?? {};
  return [document.activeElement, anchorNode, focusNode];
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

async function copyPages(pages: string, button: HTMLElement): Promise<void> {
  const isCopied = await copyText(pages);
  button.textContent = t(isCopied ? 'intakeJobs.printNormCopied' : 'intakeJobs.printNormCopyFailed');
  setTimeout(() => {
    button.textContent = t('intakeJobs.printNormCopy');
  }, ANSWER_MS);
}
