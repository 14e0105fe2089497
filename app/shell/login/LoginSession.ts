import { rm, writeFile } from 'node:fs/promises';
import { replaceFile } from '../../node/files.ts';
import { readTextNow } from '../../node/filesNow.ts';
import { authLog } from '../../service/link/authLog.ts';
import type { UserRecord } from '../../shared/channels/index.ts';
import { isLoggedInUser } from '../../shared/intake/directIntake.ts';
import { SerialQueue } from '../../shared/serial.ts';

export interface AuthSession {
  /** The empty text when unknown. */
  companyId: string;
  qkId: string | null;
  user: UserRecord;
  /** ms since 1970 */
  savedAt: number;
}

/** Who is logged in. The session outlives a restart in a file that is read on first need. */
export class LoginSession {
  /** Nothing before the file was read, null when nobody is logged in. */
  #session: AuthSession | null | undefined;
  readonly #writes = new SerialQueue();

  constructor(private readonly file: string) {}

  get current(): AuthSession | null {
    if (this.#session === undefined) this.#session = readSession(this.file);
    return this.#session;
  }

  get isLoggedIn(): boolean {
    return isLoggedInUser(this.current?.user);
  }

  /** Answers whether the session will outlive this run. */
  remember(session: AuthSession): Promise<boolean> {
    this.#session = session;
    return this.#writes.run(() => saveSession(this.file, session));
  }

  forget(): Promise<void> {
    this.#session = null;
    return this.#writes.run(() => rm(this.file, { force: true }));
  }
}

function readSession(file: string): AuthSession | null {
  try {
    const session = JSON.parse(readTextNow(file) ?? 'null') as AuthSession | null;
    return session?.user ? session : null;
  } catch {
    return null; // A missing or damaged file means that nobody is logged in.
  }
}

async function saveSession(file: string, session: AuthSession): Promise<boolean> {
  const text = JSON.stringify(session, null, 2);
  try {
    await replaceFile(file, text).catch((error: NodeJS.ErrnoException) => {
      if (error.syscall !== 'rename') throw error;
      // A virus scanner that holds the old file blocks the exchange, but rarely the writing.
      authLog('session_rename_fail', { code: error.code });
      return writeFile(file, text);
    });
    return true;
  } catch (error) {
    authLog('session_save_fail', { code: (error as NodeJS.ErrnoException).code });
    return false;
  }
}
