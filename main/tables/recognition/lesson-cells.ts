// 标志设计⏎林晓舟⏎A204⏎视觉传达20306[25人]⏎[1-9周][3-4节]: a cell of a timetable names who teaches, and neither the course nor the
// class is somebody or a firm.
import { spansOverlap } from '#main/engine/text/span-index.ts';
import { isDictionaryWord } from '#main/entities/dictionary.ts';
import { isForcedFinding } from '#main/entities/matches/sure-finding.ts';
import { isForeignName } from '#main/entities/people/transliterated-names.ts';
import { hasOrgSuffix } from '#shared/entities/org-suffix.ts';
import type { PIIMatch, TextSpan } from '#shared/entities/pii-match.ts';
import { isWantedByUser } from '#shared/user-rules/forced-finding.ts';
import { type RecognitionChunk, spanAround } from './recognition-chunks.ts';
import type { RecognitionSpan } from './recognition-text.ts';
import { isPersonsName } from './sheet-structure.ts';
import { tableMatch } from './table-match.ts';

/**
 * matchAll throws without the g; WEEKS and CLASS go without it, since test() would then remember
 * where it stopped.
 */
const LINE = /[^\r\n]+/g;
/**
 * [1-9周] matches by 9周] and [3-4节] by 4节]; a bare 1-9周 without its bracket does not.
 */
const WEEKS = /\d周[\]）)]|[单双]周|\d节[\]）)]/;
/** 视觉传达20306[25人] */
const CLASS = /\d+人[\]）)]|\p{Script=Han}\d{4,}/u;
const FEWEST_LINES = 3;

interface Lesson {
  teachers: PIIMatch[];
  /**
   * Lines of courses and classes, placed in the chunk's text as findings are.
   */
  others: TextSpan[];
}

/** The findings with all who teach, and without what is taken for a name beside them. */
export function inLessons({ spans }: RecognitionChunk, findings: readonly PIIMatch[]): PIIMatch[] {
  const lessons = new Map(
    spans.filter(({ value }) => WEEKS.test(value)).map((span) => [span, lessonIn(span)] as const),
  );
  if (lessons.size === 0) return [...findings];
  const isOther = (match: PIIMatch) => {
    // Of a duty roster the first line names somebody, too.
    if (
      match.type === 'name_cn'
        ? isSomebody(match.original) || isForeignName(match.original)
        : hasOrgSuffix(match.original)
    )
      return false;
    // The keys are the span objects themselves, not their cells. Where no span is around the
    // match, the lookup gives undefined and the finding stays.
    const lesson = lessons.get(spanAround(spans, match.position) as RecognitionSpan);
    return lesson?.others.some((line) => spansOverlap(line, match.position));
  };
  const left = findings.filter(
    (match) =>
      !['name_cn', 'org_name'].includes(match.type) ||
      isWantedByUser(match) ||
      isForcedFinding(match) ||
      !isOther(match),
  );
  const teachers = [...lessons.values()].flatMap((lesson) => lesson.teachers);
  // Teachers are compared with what is left, not with all findings: one dropped for touching the
  // course line must not keep out the teacher it also covered. They come last, not in order of
  // position.
  return [
    ...left,
    ...teachers.filter(({ position }) => !left.some((match) => spansOverlap(match.position, position))),
  ];
}

function lessonIn({ value, start: from }: RecognitionSpan): Lesson {
  const lines = [...value.matchAll(LINE)].filter(([line]) => line.trim());
  // Blank lines are gone by now, so the line before is the last with text. One cell may hold
  // several lessons: after [1-9周][3-4节] the next course begins.
  const isFirst = (index: number) => index === 0 || WEEKS.test(lines[index - 1][0]);
  const people = lines.filter(([line], index) => !isFirst(index) && isSomebody(line.trim()));
  // Else the first line may name whoever teaches.
  if (lines.length < FEWEST_LINES || people.length === 0) return { teachers: [], others: [] };
  const placeOf = ({ 0: line, index }: RegExpExecArray) => ({
    start: from + index,
    end: from + index + line.length,
  });
  // In the example above, 林晓舟 teaches, 标志设计 is other as the first line and 视觉传达20306[25人] by
  // CLASS; A204 is in neither list. Lines keep their outer spaces, so that text and position agree
  // in length.
  return {
    teachers: people.map((line) => tableMatch('name_cn', line[0], placeOf(line))),
    others: lines.filter(([line], index) => isFirst(index) || CLASS.test(line)).map(placeOf),
  };
}

const isSomebody = (text: string): boolean => isPersonsName(text) && !isDictionaryWord(text);
