/*
 * Puts into words which annotations and form fields a file has, from counts that arrive untyped.
 */
import { t } from '../../../../i18nRenderer.ts';
import { countIn } from './numbers.ts';

/** In the order in which they are named; whatever else there is comes last, together. */
const ANNOT_KINDS = [
  'Stamp',
  'Ink',
  'FreeText',
  'Square',
  'Circle',
  'Line',
  'Polygon',
  'PolyLine',
  'Highlight',
  'Underline',
  'StrikeOut',
  'Squiggly',
  'Text',
  'Caret',
  'FileAttachment',
] as const;
/**
 * Form fields are counted apart, so they are taken out of both the list of kinds and the total.
 */
const FORM_FIELD = 'Widget';

/** "82 annotations (stamp 7·handwriting 75) and 2 form fields" */
export function annotsWhat({ kinds, count }: Readonly<Record<string, unknown>>): string {
  const counts = new Map(Object.entries(kinds ?? {}).map(([kind, number]) => [kind, countIn(number)]));
  const fields = counts.get(FORM_FIELD) ?? 0;
  const others = [...counts].filter(([kind]) => kind !== FORM_FIELD && !ANNOT_KINDS.some((known) => known === kind));
  // Has to come after the unknown kinds are collected, since it writes into the same map. Redact 1
  // and Sound 1 become "other 2".
  counts.set(
    'other',
    others.reduce((sum, [, number]) => sum + number, 0),
  );
  const named = ([...ANNOT_KINDS, 'other'] as const).filter((kind) => counts.get(kind));
  const list = named.map((kind) => `${t(`impose.annotKind.${kind}`)} ${counts.get(kind)}`).join('·');

  // The total includes the form fields: 84 with 2 fields leaves 82. The floor of 0 covers a total
  // smaller than the number of fields.
  const annotations = Math.max(0, countIn(count) - fields);
  // Zero annotations make this 0, not a text, so the last line can fall back to the form fields
  // alone or to an empty string.
  const a =
    annotations && t(list ? 'impose.annots.withKinds' : 'impose.annots.count', { count: annotations, kinds: list });
  const b = fields && t('impose.annots.widgets', { count: fields });
  return a && b ? t('impose.annots.and', { a, b }) : a || b || '';
}
