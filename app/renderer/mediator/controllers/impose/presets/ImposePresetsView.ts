import { build, html } from '../../../../widgets/markup.ts';
import type { ImposeMediator } from '../ImposeMediator.ts';
import type { ImposeTab } from '../ImposeTab.ts';

/** The presets tab. */
export class ImposePresetsView implements ImposeTab {
  readonly impose: ImposeMediator;

  constructor(impose: ImposeMediator) {
    this.impose = impose;
  }

  build(): HTMLElement {
    return build(html`<div class="imp-pane imp-presets"></div>`);
  }

  show(): void {}
}
