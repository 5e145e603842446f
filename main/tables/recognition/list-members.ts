// ['王建国', '郤青禾', '楼禾'], as programs write lists into a cell: whoever stands there between people is one of them, however seldom
// the surname is. The engine finds those alone whom it knows by their names.
import { placesOf } from '#main/engine/text/span-index.ts';
import { isDictionaryWord } from '#main/entities/dictionary.ts';
import { isFirstName, mayBeAmongPeople } from '#main/entities/fields/field-values.ts';
import { NON_PERSON_NAME_WORDS } from '#main/entities/people/non-person-name-words.ts';
import { isPlausibleShortName, matchSurname } from '#main/entities/people/surnames.ts';
import type { PIIMatch, TextSpan } from '#shared/entities/pii-match.ts';
import { REGIONS } from '#shared/entities/region-names.ts';
import { type RecognitionChunk, spanAround } from './recognition-chunks.ts';
import type { RecognitionSpan } from './recognition-text.ts';
import { tableMatch } from './table-match.ts';

const MAY_LIST = /[、，,；;|/\n].*[、，,；;|/\n]/s;
const MEMBER = /(?<=^|[、，,；;|/\n])[ \t\r[{(]*(["'“‘「]?)([^、，,；;|/\n"'“”‘’「」[\]{}]+)/g;
const FEWEST_PEOPLE = 2;

interface Member extends TextSpan {
  text: string;
  isQuoted: boolean;
}

const membersOf = ({ value, start }: RecognitionSpan): Member[] =>
  [...value.matchAll(MEMBER)].flatMap(({ 0: all, 1: quote, 2: written, index }) => {
    const text = written.trim();
    const from = start + index + all.length - written.trimStart().length;
    return text ? { text, isQuoted: quote !== '', start: from, end: from + text.length } : [];
  });

const hasSurname = (text: string) => matchSurname(text, 'full') !== undefined;

/** Among quoted names 高山 is somebody as well, but not 语文; elsewhere the list may go on with 加班 or 水电. */
const mayBeMember = ({ text, isQuoted }: Member): boolean =>
  isQuoted
    ? (mayBeAmongPeople(text) &&
        !NON_PERSON_NAME_WORDS.has(text) &&
        !REGIONS.has(text) &&
        (hasSurname(text) || !isDictionaryWord(text))) ||
      isFirstName(text)
    : isPlausibleShortName(text) && mayBeAmongPeople(text) && !isDictionaryWord(text);

/** What `findings` leave readable, also the 郤 of 郤青禾. */
export function listMembers({ spans }: RecognitionChunk, findings: readonly PIIMatch[]): PIIMatch[] {
  const names = findings.filter(({ type }) => type === 'name_cn');
  const cells = new Set(names.map(({ position }) => spanAround(spans, position)));
  const [people, taken] = [placesOf(names), placesOf(findings)];
  return [...cells].flatMap((span) => {
    if (span?.target !== 'value' || !MAY_LIST.test(span.value)) return [];
    const members = membersOf(span);
    const found = members.filter((member) => people.overlaps(member)).length;
    if (found < FEWEST_PEOPLE || 3 * found < 2 * members.length) return [];
    return members.flatMap((member) => {
      const isOpen = member.isQuoted ? !people.firstContaining(member) : !taken.overlaps(member);
      return isOpen && mayBeMember(member) ? [tableMatch('name_cn', member.text, member)] : [];
    });
  });
}
