import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto';
import { join } from 'node:path';
import { readText, replaceFile } from '../../node/files.ts';
import { messageOf } from '../../shared/errors.ts';
import { SerialQueue } from '../../shared/serial.ts';
import type { CredentialStore, UserDataProtection } from '../index.ts';
import type { Facilities } from './Facilities.ts';
import type { Programs } from './Programs.ts';
import { runPowerShell } from './powerShell.ts';

const CIPHER = 'aes-256-gcm';
const KEY_BYTES = 32;
const NONCE_BYTES = 12;
const TAG_BYTES = 16;
/** First byte of everything protected, so that a later form can be told apart. */
const FORM = 1;
const POWERSHELL_LIMIT_MS = 30_000;

/** Gives the one key of this user on this computer, made when it is first needed. */
export type KeySource = () => Promise<Buffer>;

/** Encrypts with a key that only the same user on the same computer can get at. */
export function createProtection(readKey: KeySource): UserDataProtection {
  const queue = new SerialQueue();
  let known: Buffer | undefined;
  // One after another, so that two first calls don't make two keys.
  const key = () => queue.run(async () => (known ??= await readKey()));

  return {
    available: () =>
      key().then(
        () => true,
        // Whoever keeps the key has said in the log why it can't.
        () => false,
      ),

    async protect(text) {
      const nonce = randomBytes(NONCE_BYTES);
      const cipher = createCipheriv(CIPHER, await key(), nonce);
      const content = [cipher.update(text, 'utf8'), cipher.final()];
      return Buffer.concat([Buffer.of(FORM), nonce, cipher.getAuthTag(), ...content]);
    },

    async unprotect(data) {
      if (data[0] !== FORM || data.length < 1 + NONCE_BYTES + TAG_BYTES) throw new Error('This is no protected data');
      const nonce = data.subarray(1, 1 + NONCE_BYTES);
      const tag = data.subarray(1 + NONCE_BYTES, 1 + NONCE_BYTES + TAG_BYTES);
      const decipher = createDecipheriv(CIPHER, await key(), nonce, { authTagLength: TAG_BYTES }).setAuthTag(tag);
      const content = decipher.update(data.subarray(1 + NONCE_BYTES + TAG_BYTES));
      return Buffer.concat([content, decipher.final()]).toString('utf8');
    },
  };
}

/** The key lies in the credential store. */
export function keyFromCredentials(credentials: CredentialStore): KeySource {
  return async () => {
    const kept = await credentials.read('MoxtrelBridge', 'user-data-key');
    if (kept) return keyOf(kept);
    const key = randomBytes(KEY_BYTES);
    await credentials.write('MoxtrelBridge', 'user-data-key', key.toString('base64'));
    return key;
  };
}

const sealScript = `
Add-Type -AssemblyName System.Security
$key = New-Object byte[] ${KEY_BYTES}
[Security.Cryptography.RandomNumberGenerator]::Create().GetBytes($key)
$sealed = [Security.Cryptography.ProtectedData]::Protect($key, $null, 'CurrentUser')
Answer (@([Convert]::ToBase64String($key), [Convert]::ToBase64String($sealed)) -join ' ')
`;
const openScript = `
Add-Type -AssemblyName System.Security
$sealed = [Convert]::FromBase64String($request.sealed)
try { $key = [Security.Cryptography.ProtectedData]::Unprotect($sealed, $null, 'CurrentUser') }
catch [Security.Cryptography.CryptographicException] { Answer 'lost'; exit }
Answer ([Convert]::ToBase64String($key))
`;

/**
 * The key lies in a file that Windows has sealed for this user. The credential manager would not do: it
 * follows a roaming user to other computers.
 */
export function keySealedByWindows(programs: Programs, facilities: Facilities, userDataDir: string): KeySource {
  const path = join(userDataDir, 'user-data-key.sealed');

  const keptKey = async (): Promise<Buffer | null> => {
    const sealed = await readText(path);
    if (sealed === null) return null;
    const answer = await runPowerShell(programs, openScript, { sealed }, POWERSHELL_LIMIT_MS);
    // Another user's, or from before the password was reset: what it protected can't be read any more.
    return answer === 'lost' ? null : keyOf(answer);
  };

  const newKey = async (): Promise<Buffer> => {
    const answer = await runPowerShell(programs, sealScript, {}, POWERSHELL_LIMIT_MS);
    const [text = '', sealed = ''] = answer.split(' ');
    const key = keyOf(text);
    await replaceFile(path, sealed);
    return key;
  };

  return async () => {
    try {
      return (await keptKey()) ?? (await newKey());
    } catch (error) {
      throw facilities.unavailable('The protection of user data', messageOf(error));
    }
  };
}

function keyOf(text: string): Buffer {
  const key = Buffer.from(text, 'base64');
  if (key.length !== KEY_BYTES) throw new Error('The key that protects user data is damaged');
  return key;
}
