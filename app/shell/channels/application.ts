import { isWebAddress } from '../../shared/address.ts';
import type { ShellContext } from '../context.ts';

/** Version, language, updates, the main bus and the default browser. */
export function registerApplicationChannels(shell: ShellContext): void {
  const { desk, host, bus, runtime, services, stage, translation } = shell;

  desk.answer('app:get-version', () => runtime.version);

  desk.answer('i18n:changeLanguage', async (lang) => {
    await translation.changeLanguage(lang);
    const settings = await shell.waitForSettingsService();
    await settings.saveSettings('language', { lang });
    for (const window of host.windows()) window.page.send('i18n:languageChanged', lang);
    return { ok: true };
  });

  desk.answer('update:check', async () => {
    await services.get('update')?.respondToUpdateCheck();
    return { success: true };
  });
  desk.answer('update:download', async () => {
    await services.get('update')?.respondToUpdateDownload();
    return { success: true };
  });
  desk.answer('update:install', () => {
    services.get('update')?.respondToUpdateInstall();
    return { success: true };
  });

  desk.answer('mediator:notify', ({ eventKey, payload }) => {
    bus.notificationFromOutside(eventKey, payload);
    return { result: 'notified' };
  });

  desk.answer('illustrator:getStatus', () => ({ connected: services.get('illustrator')?.connected ?? false }));

  desk.on('qk:openExternal', 'mainWindow', (_sender, address) => {
    if (isWebAddress(address)) host.desktop.openAddress(address).catch(() => {}); // The page expects no answer.
  });

  // The nesting window of earlier versions is gone; its requests still get an answer.
  desk.answer('nest:relay', () => ({ success: false, error: 'nest window not ready' }));
  desk.answer('nest:start', () => {
    throw new Error('Nest window not open');
  });
  desk.answer('nest:openWindow', () => {
    throw new Error('There is no separate nest window');
  });
  desk.answer('nest:closeWindow', () => ({ success: true }));
  for (const channel of ['nest:progress', 'nest:complete', 'nest:error'] as const) {
    desk.on(channel, 'mainWindow', (_sender, payload) => stage.mainWindow?.page.send(channel, payload));
  }
}
