/** What begins so goes on from the line above it. */
export const CONTINUED = '    ';

export const NOT_IN_COPY = ' — 보정본에 넣지 못함';
