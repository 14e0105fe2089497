/** The operators of a content stream that leave ink. */
export const PAINTS = /^(f|F|f\*|S|s|B|B\*|b|b\*|sh|Do|BI|Tj|TJ|'|")$/;
