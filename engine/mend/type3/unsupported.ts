import { FixFailure } from '../../rewrite/FixFailure.ts';

/** Why letters that are drawings cannot become plain drawings; the shop's report has words for each. */
type Type3Obstacle = 'clip_mode' | 'glyph_resources' | 'unknown_position' | 'form_state';

export const unsupported = (why: Type3Obstacle) => new FixFailure('unsupported', '지원하지 않는 구조', { why });
