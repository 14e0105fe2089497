import { createPublicKey, verify } from 'node:crypto';
import { expect, it } from 'vitest';
import { MemoryHost } from '../host/memory/MemoryHost.ts';
import { ensureDeviceKey, getPublicKey, signNonce } from './deviceKey.ts';

it('proves the computer with the key made at its first start', async () => {
  const { credentials } = new MemoryHost();
  await expect(signNonce(credentials, 'n')).rejects.toThrow('No device key');
  await expect(getPublicKey(credentials)).rejects.toThrow('No device key');

  await ensureDeviceKey(credentials);
  const publicKey = await getPublicKey(credentials);
  const signature = await signNonce(credentials, 'nonce-값');
  expect(signature).toHaveLength(88);
  const proof = Buffer.from(signature, 'base64');
  expect(verify(null, Buffer.from('nonce-값', 'utf8'), createPublicKey(publicKey), proof)).toBe(true);

  await ensureDeviceKey(credentials);
  expect(await getPublicKey(credentials)).toBe(publicKey);
  expect(await signNonce(credentials, 'nonce-값')).toBe(signature);
  await expect(signNonce(credentials, 5)).rejects.toThrow('text');
});
