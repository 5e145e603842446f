// A place on a page may hold its text more than once: a picture over a line was read too, bold letters are drawn twice,
// a link repeats its address. Findings are marked once for each place. So a copy of the text has to hold each place
// once, or it would show in the second text what is masked in the first.

import { isSecondReading } from '#main/markdown/copy/masking/covered-rest.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { boxOverlapRatio } from '#shared/geometry/box-math.ts';
import type { Rect } from '#shared/geometry/boxes.ts';
import { matchBoxes } from '#shared/geometry/mask-geometry.ts';
import { groupBy } from '#shared/group-by.ts';
import type { CanonicalDocumentSidecar, CanonicalSidecarUnit } from '#shared/pdf/canonical-sidecar.ts';
import { compactText } from '#shared/pdf/compact-text.ts';

export interface ReviewedPdf {
  text: string;
  document?: CanonicalDocumentSidecar;
  matches: PIIMatch[];
  /** What the user left readable. */
  keptMatches?: PIIMatch[];
}

/** Two readings of one line differ in a few characters. */
const SAME_LINE_SHARE = 0.5;
const SAME_PLACE = 0.5;

export function withoutSecondReadings(pdf: ReviewedPdf): ReviewedPdf {
  const { text, document } = pdf;
  if (!document) return pdf;
  const repeated = [...groupBy(document.units, ({ pageNumber }) => pageNumber).values()]
    .flatMap(repeatedOnPage)
    .filter(({ globalStart, globalEnd, text: own }) => text.slice(globalStart, globalEnd) === own);
  if (repeated.length === 0) return pdf;
  const { normalizedText: _, offsetMap: __, ...rest } = document;
  const gone = new Set(repeated);
  return {
    text: blankOut(text, repeated),
    document: {
      ...rest,
      text: blankOut(document.text, repeated),
      units: document.units.filter((unit) => !gone.has(unit)),
    },
    matches: pdf.matches.map((match) => (touches(match, repeated) ? asRegion(match) : match)),
  };
}

function repeatedOnPage(units: readonly CanonicalSidecarUnit[]): CanonicalSidecarUnit[] {
  const kept: CanonicalSidecarUnit[] = [];
  const keptByText = new Map<string, CanonicalSidecarUnit[]>();
  const firstOnes = units.toSorted((a, b) => Number(isSecondReading(a)) - Number(isSecondReading(b)));
  return firstOnes.filter((unit) => {
    const text = compactText(unit.text);
    const sameText = keptByText.get(text) ?? [];
    const isRepeated =
      sameText.some((other) => sharePlace(unit, other)) ||
      (isSecondReading(unit) && repeatsOthers(unit, kept));
    if (!isRepeated) {
      kept.push(unit);
      keptByText.set(text, [...sameText, unit]);
    }
    return isRepeated;
  });
}

function repeatsOthers(reading: CanonicalSidecarUnit, others: readonly CanonicalSidecarUnit[]): boolean {
  const beneath = others.filter((other) => sharePlace(reading, other)).map(({ text }) => text);
  const known = pairsOf(beneath.join(''));
  const pairs = [...pairsOf(reading.text)];
  return pairs.filter((pair) => known.has(pair)).length > SAME_LINE_SHARE * pairs.length;
}

function sharePlace(unit: CanonicalSidecarUnit, other: CanonicalSidecarUnit): boolean {
  return rectsOf(unit).some((rect) =>
    rectsOf(other).some((otherRect) => boxOverlapRatio(rect, otherRect) > SAME_PLACE),
  );
}

const rectsOf = ({ anchors }: CanonicalSidecarUnit): Rect[] => anchors.flatMap(({ rects = [] }) => rects);

/** "甲方张" has 甲方 and 方张. */
function pairsOf(text: string): Set<string> {
  const compact = compactText(text);
  return new Set(Array.from(compact.slice(1), (_, at) => compact.slice(at, at + 2)));
}

/** All other offsets stay true. */
function blankOut(text: string, units: readonly CanonicalSidecarUnit[]): string {
  const parts: string[] = [];
  let cursor = 0;
  for (const { globalStart, globalEnd } of units.toSorted((a, b) => a.globalStart - b.globalStart)) {
    parts.push(text.slice(cursor, globalStart), ' '.repeat(globalEnd - globalStart));
    cursor = globalEnd;
  }
  return parts.join('') + text.slice(cursor);
}

function touches({ position }: PIIMatch, units: readonly CanonicalSidecarUnit[]): boolean {
  return units.some(
    ({ globalStart, globalEnd }) => position?.start < globalEnd && position.end > globalStart,
  );
}

/** What was found in a text that goes is masked by its place in the one that stays. */
function asRegion(match: PIIMatch): PIIMatch {
  if (matchBoxes(match).length === 0) return match;
  return { ...match, meta: { ...match.meta, manual: true, manualRegionOnly: true } };
}
