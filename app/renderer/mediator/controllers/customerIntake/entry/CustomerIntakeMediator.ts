import { ScreenMediator } from '../../../ScreenMediator.ts';
import { logFeatureUsage } from '../../../usage.ts';

/** The way into customer intake: the web service's manager page, laid over the content area. */
export class CustomerIntakeMediator extends ScreenMediator {
  startupEnter(): void {
    this.openView();
  }

  enter(): void {
    logFeatureUsage('intake_enter');
    this.openView();
  }

  leave(): void {
    window.qk.send('qk:manager:close');
  }

  openView(): void {
    this.screens.leftMenuMediator.hotfolderGuide.hide();
    this.notification('MenuChangedToCustomerIntake');
    if (!this.screens.mainTopMenuMediator.moxtrelConnected) return;
    window.qk.send('qk:manager:open', contentArea());
  }
}

function contentArea(): { x: number; y: number } | undefined {
  const area = document.querySelector('.main')?.getBoundingClientRect();
  const header = document.querySelector('.header')?.getBoundingClientRect();
  return area && header && { x: Math.round(area.left), y: Math.round(header.bottom) };
}
