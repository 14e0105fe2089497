/*
 * Cuts an assembled payload in place until its JSON fits the size limit. The steps run in a fixed
 * order, and the size is measured again after each, so later lists stay whole when an earlier cut
 * was enough. Cut lists mostly leave a count or total behind.
 */
import { type Fields, fields, list } from './shapes.ts';

type Changing = Record<string, unknown>;

/** The web service takes 64 KB. */
const MAX_BODY_BYTES = 60 * 1024;
const SHORT = 20;

/** Leaves out the bulkiest lists, one after another, until the summary is small enough. */
export function shrink(payload: Changing): void {
  // Measures bytes, not characters, since names outside ASCII take several bytes each in UTF-8.
  const isTooLong = () => Buffer.byteLength(JSON.stringify(payload)) > MAX_BODY_BYTES;
  if (!isTooLong()) return;
  const findings = list((payload['result'] as Fields | undefined)?.['findings']) as readonly Changing[];
  const steps = [
    () => delete (fields(payload['fontfix']) as Changing | null)?.['fonts'],
    () => findings.forEach(countFonts),
    () => findings.forEach(cutSpots),
    () => cutConversions(fields(payload['spot2cmyk']) as Changing | null),
    () => findings.forEach(cutPages),
  ];
  for (const step of steps) {
    step();
    if (!isTooLong()) break;
  }
  payload['shrunk'] = true;
}

function countFonts(finding: Changing): void {
  for (const key of ['fonts', 'ocr_fonts']) {
    const fonts = finding[key];
    if (!Array.isArray(fonts)) continue;
    delete finding[key];
    finding[`${key}_count`] = fonts.length;
  }
}

function cutSpots(finding: Changing): void {
  for (const key of ['spots', 'excluded']) {
    const names = list(finding[key]);
    // With 35 names, the first 20 stay and the total says 35; a list of 20 or fewer is untouched.
    if (names.length > SHORT) Object.assign(finding, { [key]: names.slice(0, SHORT), [`${key}_total`]: names.length });
  }
}

function cutConversions(spots: Changing | null): void {
  if (!spots) return;
  for (const key of ['converted', 'excluded', 'skipped']) spots[key] = list(spots[key]).slice(0, SHORT);
}

function cutPages(finding: Changing): void {
  for (const key of ['pages', 'image_pages', 'sample_pages', 'widget_pages']) {
    const pages = list(finding[key]);
    if (pages.length <= SHORT) continue;
    // A list that was already cut when it was built brings its true total along: 200 pages kept of
    // 350 become 20 with total 350, not 200.
    const total = finding[`${key}_total`] ?? pages.length;
    Object.assign(finding, { [key]: pages.slice(0, SHORT), [`${key}_truncated`]: true, [`${key}_total`]: total });
  }
}
