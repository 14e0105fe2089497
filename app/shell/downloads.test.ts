import { existsSync, mkdtempSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { beforeEach, expect, it, vi } from 'vitest';
import { runtime } from '../node/runtime.ts';
import { localFileAddress } from '../shared/address.ts';
import { takeOverDownloads } from './downloads.ts';
import { createMemoryShell } from './memoryShell.ts';

const { shell, host } = await createMemoryShell();
takeOverDownloads(shell);
const log = vi.spyOn(console, 'error').mockImplementation(() => {});

let folder: string;
let target: string;
beforeEach(() => {
  folder = mkdtempSync(join(runtime().userDataDir, 'downloads-'));
  host.dialogs.savePath = target = join(folder, 'saved.pdf');
});

it('saves what a page of the web service downloads, and nothing that did not arrive whole', async () => {
  const { download } = host.session('persist:manager');
  const address = 'https://www.moxtrel.invalid/invoice';
  download.emit({ address, fileName: '', file: Promise.reject(new Error('Only a part')) });
  await vi.waitFor(() => expect(log).toHaveBeenCalledWith('[Download] Only a part'));
  expect(readdirSync(folder)).toEqual([]);

  const arrived = join(folder, 'arrived');
  writeFileSync(arrived, 'invoice');
  download.emit({ address, fileName: 'invoice.pdf', file: Promise.resolve(arrived) });
  await vi.waitFor(() => expect(existsSync(target)).toBe(true));
  expect(readFileSync(target, 'utf8')).toBe('invoice');
});

it('offers the file of a job under its customer’s name', async () => {
  const original = join(folder, 'original.pdf');
  writeFileSync(original, 'pdf');
  writeFileSync(join(folder, 'ticket.json'), '{"original_name":"명함.pdf"}');
  const address = localFileAddress(original);
  host.session().download.emit({ address, fileName: 'original.pdf', file: new Promise(() => {}) });
  await vi.waitFor(() => expect(existsSync(target)).toBe(true));
  expect(readFileSync(target, 'utf8')).toBe('pdf');
  expect(host.dialogs.shown.at(-1)).toMatchObject({ defaultPath: join(host.desktop.downloadsDir, '명함.pdf') });
});
