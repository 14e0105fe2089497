import { mkdir } from 'node:fs/promises';
import type { ProfileChannels } from '../../shared/channels/settings.ts';
import type { Answers } from '../ChannelDesk.ts';
import type { ShellContext } from '../context.ts';
import { present } from '../outcome.ts';

/** The colour profiles of printers that go into finished PDFs. */
export function profileAnswers({ host, ...shell }: ShellContext): Answers<ProfileChannels> {
  const outputProfiles = () => present(shell.outputProfiles, 'The list of output profiles');

  return {
    'icc:list': async ({ product = '', scan = false } = {}) => {
      const profiles = outputProfiles();
      if (!Object.hasOwn(profiles.PRODUCTS, product)) throw new Error(`icc:list — 알 수 없는 상품 키: ${product}`);
      const found = await (scan ? profiles.scanIccProfiles() : profiles.loadIccCache());
      const resolved = await profiles.resolveOutputProfile(product);
      return {
        product,
        scannedAt: found.scannedAt,
        profiles: found.profiles,
        selection: await profiles.loadProfileSelection(product),
        resolved,
        resolvedStatus: resolved ? await profiles.verifyProfile(resolved) : { ok: false, reason: 'none' },
        userDir: profiles.userProfileDir(),
        guideLinks: profiles.PROFILE_GUIDE_LINKS,
      };
    },

    'icc:openFolder': async () => {
      const path = outputProfiles().userProfileDir();
      await mkdir(path, { recursive: true });
      const error = await host.desktop.openPath(path);
      return error ? { ok: false, error } : { ok: true, path };
    },

    'icc:openGuide': async (address) => {
      if (!outputProfiles().isGuideUrl(address)) return { ok: false, error: 'not_allowed' };
      await host.desktop.openAddress(address);
      return { ok: true };
    },
  };
}
