import * as mupdf from 'mupdf';
import { enlargeStack } from './mupdfWasm.ts'; // Before the library itself.

// What the library finds wrong in a file and mends is no news; what it cannot mend arrives as an exception.
mupdf.setLog({ error: () => undefined, warning: () => undefined });

enlargeStack();

export * from 'mupdf';
