// Where the units of a document stand in the text that was reviewed.
import { phraseFilter } from '#main/canonical/text-coverage.ts';
import { countBefore } from '#shared/count-before.ts';
import type { TextSpan } from '#shared/entities/pii-match.ts';
import { firstPassing } from '#shared/first-passing.ts';
import type { CanonicalSidecarUnit } from '#shared/pdf/canonical-sidecar.ts';
import { type CharIndex, compactCharIndex, compactCompareText, endAt, inputSpanOf } from '../text-forms.ts';

interface UnitSourceRange extends TextSpan {
  unit: CanonicalSidecarUnit;
}

/** By unit id. A unit that can't be found has no entry. */
export type UnitSourceRanges = ReadonlyMap<string, UnitSourceRange>;

export function locateCanonicalUnits(
  units: readonly CanonicalSidecarUnit[],
  sourceText: string,
): UnitSourceRanges {
  const ranges = new Map<string, UnitSourceRange>();
  const find = textFinder(sourceText);
  let sure = 0;
  let cursor = 0;
  for (const unit of units) {
    const claimed = claimedRange(unit, sourceText);
    const isTrue = claimed && isSameText(sourceText.slice(claimed.start, claimed.end), unit.text);
    if (isTrue) sure = Math.max(sure, claimed.end);
    // A text that stands twice in the document and once here leads the search too far, and the next ones stand before.
    const found = isTrue
      ? claimed
      : (find(unit.text, cursor) ?? (cursor > sure ? find(unit.text, sure) : undefined));
    if (found) cursor = isTrue ? Math.max(cursor, found.end) : found.end;
    const range = found ?? claimed;
    if (range) ranges.set(unit.unitId, { ...range, unit });
  }
  return ranges;
}

function claimedRange(
  { globalStart: start, globalEnd: end }: CanonicalSidecarUnit,
  { length }: string,
): TextSpan | undefined {
  return start >= 0 && end >= start && end <= length ? { start, end } : undefined;
}

function isSameText(written: string, text: string): boolean {
  if (text.trim() === '') return false;
  return written === text || compactCompareText(written) === compactCompareText(text);
}

/** Finds a text as it stands, else with other white space or wider signs. */
function textFinder(sourceText: string): (text: string, from: number) => TextSpan | undefined {
  let index: CharIndex | undefined;
  let mayHold: ReturnType<typeof phraseFilter> | undefined;
  return (text, from) => {
    index ??= compactCharIndex(sourceText);
    mayHold ??= phraseFilter(index.text);
    const form = compactCompareText(text);
    if (!mayHold(form)) return undefined;
    const exact = sourceText.indexOf(text, from);
    if (exact >= 0) return { start: exact, end: exact + text.length };
    if (form === '') return undefined;
    const start = index.text.indexOf(form, countBefore(index.starts, from, Number));
    return start >= 0 ? inputSpanOf(index, { start, end: start + form.length }) : undefined;
  };
}

/** A stretch of the source text, with the one of the unit that says the same. */
export interface SharedSpan {
  unit: CanonicalSidecarUnit;
  inSource: TextSpan;
  inUnit: TextSpan;
}

/** Answers which stretches of which units a stretch of the source text is made of. */
export function sourceSpanFinder(
  ranges: UnitSourceRanges,
  sourceText: string,
): (span: TextSpan) => SharedSpan[] {
  const sorted = [...ranges.values()].sort((a, b) => a.start - b.start || a.end - b.end);
  let reach = 0;
  const reachUntil = sorted.map(({ end }) => {
    reach = Math.max(reach, end);
    return reach;
  });
  const mappers = new Map<UnitSourceRange, SpanMapper>();
  const mapperOf = (range: UnitSourceRange) => {
    const known = mappers.get(range) ?? unitMapper(range, sourceText);
    mappers.set(range, known);
    return known;
  };
  return (span) => {
    const shared: SharedSpan[] = [];
    const first = firstPassing(sorted.length, (at) => reachUntil[at] > span.start);
    for (let at = first; at < sorted.length && sorted[at].start < span.end; at++) {
      const range = sorted[at];
      const inSource = { start: Math.max(span.start, range.start), end: Math.min(span.end, range.end) };
      const inUnit = inSource.end > inSource.start && mapperOf(range)(inSource);
      if (inUnit && inUnit.end > inUnit.start) shared.push({ unit: range.unit, inSource, inUnit });
    }
    return shared;
  };
}

type SpanMapper = (inSource: TextSpan) => TextSpan | undefined;

function unitMapper({ unit, start, end }: UnitSourceRange, sourceText: string): SpanMapper {
  const written = sourceText.slice(start, end);
  if (written === unit.text) return (span) => ({ start: span.start - start, end: span.end - start });
  const source = compactCharIndex(written);
  const own = compactCharIndex(unit.text);
  if (source.text !== own.text) return () => undefined;
  return (span) => {
    const first = firstPassing(source.starts.length, (at) => endAt(source, at) > span.start - start);
    const last = countBefore(source.starts, span.end - start, Number) - 1;
    return last >= first ? { start: own.starts[first], end: endAt(own, last) } : undefined;
  };
}
