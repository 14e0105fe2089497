import { build, html } from '../../../../widgets/markup.ts';
import type { ImposeMediator } from '../ImposeMediator.ts';
import type { ImposeTab } from '../ImposeTab.ts';

/** The auto-link tab. */
export class ImposeAutoView implements ImposeTab {
  readonly impose: ImposeMediator;

  constructor(impose: ImposeMediator) {
    this.impose = impose;
  }

  build(): HTMLElement {
    return build(html`<div class="imp-pane imp-autopane"></div>`);
  }

  show(): void {}
}
