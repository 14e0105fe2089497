import { build, html } from '../../../../widgets/markup.ts';
import type { ImposeJobsView } from './ImposeJobsView.ts';

/** The left column of the jobs tab. */
export class JobList {
  readonly view: ImposeJobsView;
  #column!: HTMLElement;

  constructor(view: ImposeJobsView) {
    this.view = view;
  }

  build(): HTMLElement {
    this.#column = build(html`<div class="imp-col imp-listcol"></div>`);
    return this.#column;
  }

  render(): void {
    const { jobs } = this.view.impose;
    const rows = jobs.map(({ id, fileName }) => html`<div class="imp-job" data-id="${id}">${fileName}</div>`);
    this.#column.replaceChildren(build(html`<div class="imp-joblist">${rows}</div>`));
  }
}
