import type { Fields } from './shapes.ts';

/** What changed after the web service had the summary. */
const RESEND_REASONS = ['print_copy', 'outline'] as const;

export type ResendReason = (typeof RESEND_REASONS)[number];
/** "live": a new inspection; "resend": one that could not be sent before. */
export type SendReason = 'live' | 'resend' | ResendReason;

const asResend = (reason: unknown) => RESEND_REASONS.find((known) => known === reason) ?? null;

/** Null where the web service gets the summary for the first time. */
export function resendReasonFor(reason: SendReason, server: Fields | null): ResendReason | null {
  if (!server?.['sent_at']) return null;
  return asResend(reason === 'resend' ? server['resend_pending'] : reason);
}

/** One reason for all requests that came while the summary was on its way. */
export function mergeSendReasons(reasons: readonly SendReason[]): SendReason {
  if (reasons.length === 0 || reasons.includes('live')) return 'live';
  return reasons.findLast((reason) => asResend(reason)) ?? 'resend';
}
