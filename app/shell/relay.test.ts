import { beforeEach, expect, it } from 'vitest';
import { webService } from '../shared/webService.ts';
import { createMemoryShell } from './memoryShell.ts';
import { relayNotifications } from './relay.ts';

const { shell, host, window } = await createMemoryShell();
const heard: unknown[] = [];
relayNotifications(shell, {
  showIntakeProgress: (progress) => heard.push(['progress', progress]),
  pushIntakeResultChanged: (id) => heard.push(['result', id]),
  forwardDirectChanged: (id) => heard.push(['direct', id]),
});
beforeEach(() => {
  heard.length = 0;
  window.page.sent.length = 0;
});

it('tells the application’s own windows of an event before any observer runs', async () => {
  const shop = await host.openWindow({ title: '', width: 1, height: 1, script: 'main' });
  await shop.page.load(`${webService.origin}/shop/`);
  let toldBefore = 0;
  shell.bus.addObserver('GetHotFolder' as 'NestSettingsChanged', null, () => {
    toldBefore = window.page.sent.length;
  });
  shell.bus.notificationFromOutside('HOTFOLDER.GET_HOTFOLDER', { a: 1 });
  await Promise.resolve();
  expect(toldBefore).toBe(1);
  expect(window.page.sent).toEqual([{ channel: 'mediator:event', payload: { event: 'GetHotFolder', data: { a: 1 } } }]);
  expect(shop.page.sent).toEqual([]);
});

it('tells the manager page what concerns it', async () => {
  const raise = (name: string, data: object) => shell.bus.notificationFromOutside(name, data);
  const order = { submit_id: 7, order_name: '김', memo: null, file_count: 3, secret: 1, reaccept_notice_id: 12 };
  raise('ServerIntakeSubmit', order);
  expect(heard).toEqual([]);

  const view = await host.createView({ script: 'manager' });
  await view.page.load(webService.managerPage);
  shell.stage.managerView = view;
  const told = {
    submit_id: 7,
    client_label: '',
    submitted_at: null,
    order_name: '김',
    order_tel4: '',
    order_product_label: '',
    memo: '',
  };
  raise('ServerIntakeSubmit', order);
  raise('ServerDownloadKey', { ...order, source: 'customer_intake' });
  raise('ServerDownloadKey', { ...order, source: 'web_order' });
  raise('IntakeResultChanged', { submit_id: 's1' });
  raise('IntakeDirectChanged', { id: 'd1' });
  expect(view.page.sent).toEqual([
    { channel: 'qk:intake:submit', payload: { ...told, file_count: 3, reaccept_notice_id: '12' } },
    { channel: 'qk:intake:submit', payload: { ...told, file_count: null, reaccept_notice_id: '12' } },
  ]);
  expect(heard).toEqual([
    ['result', 's1'],
    ['direct', 'd1'],
  ]);

  // A link has led the view to another site.
  await view.page.load('https://elsewhere.example/');
  raise('ServerIntakeSubmit', order);
  expect(view.page.sent).toHaveLength(2);
});
