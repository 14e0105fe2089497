/** A PDF of forms inside each other: each draws the next one so many times. */
export function nestedForms(depth: number, times = 1): string {
  const form = (content: string, next = 0) =>
    `<</Type/XObject/Subtype/Form/BBox[0 0 9 9]/Resources<<${next ? `/XObject<</X ${next} 0 R>>` : ''}>>/Length ${content.length}>>\nstream\n${content}\nendstream`;
  const objects = [
    '<</Type/Catalog/Pages 2 0 R>>',
    '<</Type/Pages/Count 1/Kids[3 0 R]>>',
    '<</Type/Page/Parent 2 0 R/MediaBox[0 0 9 9]/Contents 4 0 R/Resources<</XObject<</X 5 0 R>>>>>>',
    ...Array.from({ length: depth }, (_, at) => form('/X Do '.repeat(times), at + 5)),
    form('0 0 9 9 re f'),
  ];
  return `%PDF-1.7\n${objects.map((object, at) => `${at + 1} 0 obj\n${object}\nendobj\n`).join('')}trailer\n<</Root 1 0 R>>\n%%EOF`;
}
