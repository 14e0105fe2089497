/*
 * Checks that protected text can be read back with the key from the same credential store, and
 * that changed data or another key is refused. Each call of createProtection stands for a new run
 * of the application, since the key is remembered per call and only the store carries it over.
 */
import { describe, expect, it, vi } from 'vitest';
import type { CredentialStore } from '../index.ts';
import { createProtection, keyFromCredentials } from './protection.ts';

function storeInMemory() {
  const secrets = new Map<string, string>();
  const read = async (service: string, account: string) => secrets.get(`${service}/${account}`) ?? null;
  const write = vi.fn<CredentialStore['write']>(async (service, account, secret) => {
    secrets.set(`${service}/${account}`, secret);
  });
  return { read, write };
}

describe('protection of user data', () => {
  it('is undone in a later run with the same store, and only there', async () => {
    const store = storeInMemory();
    const firstRun = createProtection(keyFromCredentials(store));
    // Both calls need the key before there is one. The queue lets the first make it and the second
    // reuse it, hence the single write; a fresh nonce each time makes equal texts differ.
    const [cookies, more] = await Promise.all([firstRun.protect('쿠키=1'), firstRun.protect('쿠키=1')]);
    expect(store.write).toHaveBeenCalledOnce();
    expect(cookies.equals(more)).toBe(false);
    expect(cookies.includes('쿠키')).toBe(false);

    const laterRun = createProtection(keyFromCredentials(store));
    expect(await laterRun.unprotect(cookies)).toBe('쿠키=1');
    expect(await laterRun.unprotect(more)).toBe('쿠키=1');
    await expect(createProtection(keyFromCredentials(storeInMemory())).unprotect(cookies)).rejects.toThrow();
  });

  it('refuses changed data', async () => {
    const protection = createProtection(keyFromCredentials(storeInMemory()));
    const sound = await protection.protect('text');
    // One place in each part: 0 is the form byte, 1 starts the nonce, 13 the tag (1 + 12), and the
    // last byte belongs to the content.
    for (const place of [0, 1, 13, sound.length - 1]) {
      const changed = Buffer.from(sound);
      changed[place]! ^= 1;
      await expect(protection.unprotect(changed)).rejects.toThrow();
    }
    // Form byte, nonce and tag alone take 1 + 12 + 16 = 29 bytes, so 20 are refused before any
    // decryption.
    await expect(protection.unprotect(sound.subarray(0, 20))).rejects.toThrow();
  });

  it('is not available without a store, and is as soon as there is one', async () => {
    const store = storeInMemory();
    // Only the first read fails. A failure isn't remembered as the key, so the next question reads
    // again, finds nothing and makes one.
    const read = vi.fn(store.read).mockRejectedValueOnce(new Error('locked'));
    const protection = createProtection(keyFromCredentials({ ...store, read }));
    expect(await protection.available()).toBe(false);
    expect(await protection.available()).toBe(true);
  });
});
