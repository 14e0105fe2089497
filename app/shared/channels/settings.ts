import type { Outcome } from './outcome.ts';

export interface SettingsChannels {
  /** The reason is for the user. */
  'settings:save': (key: string, record: unknown) => { success: true } | { success: false; reason: string };
  /** The record, or null when there is none. */
  'settings:load': (key: string) => unknown;
}

export interface ProfileChannels {
  'icc:list': (query?: { product?: string; scan?: boolean }) => {
    product: string;
    scannedAt: unknown;
    profiles: unknown;
    selection: unknown;
    resolved: unknown;
    resolvedStatus: { ok: boolean; reason?: string };
    userDir: string;
    guideLinks: unknown;
  };
  'icc:openFolder': () => Outcome<{ path: string }>;
  'icc:openGuide': (address: string) => Outcome;
}
