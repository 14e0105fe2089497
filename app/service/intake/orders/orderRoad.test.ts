import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, expect, test, vi } from 'vitest';
import { makePdf } from '../../../../engine/testing/makePdf.ts';
import { runtime } from '../../../node/runtime.ts';
import { config } from '../../../shared/mediator/Config.ts';
import { WebServiceStandIn } from '../../../testing/WebServiceStandIn.ts';
import { serviceMediator } from '../../base/ServiceMediator.ts';
import { startHotFolder } from '../../hotfolder/hotFolderStage.ts';
import { readTicket } from '../../hotfolder/jobFolders.ts';
import { QKIdentityService } from '../../link/QKIdentityService.ts';
import { SocketService } from '../../link/SocketService.ts';
import { R2Service } from '../R2Service.ts';

const ends: (() => unknown)[] = [];
afterAll(async () => {
  for (const end of ends.reverse()) await end();
});

test('an order becomes a part that is ready to be nested; nobody has to announce it while the line is down', async () => {
  const web = await new WebServiceStandIn().open();
  ends.push(() => web.close());
  config.remoteWsUrl = web.origin;
  config.bridgeConnectUrl = `${web.origin}/bridge/connect/`;
  config.bridgeCheckDownloadUrl = `${web.origin}/bridge/api/check_download/`;
  config.bridgeReceivedUrl = `${web.origin}/bridge/api/received/`;
  config.intakePendingUrl = `${web.origin}/bridge/api/intake_pending/`;

  const received = () => web.requests.filter(({ path }) => path.includes('received'));
  const dropFolder = join(runtime().userDataDir, 'drop');
  const { services, stop } = await startHotFolder(dropFolder, 'hotfolder-sticker');
  ends.push(stop);
  await services.settings.saveSettings('sticker_sheet_nesting_options', { autoDownloadPdf: true });
  const context = { serviceMediator, logger: { ...console, log: () => undefined, info: () => undefined } };
  let wakeUp = () => {};
  const link = {
    identity: new QKIdentityService(context),
    socket: new SocketService(context),
    r2: new R2Service(context, (listener) => (wakeUp = listener)),
  };
  for (const [key, service] of Object.entries(link)) {
    serviceMediator.addService(key, service);
    await service.start();
    ends.push(() => service.stop());
  }
  await vi.waitFor(() => expect(web.heard('QK.IDENTITY')).toHaveLength(1));

  const file = makePdf(join(runtime().userDataDir, 'star.pdf'), { size: [200, 100], content: '40 20 100 60 re f' });
  const address = web.serveFile('star.pdf', readFileSync(file), 'cut');
  web.announceOrder(web.addOrder(address, { qkQueue: 'sticker-sheet', qty: 30 }), true);

  const rows = await vi.waitFor(async () => {
    const parts = await services.startInit.getStickerQueuedThumb();
    expect(parts).toMatchObject([{ file_name: 'star.pdf', origin: 'web', qty: 30, ready: true, thumb_exists: true }]);
    expect(parts[0]!.fail_reason ?? '').toBe('');
    return parts;
  });
  expect(readTicket(join(rows[0]!.folder_path, 'ticket.json'))?.order).toEqual(rows[0]!.order);
  expect(rows[0]!.order).toMatchObject({ order_code: 'order-1', nest_unit: 'sheet' });
  await vi.waitFor(() => expect(readdirSync(dropFolder)).toEqual([]));

  web.unplug();
  for (const name of ['moon.pdf', 'sun.pdf']) {
    web.announceOrder(web.addOrder(web.serveFile(name, readFileSync(file)), { qkQueue: 'sticker-sheet' }));
  }
  web.plugIn();
  await vi.waitFor(() => expect(received()).toHaveLength(3));
  web.addOrder(web.serveFile('night.pdf', readFileSync(file)), { qkQueue: 'sticker-sheet' });
  wakeUp();
  await vi.waitFor(() => expect(received()).toHaveLength(4));
  const names = async () => (await services.startInit.getStickerQueuedThumb()).map(({ file_name }) => file_name).sort();
  const all = ['moon.pdf', 'night.pdf', 'star.pdf', 'sun.pdf'];
  await vi.waitFor(async () => expect(await names()).toEqual(all));
});
