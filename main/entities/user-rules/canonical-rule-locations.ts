import type { TextSpan } from '#shared/entities/pii-match.ts';
import { boundsOfPoints, isValidRect } from '#shared/geometry/box-math.ts';
import type { PageBox, Point } from '#shared/geometry/boxes.ts';
import { advancesOfRuns } from '#shared/pdf/advance-runs.ts';
import type { PdfUnitStructure } from '#shared/pdf/canonical-sidecar.ts';
import { locateSourceBlockSpan } from '#shared/pdf/span-location.ts';

interface CanonicalAnchor {
  pageNumber?: number;
  rects?: readonly PageBox[];
}

interface CanonicalRuleUnit {
  globalStart: number;
  globalEnd: number;
  text?: string;
  pageNumber?: number;
  anchors?: readonly CanonicalAnchor[];
  structure?: {
    ocr?: { charBoxes?: readonly { bbox?: readonly (readonly number[])[] }[] };
    pdf?: Pick<PdfUnitStructure, 'charBoxes' | 'direction' | 'advanceRuns'>;
  };
}

/** What the user's rules read of a canonical document. */
export interface CanonicalRuleDocument {
  text: string;
  fileType?: string;
  units?: readonly CanonicalRuleUnit[];
}

/** Where a rule text stands: offsets into the text of the matches, and the place on the page when it is known. */
export interface RuleTextLocation extends TextSpan {
  original: string;
  pageNumber?: number;
  bbox?: PageBox;
  bboxes?: PageBox[];
}

const DOWN: Point = [0, 1];

function boxAround(points: readonly (readonly number[])[]): PageBox | undefined {
  const box = boundsOfPoints(points.map(([x = Number.NaN, y = Number.NaN]) => [x, y]));
  return isValidRect(box) ? box : undefined;
}

/** The rectangles of a part of a unit: by its characters where OCR gave them, else by its share of the line. */
function boxesOfPart(unit: CanonicalRuleUnit, part: TextSpan): PageBox[] {
  const charBoxes = unit.structure?.ocr?.charBoxes?.slice(part.start, part.end) ?? [];
  const exact = boxAround(charBoxes.flatMap(({ bbox }) => bbox ?? []));
  if (exact) return [exact];

  const rects = (unit.anchors ?? []).flatMap((anchor) => anchor.rects ?? []).filter(isValidRect);
  const whole = rects.map(({ x, y, width, height }) => ({ x, y, width, height }));
  if (whole.length !== 1) return whole;
  const [line] = whole;
  const { charBoxes: sourceCharBoxes, direction, advanceRuns } = unit.structure?.pdf ?? {};
  const block = {
    ...line,
    text: unit.text ?? '字'.repeat(unit.globalEnd - unit.globalStart),
    sourceCharBoxes,
    advances: advanceRuns && advancesOfRuns(advanceRuns),
    // A line that is higher than wide doesn't run across the page.
    sourceDirection: direction ?? (line.height > line.width ? DOWN : undefined),
  };
  return [locateSourceBlockSpan(block, part.start, part.end) ?? line];
}

function pageOfUnit({ pageNumber, anchors }: CanonicalRuleUnit): number | undefined {
  const page = Math.trunc(Number(pageNumber ?? anchors?.[0]?.pageNumber));
  return page > 0 ? page : undefined;
}

/** Finds the units that a span touches without walking all of them. */
function unitFinder(units: readonly CanonicalRuleUnit[]): (span: TextSpan) => CanonicalRuleUnit[] {
  const sorted = [...units].sort((a, b) => a.globalStart - b.globalStart);
  let reach = 0;
  const reachUntil = sorted.map((unit) => {
    reach = Math.max(reach, unit.globalEnd);
    return reach;
  });
  return ({ start, end }) => {
    let low = 0;
    let high = sorted.length;
    while (low < high) {
      const middle = (low + high) >> 1;
      if (reachUntil[middle] > start) high = middle;
      else low = middle + 1;
    }
    const touched: CanonicalRuleUnit[] = [];
    for (let i = low; i < sorted.length && sorted[i].globalStart < end; i += 1) {
      if (sorted[i].globalEnd > start) touched.push(sorted[i]);
    }
    return touched;
  };
}

/**
 * The canonical text and the text of the matches may differ in white space only. Answers the partner of a
 * canonical span, or nothing when the texts differ in more.
 */
function spanMapper(canonicalText: string, text: string): (span: TextSpan) => TextSpan | undefined {
  if (canonicalText === text) return (span) => span;
  const partners = new Int32Array(canonicalText.length).fill(-1);
  const isSpace = (char: string) => /\s/.test(char);
  let at = 0;
  for (let i = 0; i < canonicalText.length; i += 1) {
    const char = canonicalText.charAt(i);
    if (isSpace(char)) continue;
    while (at < text.length && isSpace(text.charAt(at))) at += 1;
    if (text.charAt(at) !== char) return () => undefined;
    partners[i] = at;
    at += 1;
  }
  if (text.slice(at).trim() !== '') return () => undefined;
  return ({ start, end }) => {
    let first = start;
    let last = end - 1;
    while (first <= last && partners[first] === -1) first += 1;
    while (last >= first && partners[last] === -1) last -= 1;
    return first <= last ? { start: partners[first], end: partners[last] + 1 } : undefined;
  };
}

/**
 * Answers where a span of the canonical text stands on its page and in the text of the matches. One that goes on over a
 * page end has a place on either page.
 */
export function canonicalLocator(
  document: CanonicalRuleDocument,
  text: string,
): (span: TextSpan) => RuleTextLocation[] {
  const unitsAt = unitFinder(document.units ?? []);
  const toText = spanMapper(document.text, text);
  return (span) => {
    const units = unitsAt(span);
    const pages = [...new Set(units.map(pageOfUnit).filter((page) => page !== undefined))];
    const mapped = toText(span);
    const { start, end } = mapped ?? span;
    const place = { start, end, original: (mapped ? text : document.text).slice(start, end) };
    if (pages.length <= 1)
      return [{ ...place, ...(pages.length === 1 && { pageNumber: pages[0] }), ...boxesIn(units, span) }];
    return pages.map((pageNumber) => {
      const own = units.filter((unit) => pageOfUnit(unit) === pageNumber);
      return { ...place, pageNumber, ...boxesIn(own, span) };
    });
  };
}

function boxesIn(
  units: readonly CanonicalRuleUnit[],
  span: TextSpan,
): Pick<RuleTextLocation, 'bbox' | 'bboxes'> {
  const bboxes = units.flatMap((unit) =>
    boxesOfPart(unit, {
      start: Math.max(0, span.start - unit.globalStart),
      end: Math.min(unit.globalEnd, span.end) - unit.globalStart,
    }),
  );
  const corners = bboxes.flatMap(({ x, y, width, height }) => [
    [x, y],
    [x + width, y + height],
  ]);
  return bboxes.length > 0 ? { bbox: boxAround(corners), bboxes } : {};
}
