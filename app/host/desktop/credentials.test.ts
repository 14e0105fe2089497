/*
 * Tries the credential store once against a session bus that doesn't exist and once against a real
 * keyring. The second case runs its script in a child process, with a bus, home folder and keyring
 * of its own, and compares the JSON that the script prints. Both are skipped off Linux, the second
 * also where its two programs are missing.
 */
import { execFile } from 'node:child_process';
import { promisify } from 'node:util';
import { describe, expect, it, vi } from 'vitest';
import { FacilityUnavailable } from '../index.ts';
import { createCredentialStore } from './credentials.ts';
import { Facilities } from './Facilities.ts';
import { isInstalled } from './Programs.ts';
import { scriptForProcess } from './testProcess.ts';

const keyringInstalled = isInstalled('dbus-run-session') && isInstalled('gnome-keyring-daemon');

describe.skipIf(process.platform !== 'linux')('the credential store on Linux', () => {
  it('fails for want of a store and says so once', async () => {
    vi.stubEnv('DBUS_SESSION_BUS_ADDRESS', 'unix:path=/nowhere');
    const log = vi.fn();
    const store = createCredentialStore(new Facilities(log));
    await expect(store.read('MoxtrelBridge', 'a')).rejects.toThrow(FacilityUnavailable);
    await expect(store.write('MoxtrelBridge', 'a', 'secret')).rejects.toThrow(FacilityUnavailable);
    // Both calls share one Facilities, so the second failure is still thrown but adds no second
    // message.
    expect(log).toHaveBeenCalledOnce();
    vi.unstubAllEnvs();
  });

  // On a session bus of its own, so that no secret of the person who runs the tests is touched.
  it.skipIf(!keyringInstalled)('keeps secrets in the keyring (needs dbus-run-session and gnome-keyring)', async () => {
    // The doubled backslash leaves \n in the child's source, so the stored secret holds a real
    // line feed.
    const script = await scriptForProcess(`
      import { createCredentialStore } from './credentials.ts';
      import { Facilities } from './Facilities.ts';
      const store = createCredentialStore(new Facilities(console.error));
      const before = await store.read('MoxtrelBridge', 'a');
      await store.write('MoxtrelBridge', 'a', '비밀\\nline');
      console.log(JSON.stringify([before, await store.read('MoxtrelBridge', 'a')]));
    `);
    // The script's exit status is saved before rm runs, whose own status would else hide a failure
    // from execFile.
    const session = `HOME=$(mktemp -d) && export HOME
      printf pass | gnome-keyring-daemon --unlock --components=secrets >/dev/null && '${process.execPath}' '${script.path}'
      status=$?; rm -r "$HOME"; exit $status`;
    try {
      const { stdout } = await promisify(execFile)('dbus-run-session', ['--', 'sh', '-c', session], {
        timeout: 15_000,
      });
      expect(JSON.parse(stdout)).toEqual([null, '비밀\nline']);
    } finally {
      await script.remove();
    }
  });
});
