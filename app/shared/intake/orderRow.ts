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
  const row = record(value);
  return {
    submit_id: text(row['submit_id']),
    client_label: text(row['client_label']),
    submitted_at: text(row['submitted_at']),
    order_name: text(row['order_name']),
    order_tel4: text(row['order_tel4']),
    order_product_label: text(row['order_product_label']),
    ...reacceptFields(row, Number.POSITIVE_INFINITY),
  };
}

/** A row that came from a page, with every field cut to a length that no honest row exceeds. */
export function sanitizeIntakeRow(value: unknown): IntakeRowRef {
  const row = intakeRow(value);
  return {
    submit_id: row.submit_id.slice(0, LONGEST_FIELD),
    client_label: row.client_label.slice(0, LONGEST_FIELD),
    submitted_at: row.submitted_at.slice(0, LONGEST_FIELD),
    order_name: row.order_name.slice(0, LONGEST_FIELD),
    order_tel4: row.order_tel4.slice(0, LONGEST_FIELD),
    order_product_label: row.order_product_label.slice(0, LONGEST_FIELD),
    ...reacceptFields(row),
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
