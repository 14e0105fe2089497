import type { AdminChannels, OneWayChannels } from '../../shared/channels/index.ts';
import type { Answers, Party } from '../ChannelDesk.ts';
import type { ShellContext } from '../context.ts';
import { attempt } from '../outcome.ts';
import type { AdminView } from './AdminView.ts';
import type { ManagerView } from './ManagerView.ts';

/** Showing and hiding a view harms nobody, so pages of the web service in child windows may ask for it too. */
const ANY_PAGE: readonly Party[] = ['mainWindow', 'managerView', 'adminView', 'webService'];

export function hearViewMessages({ desk }: ShellContext, manager: ManagerView, admin: AdminView): void {
  const onAnyPage = <C extends keyof OneWayChannels>(channel: C, work: (payload: OneWayChannels[C]) => unknown) =>
    desk.on(channel, ANY_PAGE, (_, payload) => void attempt(channel, () => work(payload)));

  onAnyPage('qk:manager:open', (insets) => manager.open(insets));
  onAnyPage('qk:manager:close', () => manager.close());
  onAnyPage('qk:manager:hide', () => manager.hide());
  onAnyPage('qk:manager:show', () => manager.show());
  desk.on('qk:manager:inset', 'mainWindow', (_, bottom) => manager.keepFreeBelow(bottom));
  desk.on('qk:manager:file-drag', 'managerView', () => manager.forwardDragHint());

  onAnyPage('qk:admin:open', () => admin.openInLanguage());
  onAnyPage('qk:admin:close', () => admin.close());
  onAnyPage('qk:admin:toggle', () => admin.toggle());
  desk.on('admin:postMessage', 'adminView', (_, message) => admin.forwardMessage(message));
}

export const adminAnswers = (admin: AdminView): Answers<AdminChannels> => ({
  'admin:getNonce': { from: 'adminView', refusal: null, answer: () => admin.nonce },
  'admin:getCookies': { from: 'adminView', refusal: [], answer: () => admin.cookieFacts() },
});
