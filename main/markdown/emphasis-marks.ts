// "*", "_" and "~" mark emphasis or stand for themselves depending on the characters around them. A mask beside them
// ends in punctuation where a letter stood, which would make text of some marks and marks of some text.
import type { ReviewedDocument, TextPatch } from './reviewed-document.ts';
import type { SourceRange } from './value-location.ts';

export interface MarkedPatch extends TextPatch {
  /** Lies in code or other text in which marks mean nothing. */
  isVerbatim: boolean;
}

interface Surroundings {
  before: string;
  after: string;
}

const MARK = /[*_~]/;
const SPACE = /\s/;
const PUNCTUATION = /[\p{P}\p{S}]/u;
const PARAGRAPH_END = /\n[ \t>\r]*\n/g;
/** "【姓名001】", or "【姓名001】【公司001】" for texts that overlap, which comes back only in one piece. */
const TOKENS_AT_START = /^(?:【[^】]*】)+/;
const TOKENS_AT_END = /(?:【[^】]*】)+$/;
const PLAIN_TEXTS: ReadonlySet<string> = new Set(['text', 'table', 'footnote']);

/** Takes patches in order that don't overlap, and answers them with what leaves the marks of the document as they were. */
export function guardMarks(document: ReviewedDocument, planned: readonly MarkedPatch[]): TextPatch[] {
  const { source, sidecar } = document;
  const openers = new Set(sidecar.syntaxContainers.map(({ sourceStart }) => sourceStart));
  const closers = new Set(sidecar.syntaxContainers.map(({ sourceEnd }) => sourceEnd));
  const patches = planned.map((patch) => separateMarks(source, patch));
  const guarded = patches.map((patch) => ({ ...patch }));
  const rewritten: TextPatch[] = [];
  const changed: number[] = [];
  const written = writtenCharacters(source, patches);

  for (let index = 0; index <= patches.length; index++) {
    const stretch = {
      start: patches[index - 1]?.end ?? 0,
      end: patches[index]?.start ?? source.length,
    };
    for (const run of runsAtEnds(source, stretch)) {
      const left = run.start === stretch.start ? guarded[index - 1] : undefined;
      const right = run.end === stretch.end ? guarded[index] : undefined;
      if (left?.isVerbatim || right?.isVerbatim) continue;
      const was = { before: source[run.start - 1] ?? '', after: source[run.end] ?? '' };
      const is = {
        before: left ? patches[index - 1].text.at(-1) || written.before(index - 1) : was.before,
        after: right ? patches[index].text[0] || written.after(index) : was.after,
      };
      const marker = source[run.start];
      const [old, roles] = [rolesOf(marker, was), rolesOf(marker, is)];
      if (old.opens === roles.opens && old.closes === roles.closes) continue;
      changed.push(run.start);
      const marks = source.slice(run.start, run.end);
      if (!roles.closes && holdsAny(closers, run.start + 1, run.end)) {
        rewritten.push({ ...run, text: placeClosing(marks, left, written.before(index - 1)) });
      } else if (!roles.opens && holdsAny(openers, run.start, run.end - 1)) {
        rewritten.push({ ...run, text: placeOpening(marks, right, written.after(index)) });
      }
    }
  }
  const escapes = escapeLiteralMarks(document, paragraphsAround(source, changed));
  return [...guarded, ...rewritten, ...escapes].sort((a, b) => a.start - b.start || b.end - a.end);
}

/**
 * Moves closing marks before the punctuation that a mask ends in. Where a blank stands there, they stay and get one
 * behind them. Answers what stands in their old place.
 */
function placeClosing(marks: string, left: TextPatch | undefined, beforeLeft: string): string {
  if (!left) return `${marks} `;
  let offset = left.text.length;
  while (offset > 0 && PUNCTUATION.test(left.text[offset - 1])) offset--;
  if (left.text[offset] === '】') offset = TOKENS_AT_END.exec(left.text.slice(0, offset + 1))?.index ?? 0;
  if (offset === left.text.length || isSpace(left.text[offset - 1] ?? beforeLeft)) return `${marks} `;
  left.text = left.text.slice(0, offset) + marks + left.text.slice(offset);
  return '';
}

/** The same for opening marks and the punctuation that a mask begins with. */
function placeOpening(marks: string, right: TextPatch | undefined, afterRight: string): string {
  if (!right) return ` ${marks}`;
  let length = 0;
  while (length < right.text.length && PUNCTUATION.test(right.text[length])) length++;
  if (right.text[length - 1] === '【')
    length += (TOKENS_AT_START.exec(right.text.slice(length - 1))?.[0].length ?? 1) - 1;
  if (length === 0 || isSpace(right.text[length] ?? afterRight)) return ` ${marks}`;
  right.text = right.text.slice(0, length) + marks + right.text.slice(length);
  return '';
}

