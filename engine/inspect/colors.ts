import type { Finding } from '../../app/shared/intake/inspectCommand.ts';

/** Inks that are no colour of the picture: they tell a machine where to cut, crease or coat, or print below the picture. */
const FINISHING = [
  /cut|die[- _]?line|crease|fold|score|perf|punch|knife|dimension/,
  /foil|varnish|emboss|deboss|laminat|coating|spot[- _]?uv|^uv$|gloss|epoxy/,
  /white|weiss|blanc|underbase/,
  /칼선|도무송|톰슨|재단|오시|접지|미싱|타공|박$|형압|에폭시|코팅|유광|화이트|백색|흰색/,
  /カット|抜き|折り|箔|白|ニス|型/,
];

export const isFinishing = (spot: string) => FINISHING.some((pattern) => pattern.test(spot.toLowerCase()));

export function checkSpots(all: ReadonlySet<string>): Finding[] {
  if (!all.size) return [];
  const excluded = [...all].filter(isFinishing);
  return [{ code: 'spot_colors', level: 'info', spots: [...all].filter((spot) => !isFinishing(spot)), excluded }];
}
