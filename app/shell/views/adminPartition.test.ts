import { expect, it } from 'vitest';
import { MemoryHost } from '../../host/memory/MemoryHost.ts';
import { webService } from '../../shared/webService.ts';
import { prepareAdminPartition } from './adminPartition.ts';

it('lets the web service’s cookies travel between its hosts, and nobody else’s', () => {
  const session = new MemoryHost().session('persist:admin');
  prepareAdminPartition(session);

  const received = (address: string, cookie: string) =>
    session.receive(address, [{ name: 'Set-Cookie', value: cookie }])[0]?.value;
  expect(received(webService.origin, 'a=1; Path=/; SameSite=Lax')).toBe('a=1; Path=/; Secure; SameSite=None');
  expect(received(webService.origin, 'a=1; secure;samesite=strict; HttpOnly')).toBe(
    'a=1; secure; HttpOnly; SameSite=None',
  );
  expect(received(webService.origin, 'a=insecure')).toBe('a=insecure; Secure; SameSite=None');
  expect(received(`https://my${webService.cookieDomain}/`, 'a=1')).toBe('a=1');
});
