import { join, relative, resolve } from 'node:path';
import { beforeEach, describe, expect, test } from 'vitest';
import { orderIdentity } from '../../../shared/intake/orderIdentity.ts';
import { intakeFolderRef, intakeRowOrder } from '../../../shared/intake/orderInfo.ts';
import { intakeStage } from '../intakeStage.ts';
import { readFolderLines } from '../records/folderLines.ts';
import { CustomerFolders, reacceptPriorFolders } from './CustomerFolders.ts';

process.env['TZ'] = 'Asia/Seoul';

const SUBMITTED = '2026-11-04 23:30:00'; // On the next day already where the shop is.
const announcement = {
  payload: { order_name: 'ABC', order_tel4: '2222', order_buyer_tel: '01011112222' },
  order_product_label: ' Book ',
};

let stage: ReturnType<typeof intakeStage>;
let recorded: Record<string, string>;
let folders: CustomerFolders;

beforeEach(async () => {
  stage = intakeStage();
  await stage.set({});
  recorded = {};
  folders = new CustomerFolders(stage.core, async (submitId) => recorded[submitId] ?? null);
});

const below = (path: string) => relative(stage.base, path).replaceAll('\\', '/');

async function target(message: object, clientLabel = '', submittedAt = SUBMITTED): Promise<string> {
  return below(await folders.targetDir(stage.base, clientLabel, submittedAt, await folders.announcedOrder(message)));
}

describe('a received file goes into', () => {
  test.each([
    ['the folder of product and customer', announcement, 'Book/ABC (010-1111-2222)'],
    ['that of the customer alone', { ...announcement, order_product_label: '0' }, 'ABC (010-1111-2222)'],
    ['one with the last digits, when no more are known', { order_name: 'ABC', order_tel4: '2222' }, 'ABC-2222'],
    ['one by name, when that is all', { order_name: 'ABC', order_product_label: '\u{1F4DA}' }, 'ABC'],
  ])('%s', async (_, message, folder) => expect(await target(message)).toBe(`2026/11/05/${folder}`));

  test.each([
    ['A/B: Shop', 'A_B_ Shop'],
    ['', 'unknown'],
    // What would lead out of the folder of the day.
    ['..\u3000', 'unknown'],
  ])('a folder of its own, when client %j submits it', async (label, folder) => {
    expect(await target({}, label)).toBe(`2026/11/05/${folder}/08_30_00`);
  });

  test('a hot folder, when no save folder is set, and none without that', async () => {
    await stage.set({ savePath: ' ' });
    expect(await folders.resolveIntakeDir()).toBeNull();
    stage.bus.addObserver('GetHotFolder', null, () => ({ path: '/drop' })); // As older records have it.
    expect(await folders.resolveIntakeDir()).toBe('/drop');
  });

  test('a folder that has its whole path, though only a part of it is saved', async () => {
    await stage.set({ savePath: 'customers' });
    expect(await folders.resolveIntakeDir()).toBe(resolve('customers'));
  });
});

