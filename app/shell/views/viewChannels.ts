import type { Party } from '../ChannelDesk.ts';
import type { ShellContext } from '../context.ts';
import type { AdminView } from './AdminView.ts';
import type { ManagerView } from './ManagerView.ts';

/** Showing and hiding a view harms nobody, so pages of the web service in child windows may ask for it too. */
const ANY_PAGE: readonly Party[] = ['mainWindow', 'managerView', 'adminView', 'webService'];

export function registerViewChannels({ desk }: ShellContext, manager: ManagerView, admin: AdminView): void {
  desk.on('qk:manager:open', ANY_PAGE, (_, insets) => manager.open(insets));
  desk.on('qk:manager:close', ANY_PAGE, () => manager.close());
  desk.on('qk:manager:hide', ANY_PAGE, () => manager.hide());
  desk.on('qk:manager:show', ANY_PAGE, () => manager.show());
  desk.on('qk:manager:inset', 'mainWindow', (_, bottom) => manager.keepFreeBelow(bottom));
  desk.on('qk:manager:file-drag', 'managerView', () => manager.forwardDragHint());

  desk.on('qk:admin:open', ANY_PAGE, () => admin.openInLanguage());
  desk.on('qk:admin:close', ANY_PAGE, () => admin.close());
  desk.on('qk:admin:toggle', ANY_PAGE, () => admin.toggle());
  desk.on('admin:postMessage', 'adminView', (_, message) => admin.forwardMessage(message));
  desk.handle('admin:getNonce', { from: 'adminView', refusal: () => null }, () => admin.nonce);
  desk.handle('admin:getCookies', { from: 'adminView', refusal: () => [] }, () => admin.cookieFacts());
}
