import { once } from 'node:events';
import { type AddressInfo, createServer, type Socket } from 'node:net';
import { io } from 'socket.io-client';
import { expect, it } from 'vitest';
import { hangUp } from './peer.ts';

it('closes the line to a peer that has taken it and says nothing', async () => {
  const silent = createServer().listen(0, '127.0.0.1');
  await once(silent, 'listening');
  const socket = io(`http://127.0.0.1:${(silent.address() as AddressInfo).port}`, { transports: ['websocket'] });
  const [line] = (await once(silent, 'connection')) as [Socket];
  const closed = once(line.resume(), 'close');
  hangUp(socket);
  await closed;
  expect(socket.active).toBe(false);
  silent.close();
});
