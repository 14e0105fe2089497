import { once } from 'node:events';
import { existsSync, mkdirSync, readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import * as mupdf from 'mupdf';
import { expect, onTestFinished, test, vi } from 'vitest';
import { makePdf } from '../../../../engine/testing/makePdf.ts';
import { fileSha256 } from '../../../node/fileSha256.ts';
import { runtime } from '../../../node/runtime.ts';
import { localDay } from '../../../shared/impose/autoRules.ts';
import type { ImposeJob } from '../../../shared/impose/imposeJobs.ts';
import { defaultPresets } from '../../../shared/impose/preset.ts';
import { perMM } from '../../../shared/units.ts';
import { ImposeSends } from '../../intake/delivery/ImposeSends.ts';
import { intakeStage } from '../../intake/intakeStage.ts';
import { SettingsService } from '../../settings/SettingsService.ts';
import { startImposeProcess } from '../imposeStage.ts';

const { core, base, bus, set } = intakeStage();
const [watched, output] = [join(base, 'watched'), join(base, 'output')];

/** Eight pages. */
const makeBook = (name: string, width: number, height: number) =>
  makePdf(join(base, name), ...Array(8).fill({ size: [width * perMM, height * perMM] }));

async function sendOn(src: string): Promise<void> {
  const order = { productLabel: '무선 책자', bundle: [], contentCode: null, submitId: null, targetDir: base };
  const file = { ...order, src, damaged: false, content: await fileSha256(src) };
  const send = await new ImposeSends(core).announce(file);
  await send?.();
}

/** As they are stored, the oldest first. */
function jobs(): ImposeJob[] {
  const list = join(runtime().userDataDir, 'impose/jobs.json');
  return existsSync(list) ? JSON.parse(readFileSync(list, 'utf8')).jobs.toReversed() : [];
}

/** Why books wait for a person. */
function holds(): string[] {
  const waiting = jobs().filter(({ status }) => status === 'review');
  return waiting.flatMap(({ result }) => result!.warnings.map(({ code }) => code));
}

let application: ReturnType<typeof startImposeProcess>;
async function killOnce(isReached: () => boolean): Promise<void> {
  await vi.waitFor(() => expect(isReached()).toBe(true), { interval: 1 });
  application.kill('SIGKILL');
  await once(application, 'exit');
}

test('Customers’ books become sheets without a hand, although the application dies; odd ones wait for a person', async () => {
  onTestFinished(() => void application.kill('SIGKILL'));
  const settings = new SettingsService({ serviceMediator: bus });
  const presets = defaultPresets().map((preset) => ({ ...preset, output: { namePattern: '{name}', folder: output } }));
  await settings.saveSettings('impose_presets', { version: 1, presets, defaultId: presets[0]!.id });
  await settings.saveSettings('impose_auto', { watch: true });
  await set({ imposeSend: true, imposePath: watched });
  mkdirSync(watched);

  application = startImposeProcess();
  await sendOn(makeBook('책.pdf', 210, 297));
  await killOnce(() => jobs()[0]?.status === 'running');
  application = startImposeProcess();
  await killOnce(() => existsSync(output) && readdirSync(output).length > 0);
  application = startImposeProcess();
  await vi.waitFor(() => expect(jobs()).toMatchObject([{ status: 'done', auto: { moved: true } }]));
  expect(readdirSync(output)).toEqual(['책.pdf']);
  expect(new mupdf.PDFDocument(readFileSync(join(output, '책.pdf'))).countPages()).toBe(8);
  expect(readdirSync(join(watched, '무선/처리됨', localDay(new Date())))).toEqual(['책.pdf', '책.pdf.qk.json']);

  await sendOn(makeBook('B5.pdf', 182, 257));
  await vi.waitFor(() => expect(holds()).toHaveLength(1));
  await sendOn(join(base, '책.pdf'));
  await vi.waitFor(() => expect(holds()).toEqual(['auto_no_preset', 'auto_duplicate']));
  expect(readdirSync(output)).toEqual(['책.pdf']);
});
