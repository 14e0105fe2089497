import { isWebAddress } from '../../shared/address.ts';
import type { ApplicationChannels } from '../../shared/channels/application.ts';
import type { Answers } from '../ChannelDesk.ts';
import type { ShellContext } from '../context.ts';

/** Version, language, updates, the main bus and the default browser. */
export function applicationAnswers(shell: ShellContext): Answers<ApplicationChannels> {
  const { host, bus, runtime, services, translation } = shell;

  return {
    'app:get-version': () => runtime.version,

    'i18n:changeLanguage': async (lang) => {
      await translation.changeLanguage(lang);
      const settings = await shell.waitForSettingsService();
      await settings.saveSettings('language', { lang });
      for (const window of host.windows()) window.page.send('i18n:languageChanged', lang);
      return { ok: true };
    },

    'update:check': async () => {
      await services.get('update')?.respondToUpdateCheck();
      return { success: true };
    },
    'update:download': async () => {
      await services.get('update')?.respondToUpdateDownload();
      return { success: true };
    },
    'update:install': () => {
      services.get('update')?.respondToUpdateInstall();
      return { success: true };
    },

    'mediator:notify': ({ eventKey, payload }) => {
      bus.notificationFromOutside(eventKey, payload);
      return { result: 'notified' };
    },

    'illustrator:getStatus': () => ({ connected: services.get('illustrator')?.connected ?? false }),

    // The nesting window of earlier versions is gone; its requests still get an answer.
    'nest:relay': () => ({ success: false, error: 'nest window not ready' }),
    'nest:start': () => {
      throw new Error('Nest window not open');
    },
    'nest:openWindow': () => {
      throw new Error('There is no separate nest window');
    },
    'nest:closeWindow': () => ({ success: true }),
  };
}

/** What the window's page tells without waiting for an answer. */
export function hearMainWindow({ desk, host, stage }: ShellContext): void {
  desk.on('qk:openExternal', 'mainWindow', (_sender, address) => {
    if (isWebAddress(address)) host.desktop.openAddress(address).catch(() => {}); // The page expects no answer.
  });
  for (const channel of ['nest:progress', 'nest:complete', 'nest:error'] as const) {
    desk.on(channel, 'mainWindow', (_sender, payload) => stage.mainWindow?.page.send(channel, payload));
  }
}
