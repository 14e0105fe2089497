import { expect, it, vi } from 'vitest';
import { SettingsService } from '../../service/settings/SettingsService.ts';
import { createMemoryShell } from '../memoryShell.ts';
import { applicationAnswers, hearMainWindow } from './application.ts';
import { settingsAnswers } from './settings.ts';

const { ask, host, services, shell, window } = await createMemoryShell();
shell.desk.answer(applicationAnswers(shell));
hearMainWindow(shell);
shell.desk.answer(settingsAnswers(shell));

it('answers early requests for settings as soon as the service is there, and gives up after 30 s', async () => {
  vi.useFakeTimers();
  const tooEarly = expect(ask('settings:load', 'language')).rejects.toThrow('settingsService 초기화 타임아웃');
  await vi.advanceTimersByTimeAsync(30_000);
  await tooEarly;

  const early = ask('settings:load', 'language');
  await vi.advanceTimersByTimeAsync(1000);
  services.settings = new SettingsService({ serviceMediator: shell.bus });
  await vi.advanceTimersByTimeAsync(50);
  vi.useRealTimers();
  expect(await early).toBeNull();
});

it('changes the language everywhere and for the next start', async () => {
  expect(await ask('i18n:changeLanguage', 'ja')).toEqual({ ok: true });
  expect(shell.translation.t('main.pdfOnly')).toBe('PDFファイルのみ対応しています。');
  expect(await ask('settings:load', 'language')).toEqual({ lang: 'ja' });
  expect(window.page.sent).toEqual([{ channel: 'i18n:languageChanged', payload: 'ja' }]);
});

it('opens web addresses in the browser, and nothing else', () => {
  const addresses = ['HTTPS://print.example/a', 'file:///etc/passwd', 'javascript:alert(1)', 5, 'http://b.example'];
  for (const address of addresses) host.channels.message(window.page.sender(), 'qk:openExternal', address);
  expect(host.desktop.openedAddresses).toEqual(['HTTPS://print.example/a', 'http://b.example']);
});

it('raises what the page tells on the main bus', async () => {
  const heard: unknown[] = [];
  shell.bus.addObserver('SETTINGS.SWITCH_NESTING_CONFIG', null, (data) => heard.push(data));
  const told = { eventKey: 'SETTINGS.SWITCH_NESTING_CONFIG', payload: { productType: 'sticker' } };
  expect(await ask('mediator:notify', told)).toEqual({ result: 'notified' });
  expect(heard).toEqual([{ productType: 'sticker' }]);
});
