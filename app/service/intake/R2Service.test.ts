import { mkdtempSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { runtime } from '../../node/runtime.ts';
import { config } from '../../shared/mediator/Config.ts';
import { WebServiceStandIn } from '../../testing/WebServiceStandIn.ts';
import { serviceRegistry } from '../base/ServiceRegistry.ts';
import { intakeStage } from './intakeStage.ts';
import { R2Service } from './R2Service.ts';

test('what the last run has left is not lost when an order comes before the service starts', async () => {
  const web = await new WebServiceStandIn().open();
  onTestFinished(() => web.close());
  config.bridgeReceivedUrl = `${web.origin}/bridge/api/received/`;
  const { userDataDir } = runtime();
  const delivered = { qk_id: 'shop', orderCode: 'of the last run', file: join(userDataDir, 'gone'), sidecar: '' };
  writeFileSync(join(userDataDir, 'order-receipts.json'), JSON.stringify({ delivered }));

  const { bus, core } = intakeStage();
  await serviceRegistry.get('settings')!.saveSettings('nesting_options', { autoDownloadPdf: true });
  bus.addObserver('GetQkIdentity', null, () => ({ qk_id: '' }));
  bus.addObserver('GetHotFolder', null, () => ({ hotFolderPath: mkdtempSync(join(userDataDir, 'keyring')) }));
  const intake = new R2Service({ serviceMediator: bus, logger: core.logger }, () => undefined);
  const order = web.addOrder(web.serveFile('a.pdf', Buffer.from('a')));
  await intake.respondToServerDownloadKey({ ...order, type: 'SERVER.DOWNLOAD_KEY', qk_id: 'shop' });
  await intake.start();
  onTestFinished(() => intake.stop());
  const reported = () => web.requests.map(({ body }) => body['orderCode']);
  await vi.waitFor(() => expect(reported().sort()).toEqual(['of the last run', 'order-1']));
});
