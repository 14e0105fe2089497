import type { Finding } from '../../app/shared/intake/inspectCommand.ts';

/** Inks that are no colour of the picture: they tell a machine where to cut, crease or coat, or print below the picture. */
const FINISHING = [
  /cut(?!e)|\bdie\b|die[- _]?line|contour|crease|fold|score|perf(?!ect)|punch|drill|trim|knife|dimension/,
  /foil|varnish|emboss|deboss|laminat|coating|spot[- _]?uv|^uv$|gloss|epoxy|^clear$/,
  /white|wei(ss|ß)|blanc|underbase/,
  /칼선|반칼|완칼|커팅|컷팅|도무송|톰슨|목형|재단|절취|오시|접지|접선|미싱|타공|귀돌이|후가공/,
  /(?<![수호])박($|[ _(-])|^박|형압|엠보|에폭시|코팅|유광|무광|화이트|백색|흰색/,
  /カット|抜き|折り|ミシン|筋押し|スジ|箔|白|ホワイト|ニス|エンボス|型/,
];

export const isFinishing = (spot: string) => FINISHING.some((pattern) => pattern.test(spot.toLowerCase()));

export function checkSpots(all: ReadonlySet<string>): Finding[] {
  if (!all.size) return [];
  const excluded = [...all].filter(isFinishing);
  return [{ code: 'spot_colors', level: 'info', spots: [...all].filter((spot) => !isFinishing(spot)), excluded }];
}
