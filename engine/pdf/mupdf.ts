import './mupdfWasm.ts'; // Before the library itself, which takes its compiled code from there.

import * as mupdf from 'mupdf';
import { enlargeStack } from './mupdfWasm.ts';

// What the library finds wrong in a file and mends is no news; what it cannot mend arrives as an exception.
mupdf.setLog({ error: () => undefined, warning: () => undefined });

enlargeStack();

export * from 'mupdf';
