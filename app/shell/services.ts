import type { Services } from '../service/base/services.ts';
import type { CustomerIntake } from '../service/intake/CustomerIntake.ts';

/** The services by key, as the shell knows them: of customer intake it asks only what stands in its interface. */
export type ServiceTable = Omit<Services, 'r2'> & { r2: CustomerIntake };

export interface ServiceLookup {
  get<K extends keyof ServiceTable>(key: K): ServiceTable[K] | undefined;
}

/** Finding and checking the colour profiles that go into finished PDFs. */
export interface OutputProfiles {
  readonly PRODUCTS: Readonly<Record<string, unknown>>;
  readonly PROFILE_GUIDE_LINKS: readonly { id: string; label: string; url: string }[];
  initIccProfiles(): Promise<void>;
  scanIccProfiles(): Promise<{ scannedAt: unknown; profiles: unknown }>;
  loadIccCache(): Promise<{ scannedAt: unknown; profiles: unknown }>;
  loadProfileSelection(product: string): Promise<unknown>;
  resolveOutputProfile(product: string): Promise<object | null>;
  verifyProfile(selection: object): Promise<{ ok: boolean; reason?: string }>;
  /** The profile to put into a PDF; null for none, also when the chosen one is not what it was. */
  resolveVerifiedProfile(product: string): Promise<{ path: string; sha256: string; description: string } | null>;
  userProfileDir(): string;
  isGuideUrl(address: string): boolean;
}
