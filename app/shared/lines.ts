/** What a readable text stream of Node.js offers for this. */
interface TextSource {
  setEncoding(encoding: 'utf8'): unknown;
  on(event: 'data', listener: (chunk: string) => void): unknown;
  on(event: 'end', listener: () => void): unknown;
}

/**
 * Hands on a stream line by line. Only line feeds end a line: the usual line readers also cut at the
 * Unicode separators, which may stand inside a file name.
 */
export function readLines(source: TextSource, onLine: (line: string) => void, onEnd?: () => void): void {
  let begun = '';
  const take = (line: string) => onLine(line.endsWith('\r') ? line.slice(0, -1) : line);
  source.setEncoding('utf8');
  source.on('data', (chunk) => {
    const lines = chunk.split('\n');
    lines[0] = begun + lines[0];
    begun = lines.pop() ?? '';
    for (const line of lines) take(line);
  });
  source.on('end', () => {
    if (begun) take(begun);
    onEnd?.();
  });
}
