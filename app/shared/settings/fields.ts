import type { TextKey } from '../i18n/i18n.ts';

/** One setting: its value where none is stored, and how a record and a form are read. */
export interface Field<T> {
  readonly default: T;
  /** The value in a record; the default for what is missing or makes no sense. */
  read(stored: unknown): T;
  /** The value of what the form's field holds. */
  parse(typed: FieldContent): T;
  /** A record may hold less; this is what counts then. */
  readonly least?: T;
  /** None: the settings window draws it by itself. */
  readonly control?: Control;
}

/** What a field of a form holds: the text that the user typed or chose, or whether a box is ticked. */
export type FieldContent = string | boolean;

export interface Control {
  /** The settings window names the places in which it draws such fields, one below the other. */
  readonly place: string;
  readonly label: TextKey;
  readonly unit?: string;
  readonly min?: string;
  readonly step?: string;
  readonly choices?: Readonly<Record<string, TextKey>>;
}

// biome-ignore lint/suspicious/noExplicitAny: a table holds fields of all types.
export type Fields = Readonly<Record<string, Field<any>>>;
export type ValuesOf<Table extends Fields> = {
  -readonly [Name in keyof Table]: Table[Name] extends Field<infer T> ? T : never;
};
/** What the table's fields hold in a form. */
export type FormOf<Table extends Fields> = {
  -readonly [Name in keyof Table]: Table[Name] extends Field<boolean> ? boolean : string;
};

interface NumberOptions {
  readonly whole?: boolean;
  /** 0 stands for the default when it is typed, or also when it is stored. */
  readonly noZero?: 'typed' | 'ever';
  readonly control?: Control;
}

export interface MeasureOptions {
  readonly emptied?: number;
  readonly least?: number;
  readonly control?: Control;
}

/** A length or count; none is below 0. */
export function number(otherwise: number, { whole = false, noZero, control }: NumberOptions = {}): Field<number> {
  const sound = (value: number, takesZero: boolean) => {
    const given = whole ? Math.floor(value) : value;
    return given > 0 || (given === 0 && takesZero) ? given : otherwise;
  };
  return {
    default: otherwise,
    read: (stored) => sound(typeof stored === 'number' ? stored : Number.parseFloat(String(stored)), noZero !== 'ever'),
    parse: (typed) => sound(Number.parseFloat(String(typed)), noZero === undefined),
    ...(control && { control }),
  };
}

/** A length that is kept as it is typed, also below 0; an empty field or 0 stands for `emptied`. */
export function measure(usual: number, { emptied = usual, least, control }: MeasureOptions = {}): Field<number> {
  return {
    default: usual,
    read: (stored) => {
      const value = typeof stored === 'number' ? stored : Number.parseFloat(String(stored));
      return Number.isNaN(value) ? usual : value;
    },
    parse: (typed) => Number.parseFloat(String(typed)) || emptied,
    ...(least !== undefined && { least }),
    ...(control && { control }),
  };
}

/** What every save of this version writes; an older record may say something else. */
export function always(value: number): Field<number>;
export function always(value: boolean): Field<boolean>;
export function always(value: unknown): Field<unknown> {
  return {
    default: value,
    read: (stored) => (typeof stored === typeof value ? stored : value),
    parse: () => value,
  };
}

/** A switch that is on, or off, unless the record says the opposite. */
export function flag(otherwise: boolean, control?: Control): Field<boolean> {
  return {
    default: otherwise,
    read: (stored) => (otherwise ? stored !== false : stored === true),
    parse: Boolean,
    ...(control && { control }),
  };
}

/** A name without blanks around it; empty, it is the usual one. */
export function text(otherwise: string, control?: Control): Field<string> {
  return {
    default: otherwise,
    read: (stored) => (typeof stored === 'string' && stored) || otherwise,
    parse: (typed) => String(typed).trim() || otherwise,
    ...(control && { control }),
  };
}

/** The path of a folder. Windows copies paths with quotes around them. */
export function folder(): Field<string> {
  const clean = (given: unknown) =>
    String(given ?? '')
      .trim()
      .replace(/^"(.*)"$/, '$1')
      .trim();
  return { default: '', read: clean, parse: clean };
}

export function choice<Value extends string>(
  values: readonly Value[],
  otherwise: NoInfer<Value>,
  control?: Control,
): Field<Value> {
  const known = (value: unknown) => values.find((each) => each === value) ?? otherwise;
  return { default: otherwise, read: known, parse: known, ...(control && { control }) };
}

/** Every setting of a table, as a record has it. */
export function valuesOf<Table extends Fields>(table: Table, record: object | null | undefined): ValuesOf<Table> {
  const stored = (record ?? {}) as Readonly<Record<string, unknown>>;
  return mapped(table, (field, name) => field.read(stored[name])) as ValuesOf<Table>;
}

/** The same, as the work goes by it. */
export function valuesInUse<Table extends Fields>(table: Table, record: object | null | undefined): ValuesOf<Table> {
  const values: Readonly<Record<string, unknown>> = valuesOf(table, record);
  return mapped(table, ({ least }, name) => {
    return typeof least === 'number' ? Math.max(least, values[name] as number) : values[name];
  }) as ValuesOf<Table>;
}

export function parsedForm<Table extends Fields>(table: Table, form: FormOf<Table>): ValuesOf<Table> {
  return mapped(table, (field, name) => field.parse(form[name] as FieldContent)) as ValuesOf<Table>;
}

/** What the form's fields show for a record. */
export function formContent<Table extends Fields>(table: Table, record: object | null | undefined): FormOf<Table> {
  const values = valuesOf(table, record);
  return mapped(table, (_field, name) => {
    const value: unknown = values[name];
    return typeof value === 'boolean' ? value : String(value);
  }) as FormOf<Table>;
}

/**
 * The same, without what the record doesn't hold: those fields keep what they show. The fields in `always` follow the
 * record even then, and show their default.
 */
export function storedContent<Table extends Fields>(
  table: Table,
  record: object | null | undefined,
  always: readonly (keyof Table)[],
): Partial<FormOf<Table>> {
  const stored = (record ?? {}) as Readonly<Record<string, unknown>>;
  const isShown = ([name]: [string, unknown]) => always.includes(name) || (stored[name] ?? '') !== '';
  return Object.fromEntries(Object.entries(formContent(table, record)).filter(isShown)) as Partial<FormOf<Table>>;
}

function mapped<Table extends Fields>(table: Table, map: (field: Field<unknown>, name: string) => unknown): object {
  return Object.fromEntries(Object.entries(table).map(([name, field]) => [name, map(field, name)]));
}
