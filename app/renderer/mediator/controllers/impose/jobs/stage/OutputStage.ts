import { build, html } from '../../../../../widgets/markup.ts';
import type { ImposeJobsView } from '../ImposeJobsView.ts';

/** The middle column of the jobs tab: the imposed sheets of the selected job. */
export class OutputStage {
  readonly view: ImposeJobsView;
  #column!: HTMLElement;

  constructor(view: ImposeJobsView) {
    this.view = view;
  }

  build(): HTMLElement {
    this.#column = build(html`<div class="imp-col"></div>`);
    return this.#column;
  }

  /** Another job, or the same one after a change. */
  render(): void {
    this.#column.replaceChildren(build(html`<div class="imp-stage"></div>`));
  }

  /** The sheets anew, in the room that the column has now. */
  draw(): void {}
}
