import { messageOf } from '../../shared/errors.ts';
import { answerWithin } from '../../shared/timeLimit.ts';
import type { CredentialStore } from '../index.ts';
import type { Facilities } from './Facilities.ts';

/** Time for the user to unlock the store; start-up must not wait for ever on a prompt nobody sees. */
const ANSWER_LIMIT_MS = 60_000;

// On Linux the library would else fall back to a store that forgets everything at the next boot.
const options = { linux: { store: 'secret-service' } } as const;

/** The system's own credential store; where there is none nothing is kept, least of all in a file. */
export function createCredentialStore(facilities: Facilities): CredentialStore {
  const ask = async <T>(service: string, account: string, question: (entry: Entry) => Promise<T>): Promise<T> => {
    try {
      const { AsyncEntry } = await import('@napi-rs/keyring');
      return await answerWithin(ANSWER_LIMIT_MS, question(new AsyncEntry(service, account, options)));
    } catch (error) {
      throw facilities.unavailable('The credential store', messageOf(error));
    }
  };
  return {
    read: (service, account) => ask(service, account, async (entry) => (await entry.getPassword()) ?? null),
    write: (service, account, secret) => ask(service, account, (entry) => entry.setPassword(secret)),
  };
}

type Entry = import('@napi-rs/keyring').AsyncEntry;
