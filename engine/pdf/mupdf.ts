import './mupdfWasm.ts'; // Before the library itself.
import * as mupdf from 'mupdf';

// What the library finds wrong in a file and mends is no news; what it cannot mend arrives as an exception.
mupdf.setLog({ error: () => undefined, warning: () => undefined });

export * from 'mupdf';
