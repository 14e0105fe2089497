import { expect, it } from 'vitest';
import {
  captionsOf,
  type IccProfileEntry,
  type IccSelection,
  KEEP,
  missingChoice,
  NO_PROFILE,
  type ProfileList,
  selectionToSave,
  valueToShow,
} from './profileChoice.ts';

const profile = (sha256: string, description = sha256, source = 'user'): IccProfileEntry => ({
  path: `/profiles/${sha256}.icc`,
  sha256,
  description,
  source,
});
const [coated, uncoated] = [profile('coated'), profile('uncoated')];
const selected = ({ path, sha256, description }: IccProfileEntry): IccSelection => ({
  iccPath: path,
  iccSha256: sha256,
  iccDescription: description,
});
const gone = selected(profile('gone'));
const none: IccSelection = { iccPath: null, iccSha256: null, iccDescription: null };

it('tells profiles of one description apart', () => {
  const profiles = [
    profile('1', 'X', 'user'),
    profile('2', 'X', 'adobe'),
    profile('3', 'X', 'adobe'),
    profile('4', 'Y'),
  ];
  expect(captionsOf(profiles)).toEqual(['X (user)', 'X (adobe)', 'X (adobe) 2', 'Y']);
});

it.each<{ name: string; list: Partial<ProfileList>; choice?: string; shown: string; saved: Partial<IccSelection> }>([
  {
    name: 'never saved: the default',
    list: { resolved: { iccSha256: 'coated' } },
    shown: 'coated',
    saved: selected(coated),
  },
  { name: 'never saved, no default here', list: {}, shown: NO_PROFILE, saved: none },
  { name: 'no profile on purpose', list: { selection: none }, shown: NO_PROFILE, saved: none },
  { name: 'a saved profile', list: { selection: selected(uncoated) }, shown: 'uncoated', saved: selected(uncoated) },
  {
    name: 'the same profile in another folder',
    list: { selection: { ...selected(coated), iccPath: '/elsewhere.icc' } },
    shown: 'coated',
    saved: selected(coated),
  },
  { name: 'a saved profile whose file has gone', list: { selection: gone }, shown: KEEP, saved: gone },
  { name: 'a new choice', list: { selection: gone }, choice: 'coated', shown: 'coated', saved: selected(coated) },
  { name: 'a new choice that has gone', list: { selection: none }, choice: 'gone', shown: NO_PROFILE, saved: none },
])('shows and saves $name', ({ list, choice = null, shown, saved }) => {
  const whole: ProfileList = { profiles: [coated, uncoated], selection: null, resolved: null, ...list };
  expect(valueToShow(whole, choice)).toBe(shown);
  expect(selectionToSave(shown, whole.profiles, whole.selection)).toEqual(saved);
});

it('leaves a record without a choice as it is while there is no list', () => {
  expect(selectionToSave(KEEP, [], { gap: 2 } as object)).toEqual({});
  expect(selectionToSave(KEEP, [], gone)).toEqual(gone);
  expect(missingChoice({ profiles: [], selection: gone, resolved: null })).toBe(gone);
});
