import { createPrivateKey, createPublicKey, generateKeyPairSync, type KeyObject, sign } from 'node:crypto';
import type { CredentialStore } from '../host/index.ts';

const SERVICE = 'MoxtrelBridge';
const ACCOUNT = 'device-key';

/** Makes this computer's key at the first start; an existing one is never replaced. */
export async function ensureDeviceKey(store: CredentialStore): Promise<void> {
  if (await store.read(SERVICE, ACCOUNT)) return;
  const { privateKey } = generateKeyPairSync('ed25519');
  await store.write(SERVICE, ACCOUNT, privateKey.export({ type: 'pkcs8', format: 'pem' }).toString());
}

/** Proves to the web service that a request comes from this computer: the signature as base64. */
export async function signNonce(store: CredentialStore, nonce: unknown): Promise<string> {
  if (typeof nonce !== 'string') throw new TypeError('The nonce must be a text');
  return sign(null, Buffer.from(nonce, 'utf8'), await readDeviceKey(store)).toString('base64');
}

/** As SPKI PEM text. */
export async function getPublicKey(store: CredentialStore): Promise<string> {
  return createPublicKey(await readDeviceKey(store))
    .export({ type: 'spki', format: 'pem' })
    .toString();
}

async function readDeviceKey(store: CredentialStore): Promise<KeyObject> {
  const pem = await store.read(SERVICE, ACCOUNT);
  if (!pem) throw new Error('No device key');
  return createPrivateKey(pem);
}
