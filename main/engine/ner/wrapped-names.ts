// Names in which a line ends. Of 经传唤荆楚⏎阳到派出所 the model sees 荆楚 and would leave the rest readable. It therefore reads
// the ends of such lines once more, without the line end.
import { contains, MatchList } from '#main/entities/matches/match-list.ts';
import { matchSurname } from '#main/entities/people/surnames.ts';
import type { PIIMatch, TextSpan } from '#shared/entities/pii-match.ts';
import { type NerReading, runNerDirectPass, startNerReading } from './ner-direct.ts';

/** Behind 一、 the next paragraph begins. */
const LINE_END =
  /(?<=[\u4e00-\u9fa5·•．])[ \t\u3000]{0,8}\r?\n(\n?)[ \t\u3000]{0,8}(?=[\u4e00-\u9fa5])(?![一二三四五六七八九十]{1,3}[、.．])/g;
/** Shorter lines are those of a list, with a name in each. */
const FULL_LINE = 14;
const BEFORE = 24;
const AFTER = 12;

const NEARLY = 0.8;

const widthOf = (line: string): number => line.length + (line.match(/[\u2e80-\uffee]/g)?.length ?? 0);

const LINES = /([^\n]+)(\n*)/g;
const GOES_ON = /[\u4e00-\u9fa5，、]$/;
const LEAST_CUT_SENTENCES = 5;

/**
 * Whether paragraphs are but the lines of a page, as some converters write them: most that are as wide as the page end
 * within a sentence. Anywhere else the end of a paragraph parts people.
 */
function hasLinesForParagraphs(text: string): boolean {
  const lines = [...text.matchAll(LINES)].map(([, line, end]) => ({ line, end, width: widthOf(line) }));
  const widest = lines.reduce((most, { width }) => Math.max(most, width), 0);
  const full = lines.filter(({ width }) => width >= NEARLY * widest);
  const cut = full.filter(
    ({ line, end }) => end.length > 1 && /[，。]/.test(line) && GOES_ON.test(line.trimEnd()),
  );
  return cut.length >= LEAST_CUT_SENTENCES && 2 * cut.length >= full.length;
}

/** A stretch of the joined text: the text from `start` on, without `lineEnd`. */
interface Piece {
  at: number;
  start: number;
  lineEnd: TextSpan;
}

export interface WrappedNames {
  pieces: readonly Piece[];
  text: string;
  reading: NerReading;
}

/** 热依汗· */
const PART_OF_NAME = /[·•．]$/;

/** Whether the line ends in a surname, or in one with a character behind it. */
function mayEndInName(line: string): boolean {
  return [1, 2, 3].some((length) => {
    const surname = matchSurname(line.slice(-length), 'full');
    return surname !== undefined && (length < 3 || surname.length > 1);
  });
}

/** Nothing when no line ends like this. */
export async function startReadingWrappedNames(
  text: string,
  cancelSignal?: AbortSignal,
): Promise<WrappedNames | undefined> {
  const pieces: Piece[] = [];
  const parts: string[] = [];
  let at = 0;
  let joinsParagraphs: boolean | undefined;
  for (const { 0: lineEnd, 1: isParagraphEnd, index } of text.matchAll(LINE_END)) {
    const end = index + lineEnd.length;
    const upper = text
      .slice(Math.max(0, index - BEFORE), index)
      .split('\n')
      .at(-1)!;
    const lower = text.slice(end, end + BEFORE).split('\n', 1)[0];
    // 2022/11/3 18:45 买买提↵ above a longer line: the sender of a message
    const isFull = upper.length >= FULL_LINE && widthOf(upper) >= NEARLY * widthOf(lower);
    if (!PART_OF_NAME.test(upper) && !(isFull && mayEndInName(upper))) continue;
    if (isParagraphEnd && !(joinsParagraphs ??= hasLinesForParagraphs(text))) continue;
    const part = `${upper}${lower.slice(0, AFTER)}\n`;
    pieces.push({ at, start: index - upper.length, lineEnd: { start: index, end } });
    parts.push(part);
    at += part.length;
  }
  if (pieces.length === 0) return undefined;
  const joined = parts.join('');
  return { pieces, text: joined, reading: await startNerReading(joined, undefined, cancelSignal) };
}

/** Puts the whole names in place of the halves that were found. */
export async function completeWrappedNames(
  text: string,
  found: PIIMatch[],
  wrapped: WrappedNames | undefined,
): Promise<PIIMatch[]> {
  if (!wrapped) return found;
  const known = new MatchList(text.length);
  for (const match of found) known.addMatch(match);
  let next = 0;
  for (const match of await runNerDirectPass(wrapped.text, undefined, wrapped.reading)) {
    // Two windows of the model overlap.
    while (next > 0 && wrapped.pieces[next].at > match.position.start) next--;
    while (wrapped.pieces[next + 1]?.at <= match.position.start) next++;
    const { at, start, lineEnd } = wrapped.pieces[next];
    const from = match.position.start - at + start;
    const to = match.position.end - at + start + lineEnd.end - lineEnd.start;
    if (match.type !== 'name_cn' || from >= lineEnd.start || to <= lineEnd.end) continue;
    // 收货人：蔡↵备注：: two fields of a form
    if (/[：:]/.test(text.charAt(from - 1)) && /[：:]/.test(text.charAt(to))) continue;
    const position = { start: from, end: to };
    const around = known.overlapping(position);
    // Whatever was hidden before stays so.
    const isHalf = (other: PIIMatch) => other.type === 'name_cn' && contains(position, other.position);
    if (!around.every(isHalf)) continue;
    // 代理人张婷↵↵王伟，男: a name in either paragraph is a person of its own
    const isOverParagraphs = text.slice(lineEnd.start, lineEnd.end).includes('\n\n');
    if (isOverParagraphs && new Set(around.map((half) => half.position.start < lineEnd.start)).size > 1)
      continue;
    for (const half of around) known.remove(half);
    known.addMatch({ ...match, original: text.slice(from, to), position });
  }
  return known.list();
}
