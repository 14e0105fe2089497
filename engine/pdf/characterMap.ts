/**
 * Tells readers what the codes of a text stand for, for searching and copying; each has so many bytes. The library's
 * own map takes a rare twin where several characters share a glyph, and a wrong one above U+FFFF.
 */
export function characterMap(characters: Iterable<readonly [code: number, text: string]>, size: 1 | 2): string {
  const inHex = (value: number, bytes = 2) => value.toString(16).padStart(2 * bytes, '0');
  const entries = Array.from(characters, ([code, character]) => {
    const text = Array.from({ length: character.length }, (_, at) => inHex(character.charCodeAt(at))).join('');
    return `1 beginbfchar <${inHex(code, size)}> <${text}> endbfchar\n`;
  });
  return `/CIDInit /ProcSet findresource begin
12 dict begin
begincmap
/CIDSystemInfo << /Registry (Adobe) /Ordering (UCS) /Supplement 0 >> def
/CMapName /Adobe-Identity-UCS def
/CMapType 2 def
1 begincodespacerange <${inHex(0, size)}> <${'ff'.repeat(size)}> endcodespacerange
${entries.join('')}endcmap
CMapName currentdict /CMap defineresource pop
end
end`;
}