describe('files that the shop asked for again', () => {
  const again = {
    ...announcement,
    reaccept_notice_id: 7,
    reaccept_base_submit_id: 'S1',
    reaccept_base_submitted_at: '2026-10-31 05:00:00',
  };

  test('go beside the earlier ones, wherever these are', async () => {
    expect(await target(again)).toBe('2026/10/31/Book/ABC (010-1111-2222)/재접수_1105-0830');

    stage.put({ 'old/ABC/재접수_1101-0900/a.pdf': '' });
    recorded['S1'] = join(stage.base, 'old/ABC/재접수_1101-0900');
    expect(await target(again)).toBe('old/ABC/재접수_1105-0830');
  });

  test('have a folder that says why they are there', async () => {
    const folder = join(stage.base, 'ABC');
    const reaccept = { noticeId: 7, requestedAt: '', baseSubmitId: '', baseSubmittedAt: '' };
    await Promise.all([
      folders.markReacceptFolder(folder, reaccept),
      folders.markReacceptFolder(folder, { ...reaccept, noticeId: 8 }),
    ]);
    expect(await readFolderLines(folder)).toEqual({
      folder,
      files: {},
      reaccept: { notice_id: 7, requested_at: null },
    });
  });

  test('are ordinary ones when a client sends them', async () => {
    const order = await folders.announcedOrder({ reaccept_notice_id: 7 });
    expect(order.reaccept).toBeNull();
    expect(stage.log.join()).toContain('거래처 PIN');
    expect(intakeFolderRef('Shop', SUBMITTED, order, 'S2')).not.toHaveProperty('reaccept_notice_id');
  });

  test('are compared with those that came before', async () => {
    const names = Array.from({ length: 25 }, (_, day) => `재접수_11${String(day + 1).padStart(2, '0')}-0900`);
    stage.put({ 'ABC/a.pdf': '', ...Object.fromEntries(names.map((name) => [`ABC/${name}/a.pdf`, ''])) });

    const prior = await reacceptPriorFolders(join(stage.base, 'ABC', names[24]!));
    expect(prior.map(({ folder }) => below(folder))).toEqual([
      'ABC',
      ...names
        .slice(4, 24)
        .reverse()
        .map((name) => `ABC/${name}`),
    ]);
    expect(await reacceptPriorFolders(join(stage.base, 'ABC'))).toEqual([]);
  });
});

describe('the folder of a submission is found', () => {
  const row = async (message: object, submitId = 'S2') =>
    intakeFolderRef('', SUBMITTED, await folders.announcedOrder(message), submitId);
  const ladder = async (ref: Awaited<ReturnType<typeof row>>) =>
    (await folders.resolveIntakeFolderLadder(ref.client_label, ref.submitted_at, intakeRowOrder(ref), {
      submitId: ref.submit_id,
    }))!.map(below);

  test('by its record, then by the last digits of the number, then above', async () => {
    const day = '2026/11/05';
    stage.put({ [`${day}/Book/AAA-2222/a.pdf`]: '', [`${day}/Book/ABC (010-1111-2222)/a.pdf`]: '' });
    recorded['S2'] = join(stage.base, 'recorded');
    const ref = await row(announcement);
    expect(JSON.stringify(ref)).not.toContain('1111');
    expect(await ladder(ref)).toEqual([
      'recorded',
      `${day}/Book/ABC-2222`,
      `${day}/Book/ABC (010-1111-2222)`,
      `${day}/Book`,
      day,
    ]);
    expect(await ladder({ ...ref, order_name: 'Somebody else' })).toContain(`${day}/Book/AAA-2222`);
  });

  test('also when it was asked for again', async () => {
    const again = { ...announcement, reaccept_notice_id: 7, reaccept_base_submitted_at: '2026-10-31 05:00:00' };
    stage.put({ [`${await target(again)}/b.pdf`]: '' });
    const day = '2026/10/31';
    expect(await ladder(await row(again))).toEqual([
      `${day}/Book/ABC-2222/재접수_1105-0830`,
      `${day}/Book/ABC (010-1111-2222)/재접수_1105-0830`,
      `${day}/Book/ABC-2222`,
      `${day}/Book/ABC (010-1111-2222)`,
      `${day}/Book`,
      day,
    ]);
  });

  test('under the name that the shop goes by now', async () => {
    await stage.set({ nameBasis: 'recipient', nameOrder: 'suffix' });
    const order = await folders.announcedOrder({ ...announcement, order_recv_name: 'Lee' });
    expect(orderIdentity(order)).toMatchObject({ folder: 'Lee (010-1111-2222)', fileTag: 'Lee-2222' });
    const folder = await folders.resolveIntakeFolder('', SUBMITTED, { ...order, basis: 'buyer' });
    expect(below(folder!)).toBe('2026/11/05/Book/ABC (010-1111-2222)');
  });
});
