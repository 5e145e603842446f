import { UNSEEN } from '../unseen.ts';
import { entityTypeRecord, normalizeEntityType } from './entity-type.ts';

const SPACES = new RegExp(`[\\s\\u0085${UNSEEN}]+`, 'g');
const FULL_WIDTH = /[\uff01-\uff5e\uffe0-\uffe6]/g;
const FULL_WIDTH_SIGNS = '¢£¬¯¦¥₩';
const KEY_SUFFIX = /::(?:split|document|mark)::/;

const TRAILING_MARKS = new Set('。.,、;:!?…');
const CLOSING_OF: ReadonlyMap<string, string> = new Map([
  ['(', ')'],
  ['[', ']'],
  ['{', '}'],
  ['【', '】'],
  ['《', '》'],
  ['〈', '〉'],
  ['「', '」'],
  ['『', '』'],
  ['“', '”'],
  ['‘', '’'],
  ['"', '"'],
  ["'", "'"],
]);

export function removeEntityTextSpaces(text?: string | null): string {
  return (text ?? '').replace(SPACES, '');
}

/** Two texts name the same entity when their identity texts are equal. */
export function normalizeEntityIdentityText(text?: string | null): string {
  return foldFullWidth(removeEntityTextSpaces(text));
}

export function foldFullWidth(text: string): string {
  return text.replace(FULL_WIDTH, (character) => {
    const code = character.charCodeAt(0);
    return code >= 0xffe0 ? FULL_WIDTH_SIGNS[code - 0xffe0] : String.fromCharCode(code - 0xfee0);
  });
}

const CLOSING_MARKS = new Set(CLOSING_OF.values());
const OPENING_OF: ReadonlyMap<string, string> = new Map(
  [...CLOSING_OF].flatMap(([opening, closing]) => (opening === closing ? [] : [[closing, opening]])),
);

/** Without brackets at its ends whose other half stands outside: 阿芝服装店） */
export function withoutUnpairedBrackets(text: string): string {
  const [first, last] = [foldFullWidth(text[0] ?? ''), foldFullWidth(text.at(-1) ?? '')];
  const [opening, closing] = [OPENING_OF.get(last), CLOSING_OF.get(first) ?? ''];
  if (!opening && !OPENING_OF.has(closing)) return text;
  const folded = foldFullWidth(text);
  const countOf = (mark: string) => folded.split(mark).length - 1;
  if (opening && countOf(opening) < countOf(last)) return withoutUnpairedBrackets(text.slice(0, -1));
  const isOpen = OPENING_OF.has(closing) && countOf(closing) < countOf(first);
  return isOpen ? withoutUnpairedBrackets(text.slice(1)) : text;
}

/** Punctuation and brackets that a detector caught with a name don't make it another name. */
function trimOuterMarks(given: string): string {
  const text = withoutUnpairedBrackets(given) || given;
  const end = text.at(-1) ?? '';
  if (!TRAILING_MARKS.has(end) && !CLOSING_MARKS.has(end)) return text;
  const characters = [...text];
  let first = 0;
  let last = characters.length - 1;
  while (last - first >= 2) {
    if (TRAILING_MARKS.has(characters[last])) {
      last--;
    } else if (last - first >= 3 && CLOSING_OF.get(characters[first]) === characters[last]) {
      first++;
      last--;
    } else {
      break;
    }
  }
  return characters.slice(first, last + 1).join('');
}

/** Normalises a key of the form type, ":" and text, which may end in a split or document suffix. */
export function normalizeEntityIdentityKey(key: string): string {
  const colon = key.indexOf(':');
  if (colon < 0) return normalizeEntityIdentityText(key);
  const writtenType = key.slice(0, colon);
  const type = writtenType === 'image' ? 'image' : normalizeEntityType(writtenType);
  const rest = key.slice(colon + 1);
  const suffixStart = rest.search(KEY_SUFFIX);
  const suffix = suffixStart < 0 ? '' : rest.slice(suffixStart);
  return `${type}:${identityTextOfType(type, suffixStart < 0 ? rest : rest.slice(0, suffixStart))}${suffix}`;
}

/** The text part of a key. */
export function identityTextOfType(type: string, text?: string | null): string {
  const identity = normalizeEntityIdentityText(text);
  return entityTypeRecord(type).kind === 'words' ? trimOuterMarks(identity) : identity;
}
