// Finds a text that was written down with other white space than the document has.
import type { TextSpan } from './entities/pii-match.ts';

const WHITE_SPACE = /\s/;

interface CollapsedText {
  text: string;
  /** For every character that is left, its place in the whole text. */
  places: number[];
}

function withoutWhiteSpace(text: string): CollapsedText {
  const places: number[] = [];
  let kept = '';
  for (let place = 0; place < text.length; place += 1) {
    const character = text[place];
    if (WHITE_SPACE.test(character)) continue;
    kept += character;
    places.push(place);
  }
  return { text: kept, places };
}

function spanAt({ places }: CollapsedText, first: number, length: number): TextSpan {
  return { start: places[first], end: places[first + length - 1] + 1 };
}

/** The only place of a text; none when it stands in several. */
export function locateIgnoringWhitespace(text: string, needle: string): TextSpan | null {
  const wanted = withoutWhiteSpace(needle).text;
  if (!wanted) return null;
  const collapsed = withoutWhiteSpace(text);
  const first = collapsed.text.indexOf(wanted);
  if (first < 0 || collapsed.text.indexOf(wanted, first + 1) >= 0) return null;
  return spanAt(collapsed, first, wanted.length);
}

/** The first place of a text, as it is written if possible. */
export function locateTextLoosely(text: string, needle: string): TextSpan | null {
  const wanted = withoutWhiteSpace(needle).text;
  if (!wanted) return null;
  const exact = text.indexOf(needle);
  if (exact >= 0) return { start: exact, end: exact + needle.length };
  const collapsed = withoutWhiteSpace(text);
  const first = collapsed.text.indexOf(wanted);
  return first < 0 ? null : spanAt(collapsed, first, wanted.length);
}
