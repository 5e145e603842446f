/**
 * What stands in a text and nobody sees: soft hyphens, joiners, marks of direction, selectors of a glyph. Written for
 * the brackets of a pattern, since most comparisons leave out blanks as well.
 */
export const UNSEEN =
  '\\u00ad\\u034f\\u061c\\u115f\\u1160\\u17b4\\u17b5\\u180b-\\u180f\\u200b-\\u200f\\u202a-\\u202e\\u2060-\\u206f\\u3164\\ufe00-\\ufe0f\\ufeff\\uffa0\\ufff0-\\ufff8';
