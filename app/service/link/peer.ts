import type { Socket } from 'socket.io-client';
import type { PeerMessage } from '../../shared/mediator/events.ts';

/**
 * Gives up a connection in whatever state it is. The client library alone closes no line on which nobody has answered:
 * a silent peer would cost one with every attempt.
 */
export function hangUp(socket: Socket): void {
  socket.off().close();
  abandonAttempt(socket);
}

/** The library goes on to its next attempt. */
export function abandonAttempt(socket: Socket): void {
  socket.io.engine?.transport?.close();
}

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
