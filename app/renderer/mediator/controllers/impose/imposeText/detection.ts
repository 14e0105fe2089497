/*
 * Explains how the page size of a book was found and whether its pages differ. Two sources meet in
 * detectText: the engine's detection with its reason and groups, and the visible sizes of the
 * laid-out pages, which are grouped here. Mixed visible sizes replace the headline, and several
 * detected groups replace the detail; otherwise both come from the reason. The grouping is
 * exported by itself and gives its result in a fixed order.
 */
import { sameSize } from '../../../../../shared/impose/bookSizes.ts';
import type { Extent, ImposeDetect, ImposeLayout } from '../../../../../shared/impose/imposeCommand.ts';
import { type KeyPart, t } from '../../../../i18nRenderer.ts';
import { mm, sizeText } from './numbers.ts';
import { namedSize, standardName } from './sizes.ts';
import type { Wording } from './warnings.ts';

/** The pages of scanned books are cut by hand. */
const MIXED_LINK_MM = 1.5;
/**
 * Further groups are only counted: five groups show three and "2 more".
 */
const SHOWN_GROUPS = 3;

type Text = KeyPart<'impose.reason.'>;
type Pages = ImposeLayout['pages'] | undefined;

export interface SizeGroup extends Extent {
  /** How many pages are of about this size, */
  count: number;
  /** and which is the first of them. */
  first: number;
}

/** What the card on the page size says: what was found, and why. */
export function detectText(detect: Partial<ImposeDetect> | null | undefined, pages?: Pages): Wording {
  const { reason, base, groups = [], scan } = detect ?? {};
  // Both are needed for a sentence; a detection that is missing or half filled gives a dash.
  if (!reason || !base) return { head: '—', detail: '' };
  // The scan flag of the reason wins over that of the whole detection, even when it is false.
  const { head, detail } = reasonText(reason, reason.scan ?? scan ?? false);
  return {
    head: mixedSizesText(pages) ?? head,
    detail: groups.length > 1 ? [groupsText(groups), ...baseText(base, groups)].join(' ') : detail,
  };
}

/** The sizes of a book whose pages differ; null when they are alike. */
export function mixedSizesText(pages: Pages): string | null {
  const groups = visibleSizeGroups(pages);
  if (groups.length < 2) return null;
  const items = groups
    .slice(0, SHOWN_GROUPS)
    .map(({ w, h, count }) => t('impose.reason.mixedVisibleItem', { size: sizeText(w, h), count }));
  const more = groups.length - SHOWN_GROUPS;
  const list = items.join(', ') + (more > 0 ? t('impose.reason.mixedVisibleMore', { count: more }) : '');
  return t('impose.reason.mixedVisible', { list });
}

/** Largest group first. Sizes that differ little belong together, also by way of one between them. */
export function visibleSizeGroups(pages: Pages): SizeGroup[] {
  // Pages whose sizes read the same are counted together first, so the comparison below runs over
  // distinct sizes and not over every page.
  const sizes = new Map<string, SizeGroup>();
  for (const { index, visible_w: w, visible_h: h } of pages ?? []) {
    // Written as a negation so that NaN and undefined are dropped as well as zero and negative
    // sizes.
    if (!(w > 0 && h > 0)) continue;
    const key = sizeText(w, h);
    const size = sizes.get(key) ?? { w, h, count: 0, first: index };
    sizes.set(key, { ...size, count: size.count + 1 });
  }

  // Each size joins all groups it is near to and merges them into one. 219.8 and 221.8 are 2 mm
  // apart, over the limit of 1.5, but 220.8 lies within 1 mm of both, so all three end up
  // together.
  let groups: SizeGroup[][] = [];
  for (const size of sizes.values()) {
    const near = groups.filter((group) => group.some((other) => isNear(size, other)));
    groups = [...groups.filter((group) => !near.includes(group)), [...near.flat(), size]];
  }
  // A group takes the size of its most frequent member, not an average, but the page count and the
  // earliest page of all its members.
  return groups
    .map((group) => ({
      ...group.sort(largestFirst)[0]!,
      count: group.reduce((sum, { count }) => sum + count, 0),
      first: Math.min(...group.map(({ first }) => first)),
    }))
    .sort(largestFirst);
}

/**
 * Equal counts are settled by the earlier page, so the order does not depend on how the groups
 * were merged.
 */
const largestFirst = (one: SizeGroup, other: SizeGroup) => other.count - one.count || one.first - other.first;

const isNear = (one: Extent, other: Extent) =>
  Math.abs(one.w - other.w) <= MIXED_LINK_MM && Math.abs(one.h - other.h) <= MIXED_LINK_MM;

const groupName = (group: Extent) => standardName(group) || sizeText(group.w, group.h);

function groupsText(groups: ImposeDetect['groups']): string {
  const list = groups.map((group) => `${groupName(group)} ${group.pages.length}`);
  const total = groups.reduce((sum, { pages }) => sum + pages.length, 0);
  return t('impose.reason.mixed', { total, list: list.join(' · ') });
}

/** Nothing where the cells are the preset's: no page may be of their size. */
function baseText(base: Extent, groups: ImposeDetect['groups']): string[] {
  // The base counts as the most common size only if a group has it.
  const isOfPages = groups.some((group) => sameSize(group, base));
  return isOfPages ? [t('impose.reason.mixedBase', { base: groupName(base) })] : [];
}

function reasonText(reason: ImposeDetect['reason'], isScan: boolean): Wording {
  // Without a trim size the visible one is used for both.
  const { code, visible, trim = visible, bleed = 0, choice, scale, mismatch } = reason;
  // The trailing space belongs to the label, so a page without a named size leaves no gap in the
  // sentence.
  const label = ([w, h]: ImposeDetect['reason']['visible']) =>
    reason.size ? `${namedSize(reason.size, { w, h })} ` : '';
  const [[vw, vh], [w, h]] = [visible, trim].map((size) => size.map(mm)) as [string[], string[]];
  // A scale that is missing or 0 is shown as 100%; 0.7048 becomes 70.5.
  const how = t(`impose.reason.how.${choice ?? 'none'}`, { w, h, pct: mm((scale || 1) * 100) });
  const values = { vw, vh, w, h, b: mm(bleed), size: label(trim), how };
  // What is passed as more replaces the common values of the same name, as the bleed and size do
  // below.
  const say = (key: Text, detail: Text, more: object = {}) => ({
    head: t(`impose.reason.${key}`, { ...values, ...more }),
    detail: t(`impose.reason.${detail}`),
  });

  switch (code) {
    case 'trimbox':
      return say('trimbox', 'trimboxDetail', { bleed: bleed > 0 ? t('impose.reason.plusBleed', values) : '' });
    case 'standard':
      // For a scan the name is put with the visible size, since no trim is claimed for it.
      return isScan
        ? say('scanStandard', 'scanStandardDetail', { size: label(visible) })
        : say('standard', 'standardDetail');
    case 'preset_size':
    case 'standard_bleed':
      return say(code, `${code}Detail`);
    case 'preset':
      return say(mismatch ? 'presetMismatch' : 'preset', 'presetDetail');
    // Also catches codes not listed above. The keys are put together from parts: a scan with a
    // choice looks up fallbackScanChosenDetail.
    default: {
      const key = isScan ? 'fallbackScan' : 'fallback';
      return say(key, `${key}${choice ? 'Chosen' : ''}Detail`);
    }
  }
}
