/** The rules of choosing an output profile: what the list offers, what it shows as chosen, and what is saved. */

/** What a product's settings record says about its profile. Without the key `iccPath` the product's default applies. */
export interface IccSelection {
  /** Null: no profile. */
  iccPath: string | null;
  /** Identifies the profile, and proves at output time that the file is unchanged. */
  iccSha256: string | null;
  /** Shown when the file has gone. */
  iccDescription: string | null;
}

export interface IccProfileEntry {
  path: string;
  sha256: string;
  description: string;
  source: string;
}

/** The profiles of this computer, and the choice that a product has saved. */
export interface ProfileList {
  profiles: IccProfileEntry[];
  scannedAt?: string | null;
  selection: IccSelection | null;
  /** What output would use now. */
  resolved: { iccSha256?: string | null } | null;
  resolvedStatus?: { ok: boolean; reason?: string } | null;
  guideLinks?: { label: string; url: string }[];
}

export const NO_PROFILE = '';
/** Stands for a saved choice that is not in the list. */
export const KEEP = '__keep__';

/** Descriptions, told apart by their source and then by a number where they repeat. */
export function captionsOf(profiles: readonly IccProfileEntry[]): string[] {
  const descriptions = profiles.map(({ description }) => description);
  const seen = new Map<string, number>();
  return profiles.map(({ description, source }) => {
    if (countOf(descriptions, description) === 1) return description;
    const caption = `${description} (${source})`;
    const number = (seen.get(caption) ?? 0) + 1;
    seen.set(caption, number);
    return number === 1 ? caption : `${caption} ${number}`;
  });
}

/** The saved choice, when its file is not among the profiles any more. */
export function missingChoice({ selection, profiles }: ProfileList): IccSelection | null {
  return selection?.iccPath && !isListed(profiles, selection.iccSha256) ? selection : null;
}

/** What the list shows: the choice of this visit, else the saved one, else the product's default. */
export function valueToShow(list: ProfileList, choice: string | null): string {
  const { profiles, selection, resolved } = list;
  const isOffered =
    choice === NO_PROFILE || isListed(profiles, choice) || (choice === KEEP && missingChoice(list) !== null);
  if (choice !== null && isOffered) return choice;
  if (selection) {
    if (!selection.iccPath) return NO_PROFILE;
    return missingChoice(list) ? KEEP : (selection.iccSha256 ?? NO_PROFILE);
  }
  return isListed(profiles, resolved?.iccSha256) ? (resolved?.iccSha256 ?? NO_PROFILE) : NO_PROFILE;
}

/** The fields to merge into the settings record; none when the record has never held a choice and keeps to that. */
export function selectionToSave(
  value: string,
  profiles: readonly IccProfileEntry[],
  loaded: Readonly<Partial<IccSelection>> | null | undefined,
): Partial<IccSelection> {
  if (value === NO_PROFILE) return { iccPath: null, iccSha256: null, iccDescription: null };
  const profile = profiles.find(({ sha256 }) => sha256 === value);
  if (profile) return { iccPath: profile.path, iccSha256: profile.sha256, iccDescription: profile.description };
  if (!loaded || !('iccPath' in loaded)) return {};
  const { iccPath = null, iccSha256 = null, iccDescription = null } = loaded;
  return { iccPath, iccSha256, iccDescription };
}

function isListed(profiles: readonly IccProfileEntry[], hash: string | null | undefined): boolean {
  return profiles.some(({ sha256 }) => sha256 === hash);
}

function countOf(texts: readonly string[], wanted: string): number {
  return texts.filter((text) => text === wanted).length;
}
