/** Shortens a name in its middle to so many UTF-16 units; what stands in `head` and `tail` stays whole. */
export function shortenMiddle(name: string, longest: number, { head, tail }: { head: string; tail: string }): string {
  if (name.length <= longest) return name;
  const start = name.startsWith(head) ? head : '';
  const end = name.endsWith(tail) && name.length >= start.length + tail.length ? tail : '';
  const characters = [...name.slice(start.length, name.length - end.length)];

  const room = Math.max(4, longest - start.length - end.length - 1);
  const front = whatFits(characters, Math.ceil(room / 2)).join('');
  const back = whatFits(characters.toReversed(), room - front.length)
    .toReversed()
    .join('');
  return `${start}${front.replace(/[. ]+$/, '')}…${back.replace(/^[. ]+/, '')}${end}`;
}

function whatFits(characters: readonly string[], room: number): string[] {
  let used = 0;
  const end = characters.findIndex((character) => (used += character.length) > room);
  return characters.slice(0, end < 0 ? undefined : end);
}
