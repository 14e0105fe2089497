import { expect, test } from 'vitest';
import { authLogLine, shortId } from './authLog.ts';

test('a login line holds one word for each field and nothing that is secret', () => {
  const fields = { ms: 12, ok: true, code: 'a\t b\n\nc', reason: null, absent: undefined };
  const secrets = { Token: 't', state: 's', email: 'e', login_id: 'l', URL: 'u' };
  expect(authLogLine('login start', { ...fields, ...secrets })).toBe(
    '[auth] login_start ms=12 ok=true code=a_b_c reason=null',
  );
  expect(authLogLine('x', { code: 'y'.repeat(500) })).toHaveLength('[auth] x code='.length + 120);
});

test('identities are shortened', () => {
  expect(shortId('0123456789abcdef')).toBe('01234567');
  expect(shortId('')).toBeNull();
});
