import { mkdirSync, mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { runtime } from '../../node/runtime.ts';
import { LoginSession } from './LoginSession.ts';

const session = { companyId: '', qkId: null, user: { name: 'Print shop' }, savedAt: 1 };
const newFile = () => join(mkdtempSync(join(runtime().userDataDir, 'session-')), 'qk_auth_session.json');

test('a session that can not be saved holds for this run', async () => {
  const file = newFile();
  mkdirSync(file);
  const login = new LoginSession(file);
  expect(await login.remember(session)).toBe(false);
  expect(login.isLoggedIn).toBe(true);
});

test('a logout that comes while the session is being saved wins', async () => {
  const file = newFile();
  const login = new LoginSession(file);
  await Promise.all([login.remember(session), login.forget()]);
  expect(() => readFileSync(file)).toThrow('ENOENT');
});

test.each(['', '[]', '{"user":null}', 'damaged'])('no session in %j', (content) => {
  const file = newFile();
  writeFileSync(file, content);
  expect(new LoginSession(file).current).toBeNull();
});
