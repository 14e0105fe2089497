import type { PeerMessage } from '../../shared/mediator/events.ts';

/** A message as it came over a link, which may be text. What is no record is handed on as it is. */
export function messageFrom(received: unknown): PeerMessage {
  const message = typeof received === 'string' ? parsed(received) : received;
  return typeof message === 'object' && message !== null
    ? (message as PeerMessage)
    : { type: 'raw', payload: received };
}

function parsed(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return null;
  }
}
