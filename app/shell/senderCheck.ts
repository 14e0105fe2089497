import { APP_ORIGIN } from '../shared/address.ts';
import { webService } from '../shared/webService.ts';
import type { SenderCheck } from './ChannelDesk.ts';
import type { Stage } from './context.ts';

/** A page counts as what it is shown as, and only as long as it shows the site that belongs there. */
export function senderCheck(stage: Stage): SenderCheck {
  return ({ page, origin, isMainFrame }, party) => {
    if (!isMainFrame) return false;
    switch (party) {
      case 'mainWindow':
        return page === stage.mainWindow?.page && origin === APP_ORIGIN;
      case 'managerView':
        return page === stage.managerView?.page && origin === webService.origin;
      case 'adminView':
        return page === stage.adminView?.page && origin === webService.origin;
      case 'webService':
        return origin === webService.origin;
    }
  };
}
