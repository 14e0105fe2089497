import type { HostView, Rectangle } from '../index.ts';
import type { ChromiumPage } from './page/ChromiumPage.ts';

/** An embedded view. It lives in the main window from its beginning, unseen until it is attached. */
export class ChromiumView implements HostView {
  constructor(
    readonly page: ChromiumPage,
    private readonly report: (work: Promise<unknown>) => void,
  ) {}

  setBounds(bounds: Rectangle): void {
    if (!this.page.destroyed) this.report(this.page.frame.place(bounds));
  }

  show(visible: boolean): void {
    if (!this.page.destroyed) this.report(this.page.frame.show(visible));
  }
}
