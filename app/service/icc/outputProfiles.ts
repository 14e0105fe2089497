import { join } from 'node:path';
import { readText, readWhenFree } from '../../node/files.ts';
import { runtime } from '../../node/runtime.ts';
import { environment } from '../../shared/environment.ts';
import { messageOf } from '../../shared/errors.ts';
import type { SettingsKey } from '../../shared/settingsRecords.ts';
import { createLogger } from '../base/ServiceLogger.ts';
import { isCmykOutput, parseIccProfile, sha256Hex } from './iccProfile.ts';
import { type IccProfileEntry, loadIccCache, SOURCES } from './profileScan.ts';

export { cacheFilePath, initIccProfiles, loadIccCache, scanIccProfiles, userProfileDir } from './profileScan.ts';

/**
 * Which press a finished PDF is made for: a CMYK profile of this computer, chosen for each product. At output time
 * only the chosen file is looked at, and no other one ever takes its place.
 */

/** What a product's settings record says. */
export interface IccSelection {
  /** Null: the user wants none. */
  iccPath: string | null;
  /** Of the file as it was chosen. */
  iccSha256: string | null;
  iccDescription: string | null;
}

export interface ResolvedProfile {
  iccPath: string;
  iccSha256: string;
  iccDescription: string;
  origin: 'saved' | 'default';
}

export interface VerifiedProfile {
  path: string;
  sha256: string;
  description: string;
}

export type ProfileCheck =
  | { ok: true; bytes: number }
  | { ok: false; reason: 'none' }
  | { ok: false; reason: 'missing' | 'sha_mismatch' | 'invalid'; detail: string };

interface Product {
  settingsKey: SettingsKey;
  /** Taken in this order as long as the user has chosen nothing. */
  defaults: readonly DefaultProfile[];
}

interface DefaultProfile {
  description: string;
  /** Of several profiles with that description, this file. */
  sha256?: string | undefined;
}

export const DEFAULT_PROFILE_DESCRIPTION = 'Japan Color 2001 Coated';

/** A deployment names the file that its earlier installations brought along, so that colours stay the same. */
const japanColor: DefaultProfile = {
  description: DEFAULT_PROFILE_DESCRIPTION,
  sha256: environment('QK_DEFAULT_PROFILE_SHA256'),
};

export const PRODUCTS = {
  keyring: { settingsKey: 'nesting_options', defaults: [japanColor] },
  stickerSheet: { settingsKey: 'sticker_sheet_nesting_options', defaults: [] },
  freecut: { settingsKey: 'sticker_nesting_options', defaults: [japanColor] },
  intake: {
    settingsKey: 'customer_intake',
    defaults: [japanColor, { description: 'Coated FOGRA39 (ISO 12647-2:2004)' }],
  },
} as const satisfies Record<string, Product>;

/** Where the usual profiles can be downloaded; the user does that in the browser. */
export const PROFILE_GUIDE_LINKS = [
  {
    id: 'eci',
    label: 'ECI — European Color Initiative (FOGRA/PSO)',
    url: 'https://www.eci.org/doku.php?id=en:downloads',
  },
  {
    id: 'idealliance',
    label: 'Idealliance / PRINTING United Alliance (GRACoL · SWOP)',
    url: 'https://idealliance.org/specifications/gracol/',
  },
  {
    id: 'adobe',
    label: 'Adobe ICC Profiles (Japan Color · FOGRA · SWOP)',
    url: 'https://www.adobe.com/support/downloads/iccprofiles/iccprofiles_win.html',
  },
] as const;

const log = createLogger('IccProfiles');

export function isGuideUrl(address: string): boolean {
  return PROFILE_GUIDE_LINKS.some(({ url }) => url === address);
}

/** Null as long as the user has chosen nothing. Fails when nobody can tell: the default would be another press. */
export async function loadProfileSelection(product: string): Promise<IccSelection | null> {
  const { settingsKey } = productOf(product);
  const text = await readText(join(runtime().userDataDir, 'settings', `${settingsKey}.json`));
  let record: Partial<IccSelection> | null;
  try {
    record = JSON.parse(text ?? 'null');
  } catch (error) {
    log.warn(`${settingsKey} is damaged: ${messageOf(error)}`);
    return null;
  }
  if (typeof record !== 'object' || record === null || !Object.hasOwn(record, 'iccPath')) return null;
  const { iccPath, iccSha256, iccDescription } = record;
  return { iccPath: iccPath || null, iccSha256: iccSha256 || null, iccDescription: iccDescription || null };
}

export function pickDefaultProfile(profiles: readonly IccProfileEntry[], product: string): IccProfileEntry | null {
  for (const { description, sha256 } of productOf(product).defaults) {
    const candidates = profiles
      .filter((profile) => profile.description === description)
      .sort((a, b) => SOURCES.indexOf(a.source) - SOURCES.indexOf(b.source));
    const preferred = candidates.find((profile) => profile.sha256 === sha256) ?? candidates[0];
    if (preferred) return preferred;
  }
  return null;
}

/** The profile that output of the product uses; whether its file is still there is `verifyProfile`'s question. */
export async function resolveOutputProfile(product: string): Promise<ResolvedProfile | null> {
  const selection = await loadProfileSelection(product);
  if (selection) {
    const { iccPath, iccSha256, iccDescription } = selection;
    if (!iccPath) return null;
    return { iccPath, iccSha256: iccSha256 ?? '', iccDescription: iccDescription ?? '', origin: 'saved' };
  }
  const profile = pickDefaultProfile((await loadIccCache()).profiles, product);
  if (!profile) return null;
  const { path: iccPath, sha256: iccSha256, description: iccDescription } = profile;
  return { iccPath, iccSha256, iccDescription, origin: 'default' };
}

export async function verifyProfile(
  selection: { iccPath?: string | null; iccSha256?: string | null } | null,
): Promise<ProfileCheck> {
  if (!selection?.iccPath) return { ok: false, reason: 'none' };
  let content: Buffer;
  try {
    content = await readWhenFree(selection.iccPath);
  } catch (error) {
    return { ok: false, reason: 'missing', detail: messageOf(error) };
  }
  const sha256 = sha256Hex(content);
  if (sha256 !== selection.iccSha256) return { ok: false, reason: 'sha_mismatch', detail: sha256 };
  try {
    if (isCmykOutput(parseIccProfile(content))) return { ok: true, bytes: content.length };
    return { ok: false, reason: 'invalid', detail: 'CMYK 출력(prtr) 프로파일 아님' };
  } catch (error) {
    return { ok: false, reason: 'invalid', detail: messageOf(error) };
  }
}

/** The profile to put into a PDF. Null when there is none or it is not what it was: the PDF then names no press. */
export async function resolveVerifiedProfile(product: string): Promise<VerifiedProfile | null> {
  try {
    const profile = await resolveOutputProfile(product);
    const check = await verifyProfile(profile);
    if (profile && check.ok) {
      return { path: profile.iccPath, sha256: profile.iccSha256, description: profile.iccDescription };
    }
    log.warn(`${product}: output without a profile (${check.ok ? '' : check.reason}) ${profile?.iccPath ?? ''}`);
  } catch (error) {
    log.warn(`${product}: output without a profile: ${messageOf(error)}`);
  }
  return null;
}

function productOf(key: string): Product {
  if (!Object.hasOwn(PRODUCTS, key)) throw new Error(`알 수 없는 상품 키: ${key}`);
  return PRODUCTS[key as keyof typeof PRODUCTS];
}