/** Where a tag or a picture stood between two runs of marks, they must not become one. */
function separateMarks(source: string, patch: MarkedPatch): MarkedPatch {
  const isBetween = MARK.test(source[patch.start - 1]) && MARK.test(source[patch.end]);
  return isBetween && !patch.text && !patch.isVerbatim ? { ...patch, text: ' ' } : patch;
}

/** The characters that stand before and after a patch once all of them are applied. */
function writtenCharacters(source: string, patches: readonly TextPatch[]) {
  return {
    before(index: number): string {
      for (let at = index; at >= 0; at--) {
        if (patches[at].start > (patches[at - 1]?.end ?? 0)) return source[patches[at].start - 1];
        if (patches[at - 1]?.text) return patches[at - 1].text.at(-1)!;
      }
      return '';
    },
    after(index: number): string {
      for (let at = index; at < patches.length; at++) {
        if (patches[at].end < (patches[at + 1]?.start ?? source.length)) return source[patches[at].end];
        if (patches[at + 1]?.text) return patches[at + 1].text[0];
      }
      return '';
    },
  };
}

/** The runs of marks at the start and at the end of a stretch. */
function runsAtEnds(source: string, { start, end }: SourceRange): SourceRange[] {
  const last = start < end && MARK.test(source[end - 1]) ? startOfLastRun(source, start, end) : end;
  const runs: SourceRange[] = [];
  if (start < last && MARK.test(source[start])) {
    let runEnd = start + 1;
    while (runEnd < last && source[runEnd] === source[start]) runEnd++;
    runs.push({ start, end: runEnd });
  }
  if (last < end) runs.push({ start: last, end });
  return runs;
}

function startOfLastRun(source: string, start: number, end: number): number {
  let at = end - 1;
  while (at > start && source[at - 1] === source[end - 1]) at--;
  return isEscaped(source, at, start) ? at + 1 : at;
}

function isEscaped(source: string, offset: number, from = 0): boolean {
  let at = offset;
  while (at > from && source[at - 1] === '\\') at--;
  return (offset - at) % 2 === 1;
}

function isSpace(character: string): boolean {
  return !character || SPACE.test(character);
}

export function isLetter(character = ''): boolean {
  return !isSpace(character) && !PUNCTUATION.test(character);
}

/** What a run of marks can do between two characters. */
function rolesOf(marker: string, { before, after }: Surroundings): { opens: boolean; closes: boolean } {
  const leans = (inner: string, outer: string) =>
    (inner === '~' && marker !== '~') || (!isSpace(inner) && (isLetter(inner) || !isLetter(outer)));
  const opens = leans(after, before);
  const closes = leans(before, after);
  if (marker !== '_') return { opens, closes };
  return { opens: opens && (!isLetter(before) || !closes), closes: closes && (!isLetter(after) || !opens) };
}

function holdsAny(offsets: ReadonlySet<number>, first: number, last: number): boolean {
  for (let offset = first; offset <= last; offset++) if (offsets.has(offset)) return true;
  return false;
}

/** Marks find their partners within a paragraph. The offsets come in order. */
function paragraphsAround(source: string, offsets: readonly number[]): SourceRange[] {
  const paragraphs: SourceRange[] = [];
  let start = 0;
  let end = 0;
  for (const offset of offsets) {
    while (end <= offset && end < source.length) {
      start = end;
      PARAGRAPH_END.lastIndex = end + 1;
      end = PARAGRAPH_END.exec(source)?.index ?? source.length;
    }
    if (paragraphs.at(-1)?.end !== end) paragraphs.push({ start, end });
  }
  return paragraphs;
}

/** So that no mark finds a partner in what was text. */
function escapeLiteralMarks(
  { source, sidecar }: ReviewedDocument,
  paragraphs: readonly SourceRange[],
): TextPatch[] {
  const escapes: TextPatch[] = [];
  let next = 0;
  for (const { kind, nodeType, sourceMap } of paragraphs.length > 0 ? sidecar.regions : []) {
    if (nodeType !== 'text' || !PLAIN_TEXTS.has(kind)) continue;
    for (const { sourceStart, sourceEnd, exact } of sourceMap) {
      while (paragraphs[next]?.end <= sourceStart) next++;
      if (!exact || !(paragraphs[next]?.start < sourceEnd)) continue;
      for (let at = sourceStart; at < sourceEnd; at++) {
        if (!MARK.test(source[at]) || (at === sourceStart && isEscaped(source, at))) continue;
        escapes.push({ start: at, end: at + 1, text: `\\${source[at]}` });
      }
    }
  }
  return escapes;
}
