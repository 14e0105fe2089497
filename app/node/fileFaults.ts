const codeOf = (error: unknown) => (error as NodeJS.ErrnoException | null)?.code ?? '';

export const isMissing = (error: unknown) => codeOf(error) === 'ENOENT';

/** Windows moves and replaces no file that somebody has open at that moment; a virus scanner looks at each new one. */
export const isHeld = (error: unknown) => ['EPERM', 'EACCES', 'EBUSY'].includes(codeOf(error));
