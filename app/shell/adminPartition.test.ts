import { expect, it, vi } from 'vitest';
import { webService } from '../shared/webService.ts';
import { prepareAdminPartition } from './adminPartition.ts';
import type { Views } from './context.ts';
import { createMemoryShell } from './memoryShell.ts';

it('lets the web service’s cookies travel between its hosts, and nobody else’s', async () => {
  const { shell, host } = await createMemoryShell();
  const restoreAdminCookieBackup = vi.fn();
  await prepareAdminPartition(shell, { restoreAdminCookieBackup } as Partial<Views> as Views);
  expect(restoreAdminCookieBackup).toHaveBeenCalledOnce();

  const received = (address: string, cookie: string) =>
    host.session('persist:admin').receive(address, [{ name: 'Set-Cookie', value: cookie }])[0]?.value;
  expect(received(webService.origin, 'a=1; Path=/; SameSite=Lax')).toBe('a=1; Path=/; Secure; SameSite=None');
  expect(received(webService.origin, 'a=1; secure;samesite=strict; HttpOnly')).toBe(
    'a=1; secure; HttpOnly; SameSite=None',
  );
  expect(received(`https://my${webService.cookieDomain}/`, 'a=1')).toBe('a=1');
});
