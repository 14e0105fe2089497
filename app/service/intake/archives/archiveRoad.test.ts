import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, expect, test, vi } from 'vitest';
import { makePdf } from '../../../../engine/testing/makePdf.ts';
import { makeZip } from '../../../../engine/testing/makeZip.ts';
import { runtime } from '../../../node/runtime.ts';
import { config } from '../../../shared/mediator/Config.ts';
import { WebServiceStandIn } from '../../../testing/WebServiceStandIn.ts';
import { intakeStage } from '../intakeStage.ts';
import { R2Service } from '../R2Service.ts';

const web = new WebServiceStandIn();
afterAll(() => web.close());

test('a customer’s archive becomes files with their name, and a cover sheet', async () => {
  await web.open();
  config.intakeStatusUrl = `${web.origin}/bridge/api/intake_status/`;
  const { bus, core, base, set } = intakeStage();
  bus.addObserver('GetQkIdentity', null, () => ({ qk_id: 'shop' }));
  await set({ doubira: true });
  const intake = new R2Service({ serviceMediator: bus, logger: core.logger }, () => undefined);

  const page = readFileSync(makePdf(join(runtime().userDataDir, 'page.pdf'), { size: [200, 100] }));
  const entries = ['명함.pdf', '전단/뒤.pdf', '메모.txt'].map((name) => ({ name, data: page }));
  const zip = readFileSync(makeZip(join(runtime().userDataDir, 'order.zip'), entries));
  await intake.respondToServerDownloadKey(
    web.addIntakeFile(web.serveFile('order.zip', zip), { file_name: '주문.zip' }),
  );

  const files = () => {
    const entries = readdirSync(base, { recursive: true, withFileTypes: true });
    return entries.filter((entry) => entry.isFile()).map(({ name }) => name);
  };
  const expected = [
    '_검사결과.txt',
    '김하나_1234_메모.txt',
    '김하나_1234_명함_1p.pdf',
    '김하나_1234_전단_뒤_1p.pdf',
    '김하나_1234_주문.zip',
    '도비라_김하나-1234.pdf',
  ];
  await vi.waitFor(() => expect(files().sort()).toEqual(expected));
  await intake.stop();
});
