/** One submission of a customer, as the manager page, the window and the intake service name it to each other. */
export interface IntakeRowRef extends ReacceptFields {
  submit_id: string;
  client_label: string;
  submitted_at: string;
  order_name: string;
  order_tel4: string;
  order_product_label: string;
}

/** Present only on a submission that the shop asked the customer to send again. */
export interface ReacceptFields {
  reaccept_notice_id?: string;
  reaccept_requested_at?: string;
  reaccept_base_submit_id?: string;
  reaccept_base_submitted_at?: string;
}

const REACCEPT_FIELDS = [
  'reaccept_notice_id',
  'reaccept_requested_at',
  'reaccept_base_submit_id',
  'reaccept_base_submitted_at',
] as const;

const LONGEST_FIELD = 200;
const LONGEST_REACCEPT_FIELD = 64;

/** The row with nothing but its own fields, each as text. */
export function intakeRow(value: unknown): IntakeRowRef {
  return cutRow(value, Number.POSITIVE_INFINITY, Number.POSITIVE_INFINITY);
}

/** A row that came from a page, with every field cut to a length that no honest row exceeds. */
export function sanitizeIntakeRow(value: unknown): IntakeRowRef {
  return cutRow(value, LONGEST_FIELD, LONGEST_REACCEPT_FIELD);
}

function cutRow(value: unknown, longest: number, longestReaccept: number): IntakeRowRef {
  const row = record(value);
  const field = (name: keyof IntakeRowRef) => text(row[name]).slice(0, longest);
  return {
    submit_id: field('submit_id'),
    client_label: field('client_label'),
    submitted_at: field('submitted_at'),
    order_name: field('order_name'),
    order_tel4: field('order_tel4'),
    order_product_label: field('order_product_label'),
    ...reacceptFields(row, longestReaccept),
  };
}

/** The re-acceptance fields that are set, as text. */
export function reacceptFields(value: unknown, longest = LONGEST_REACCEPT_FIELD): ReacceptFields {
  const row = record(value);
  const fields: ReacceptFields = {};
  for (const name of REACCEPT_FIELDS) {
    const field = text(row[name]);
    if (field !== '') fields[name] = field.slice(0, longest);
  }
  return fields;
}

function record(value: unknown): Readonly<Record<string, unknown>> {
  return typeof value === 'object' && value !== null ? (value as Record<string, unknown>) : {};
}

function text(value: unknown): string {
  return String(value ?? '');
}
