import { setTimeout as pause } from 'node:timers/promises';
import { ChannelDesk } from './ChannelDesk.ts';
import type { ShellContext } from './context.ts';
import { LiveStage } from './Stage.ts';
import { senderCheck } from './senderCheck.ts';

const SETTINGS_WAIT_MS = 30_000;
const SETTINGS_CHECK_MS = 50;

/** Puts the context together from what the entry brings along. */
export function createShell(parts: Omit<ShellContext, 'desk' | 'stage' | 'waitForSettingsService'>): ShellContext {
  const { host, services } = parts;
  const stage = new LiveStage();
  return {
    ...parts,
    stage,
    desk: new ChannelDesk(host.channels, senderCheck(stage)),
    async waitForSettingsService(limitMs = SETTINGS_WAIT_MS) {
      const end = performance.now() + limitMs;
      for (;;) {
        const settings = services.get('settings');
        if (settings) return settings;
        if (performance.now() >= end) throw new Error('settingsService 초기화 타임아웃');
        await pause(SETTINGS_CHECK_MS);
      }
    },
  };
}
