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
/** "\*\*" at the end of "张\*\*"; a token such as "【姓名001】" stays in one piece. */
const LAST_PUNCTUATION = /(?:【[^】]{1,64}】|(?:\\?[\p{P}\p{S}])+)$/u;
const FIRST_PUNCTUATION = /^(?:【[^】]{1,64}】|(?:\\?[\p{P}\p{S}])+)/u;
const PARAGRAPH_END = /\n[ \t>\r]*\n/g;
const PLAIN_TEXTS: ReadonlySet<string> = new Set(['text', 'table', 'footnote']);

/** Takes patches in order that don't overlap, and answers them with what leaves the marks of the document as they were. */
export function guardMarks(document: ReviewedDocument, patches: readonly MarkedPatch[]): TextPatch[] {
  const { source, sidecar } = document;
  const openers = new Set(sidecar.syntaxContainers.map(({ sourceStart }) => sourceStart));
  const closers = new Set(sidecar.syntaxContainers.map(({ sourceEnd }) => sourceEnd));
  const guarded = patches.map((patch) => ({ ...patch }));
  const moved: TextPatch[] = [];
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
        before: left ? written.before(index - 1) : was.before,
        after: right ? written.after(index) : was.after,
      };
      const marker = source[run.start];
      const [old, roles] = [rolesOf(marker, was), rolesOf(marker, is)];
      if (old.opens === roles.opens && old.closes === roles.closes) continue;
      changed.push(run.start);
      const marks = source.slice(run.start, run.end);
      const isLost =
        (!roles.closes && holdsAny(closers, run.start + 1, run.end)) ||
        (!roles.opens && holdsAny(openers, run.start, run.end - 1));
      if (!isLost) continue;
      if (left?.text) {
        left.text = insertAt(left.text, left.text.search(LAST_PUNCTUATION), marks);
      } else if (right?.text) {
        right.text = insertAt(right.text, FIRST_PUNCTUATION.exec(right.text)?.[0].length ?? 0, marks);
      } else {
        // Where a tag stood, a blank does as well.
        for (const emptied of [left, right]) if (emptied) emptied.text = ' ';
        continue;
      }
      moved.push({ ...run, text: '' });
    }
  }
  const escapes = escapeLiteralMarks(document, paragraphsAround(source, changed));
  return [...guarded, ...moved, ...escapes].sort((a, b) => a.start - b.start || b.end - a.end);
}

/** The characters that stand beside a patch once all of them are applied. */
function writtenCharacters(source: string, patches: readonly TextPatch[]) {
  return {
    before(index: number): string {
      for (let at = index; at >= 0; at--) {
        const { start, text } = patches[at];
        if (text) return text[text.length - 1];
        if (start > (patches[at - 1]?.end ?? 0)) return source[start - 1];
      }
      return '';
    },
    after(index: number): string {
      for (let at = index; at < patches.length; at++) {
        const { end, text } = patches[at];
        if (text) return text[0];
        if (end < (patches[at + 1]?.start ?? source.length)) return source[end];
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

/** What a run of marks can do between two characters. */
function rolesOf(marker: string, { before, after }: Surroundings): { opens: boolean; closes: boolean } {
  const isSpace = (character: string) => !character || SPACE.test(character);
  const isLetter = (character: string) => !isSpace(character) && !PUNCTUATION.test(character);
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

function insertAt(text: string, offset: number, inserted: string): string {
  const at = offset < 0 ? text.length : offset;
  return text.slice(0, at) + inserted + text.slice(at);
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
