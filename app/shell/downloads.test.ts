import { existsSync, mkdtempSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { afterAll, beforeEach, expect, it, vi } from 'vitest';
import { runtime } from '../service/base/runtime.ts';
import { localFileAddress } from '../shared/address.ts';
import { takeOverDownloads } from './downloads.ts';
import { createMemoryShell } from './memoryShell.ts';

const server = createServer((request, response) => {
  if (request.url === '/broken')
    return void response.writeHead(200, { 'content-length': 100 }).write('half', () => response.destroy());
  const isLoggedIn = request.headers.cookie === 'login=1';
  response.writeHead(isLoggedIn ? 200 : 403).end(isLoggedIn ? 'invoice' : 'Please log in');
});
await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
afterAll(() => server.close());
const site = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;

const { shell, host } = await createMemoryShell();
takeOverDownloads(shell);
const session = host.session();
const log = vi.spyOn(console, 'error').mockImplementation(() => {});

let folder: string;
let target: string;
beforeEach(() => {
  folder = mkdtempSync(join(runtime().userDataDir, 'downloads-'));
  host.dialogs.savePath = target = join(folder, 'saved.pdf');
  log.mockClear();
});

it('saves what the server sent, and no error page or half a file', async () => {
  for (const path of ['/invoice', '/broken']) {
    session.download.emit({ address: site + path, fileName: '' });
    await vi.waitFor(() => expect(log).toHaveBeenCalledTimes(1));
    log.mockClear();
    expect(readdirSync(folder)).toEqual([]);
  }
  await session.setCookie(site, {
    name: 'login',
    value: '1',
    path: '/',
    secure: false,
    httpOnly: true,
    sameSite: 'lax',
  });
  session.download.emit({ address: `${site}/invoice`, fileName: 'invoice.pdf' });
  await vi.waitFor(() => expect(existsSync(target)).toBe(true));
  expect(readFileSync(target, 'utf8')).toBe('invoice');
});

it('offers the file of a job under its customer’s name', async () => {
  const original = join(folder, 'original.pdf');
  writeFileSync(original, 'pdf');
  writeFileSync(join(folder, 'ticket.json'), '{"original_name":"명함.pdf"}');
  session.download.emit({ address: localFileAddress(original), fileName: 'original.pdf' });
  await vi.waitFor(() => expect(existsSync(target)).toBe(true));
  expect(readFileSync(target, 'utf8')).toBe('pdf');
  expect(host.dialogs.shown.at(-1)).toMatchObject({ defaultPath: join(host.desktop.downloadsDir, '명함.pdf') });
});
