// Which stretches of the body text stand in text boxes or tables, so that a match names the story that the
// export has to change.
import type { PIIMatch, TextSpan } from '#shared/entities/pii-match.ts';
import { readMainStory } from './main-part.ts';
import type { StoryParagraph } from './story.ts';
import { normalizeDocxText } from './text-form.ts';

export interface TextboxSpanReport {
  spans: TextSpan[];
  textboxParagraphCount: number;
  /** Paragraphs that the body text doesn't hold where they should stand. */
  missedAtomCount: number;
  ambiguousSpanCount: number;
}

export interface TableSpanReport {
  /** Paragraphs of tables. */
  spans: TextSpan[];
  /** Paragraphs outside tables and text boxes. */
  bodyIntervals: TextSpan[];
  tableParagraphCount: number;
  missedAtomCount: number;
  ambiguousSpanCount: number;
}

/** `bodyText` is the text of `extractDocxText` in the form of `normalizeDocxText`. */
export function findDocxTextboxSpans(bytes: Uint8Array, bodyText: string): TextboxSpanReport {
  const report: TextboxSpanReport = {
    spans: [],
    textboxParagraphCount: 0,
    missedAtomCount: 0,
    ambiguousSpanCount: 0,
  };
  const lines = new LineIndex(bodyText);
  let cursor = 0;
  let lastTextbox: string | undefined;
  for (const { text, paragraph } of atomsOf(bytes)) {
    const isTextbox = paragraph.textbox !== undefined;
    const span = lines.find(text, cursor);
    if (!span) {
      if (!isTextbox || text !== lastTextbox) report.missedAtomCount++;
      continue;
    }
    cursor = span.end;
    if (!isTextbox) continue;
    report.textboxParagraphCount++;
    lastTextbox = text;
    // After a gap the walk may have found a later paragraph of the same text.
    if (report.missedAtomCount > 0 && lines.isRepeated(text)) report.ambiguousSpanCount++;
    else report.spans.push(span);
  }
  return report;
}

export function findDocxTableSpans(bytes: Uint8Array, bodyText: string): TableSpanReport {
  const report: TableSpanReport = {
    spans: [],
    bodyIntervals: [],
    tableParagraphCount: 0,
    missedAtomCount: 0,
    ambiguousSpanCount: 0,
  };
  const lines = new LineIndex(bodyText);
  let cursor = 0;
  let isLost = false;
  let lastTable: string | undefined;
  for (const { text, paragraph } of atomsOf(bytes)) {
    if (paragraph.textbox !== undefined) continue;
    const span = lines.find(text, cursor);
    if (!span) {
      if (paragraph.inTable && text === lastTable) continue;
      report.missedAtomCount++;
      isLost = true;
      continue;
    }
    if (paragraph.inTable) {
      report.tableParagraphCount++;
      lastTable = text;
    }
    // Only a text that stands nowhere further on shows where the walk is again.
    if (isLost && lines.find(text, span.end)) {
      if (paragraph.inTable) report.ambiguousSpanCount++;
      continue;
    }
    isLost = false;
    cursor = span.end;
    (paragraph.inTable ? report.spans : report.bodyIntervals).push(span);
  }
  return report;
}

/** Changes the matches in place and answers their number. */
export function markTextboxMatches(matches: readonly PIIMatch[], spans: readonly TextSpan[]): number {
  let marked = 0;
  for (const match of matches) {
    // A table in a text box is masked with the box.
    const region = match.meta?.region;
    if ((region !== 'body' && region !== 'table') || !isInside(match.position, spans)) continue;
    match.meta = { ...match.meta, region: 'textbox' };
    marked++;
  }
  return marked;
}

/** Changes the matches in place and answers how many went either way. */
export function correctTableRegions(
  matches: readonly PIIMatch[],
  spans: readonly TextSpan[],
  bodyIntervals: readonly TextSpan[],
): { bodyToTable: number; tableToBody: number } {
  const moved = { bodyToTable: 0, tableToBody: 0 };
  for (const match of matches) {
    const region = match.meta?.region;
    if (region !== 'body' && region !== 'table') continue;
    const isInTable = isInside(match.position, spans);
    if (region === 'body' && isInTable) {
      match.meta = { ...match.meta, region: 'table' };
      moved.bodyToTable++;
    } else if (region === 'table' && !isInTable && isInside(match.position, bodyIntervals)) {
      match.meta = { ...match.meta, region: 'body' };
      moved.tableToBody++;
    }
  }
  return moved;
}

/** A match may go over several paragraphs. The spans are in order and don't overlap. */
function isInside(position: TextSpan | undefined, spans: readonly TextSpan[]): boolean {
  const holds = (offset: number): boolean => {
    const next = firstIndex(spans, ({ end }) => end > offset);
    return next < spans.length && spans[next].start <= offset;
  };
  return (
    position !== undefined &&
    position.start >= 0 &&
    position.end > position.start &&
    holds(position.start) &&
    holds(position.end - 1)
  );
}

/** The first item that passes, in a list where all after it pass too. */
function firstIndex<T>(items: readonly T[], passes: (item: T) => boolean): number {
  let low = 0;
  let high = items.length;
  while (low < high) {
    const middle = (low + high) >> 1;
    if (passes(items[middle])) high = middle;
    else low = middle + 1;
  }
  return low;
}

function atomsOf(bytes: Uint8Array): { text: string; paragraph: StoryParagraph }[] {
  let paragraphs: StoryParagraph[];
  try {
    paragraphs = readMainStory(bytes);
  } catch {
    return [];
  }
  return paragraphs
    .map((paragraph) => ({ text: normalizeDocxText(paragraph.text).trim(), paragraph }))
    .filter(({ text }) => text !== '');
}

/** Finds whole paragraphs by their first line; searching the text for each would read it once per paragraph. */
class LineIndex {
  readonly #text: string;
  readonly #startsOfLine = new Map<string, number[]>();

  constructor(text: string) {
    this.#text = text;
    let lineStart = 0;
    for (const line of text.split('\n')) {
      const trimmed = line.trim();
      const start = lineStart + line.length - line.trimStart().length;
      const starts = this.#startsOfLine.get(trimmed);
      if (starts) starts.push(start);
      else this.#startsOfLine.set(trimmed, [start]);
      lineStart += line.length + 1;
    }
  }

  find(paragraph: string, cursor: number): TextSpan | undefined {
    const starts = this.#startsOf(paragraph);
    for (let index = firstIndex(starts, (start) => start >= cursor); index < starts.length; index++) {
      const start = starts[index];
      if (this.#text.startsWith(paragraph, start)) return { start, end: start + paragraph.length };
    }
    return undefined;
  }

  isRepeated(paragraph: string): boolean {
    const first = this.find(paragraph, 0);
    return first !== undefined && this.find(paragraph, first.end) !== undefined;
  }

  #startsOf(paragraph: string): number[] {
    const firstLine = paragraph.split('\n', 1)[0].trimEnd();
    return this.#startsOfLine.get(firstLine) ?? [];
  }
}
