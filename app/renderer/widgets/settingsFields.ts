import type { Control, Fields, FormOf } from '../../shared/settings/fields.ts';
import { t } from '../i18nRenderer.ts';
import { checkBox, numberField, row, selectField, stack, textField } from './form.ts';
import type { FieldIds } from './formValues.ts';
import type { Markup } from './markup.ts';

/** Where the fields of a table stand in the page: `gap` with the prefix `stg` in `stgGap`, unless `others` names it. */
export function fieldIds<Table extends Fields>(
  table: Table,
  prefix: string,
  others: { readonly [Name in keyof Table]?: string } = {},
): FieldIds<FormOf<Table>> {
  const ids = Object.keys(table).map((name) => [name, others[name] ?? prefix + name[0]!.toUpperCase() + name.slice(1)]);
  return Object.fromEntries(ids) as FieldIds<FormOf<Table>>;
}

/** The rows of all fields that belong to a place of the window; boxes to tick share one row. */
export function fieldsAt<Table extends Fields>(place: string, table: Table, ids: FieldIds<FormOf<Table>>): Markup[] {
  const rows: Markup[] = [];
  const boxes: Markup[] = [];
  for (const [name, { control, default: usual }] of Object.entries(table)) {
    if (control?.place !== place) continue;
    const id: string = ids[name as keyof Table];
    if (typeof usual === 'boolean') boxes.push(checkBox(id, t(control.label)));
    else rows.push(row(t(control.label), fieldOf(id, control, usual), id));
  }
  return boxes.length > 0 ? [...rows, row('', stack(...boxes))] : rows;
}

function fieldOf(id: string, { choices, unit, min, step }: Control, usual: unknown): Markup {
  if (choices)
    return selectField(
      id,
      Object.entries(choices).map(([value, label]) => ({ value, label: t(label) })),
    );
  if (typeof usual !== 'number') return textField(id, { value: String(usual) });
  const value = String(usual);
  return numberField(id, { value, ...(unit && { unit }), ...(min && { min }), ...(step && { step }) });
}
