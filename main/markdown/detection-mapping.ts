// Fits findings on the scanned text of a Markdown document to its tables and its source.

import { sha256 } from '#main/base/sha256.ts';
import { detectTableCellEntities } from '#main/canonical/document-tables/cells/cell-entities.ts';
import { findTextSpanNear } from '#main/canonical/document-tables/cells/cell-match-location.ts';
import { unitBetween } from '#main/canonical/document-tables/numbers/amount-values.ts';
import { findBoxedNumbers } from '#main/canonical/document-tables/numbers/boxed-numbers.ts';
import {
  dropAmountsInsideExclusions,
  excludedValues,
} from '#main/canonical/document-tables/word/amount-exclusions.ts';
import { tableCellKey } from '#main/canonical/document-tables/word/docx-tables.ts';
import { partNumbersAtCells } from '#main/canonical/document-tables/word/table-and-text-matches.ts';
import { findListedAmounts } from '#main/engine/amounts/contract-amounts.ts';
import type { NameSearch } from '#main/engine/name-search.ts';
import { placedCoarsely } from '#main/entities/matches/coarse-place.ts';
import { partOfMatch } from '#main/entities/matches/part-of-match.ts';
import { createSpanCover } from '#main/entities/matches/span-cover.ts';
import { isPlausibleShortName } from '#main/entities/people/surnames.ts';
import { normalizeEntityType } from '#shared/entities/entity-type.ts';
import { CODE_LIKE_ENTITY_TYPES } from '#shared/entities/occurrence-boundaries.ts';
import type { PIIMatch, TextSpan } from '#shared/entities/pii-match.ts';
import type {
  MarkdownRegion,
  MarkdownSourceSegment,
  MarkdownSourceSidecar,
  MarkdownTable,
  MarkdownTableCell,
} from '#shared/markdown/source-sidecar.ts';
import { locateIgnoringWhitespace } from '#shared/text-location.ts';
import { withoutSpace } from '#shared/without-space.ts';
import { textOfCell, withoutLineEnds, wrappedCells } from './drawn-tables/wrapped-cells.ts';
import type { MarkdownDocument } from './markdown-input-adapter.ts';
import {
  clipExactSegment,
  findOverlappingSpans,
  isInside,
  isMarkupOnly,
  type ScanSpan,
} from './source-mapping.ts';

const SEARCH_MARGIN = 512;
const CONTEXT_LENGTH = 24;
const UNIT_REACH = 200;
const LINES_ABOVE = 2;
const LINE_END = /[\r\n]/;

function hasSpan({ position: { start, end } }: PIIMatch): boolean {
  return Number.isInteger(start) && Number.isInteger(end) && end > start;
}

const cellsOf = ({ sidecar, scanText, source: written }: MarkdownDocument) =>
  sidecar.tables.flatMap((table) => {
    const unitOutside = unitAround(table, scanText);
    return table.cells.map((cell) => {
      const { tableId, rowIndex, colIndex, rowSpan, colSpan } = cell;
      const text = table.format === 'drawn' ? textOfCell(cell, written) : cell.text;
      const source = table.format === 'html' ? 'markdown-html' : 'markdown-gfm';
      return { source, tableId, rowIndex, colIndex, text, rowSpan, colSpan, unitOutside };
    });
  });

/** 单位：万元, on one of the lines right above the table or on the one below it */
function unitAround({ cells }: MarkdownTable, scanText: string): string | undefined {
  const places = cells.filter(({ scanStart }) => scanStart >= 0);
  if (places.length === 0) return undefined;
  const [start, end] = [places[0].scanStart, places.at(-1)!.scanEnd];
  const linesOf = (text: string) => text.split('\n').filter((line) => line.trim());
  const above = linesOf(scanText.slice(Math.max(0, start - UNIT_REACH), start)).slice(-LINES_ABOVE);
  const [below = ''] = linesOf(scanText.slice(end, end + UNIT_REACH));
  return unitBetween(above.join('\n'), below);
}

const placesOf = ({ sidecar }: MarkdownDocument) =>
  new Map(sidecar.tables.flatMap((table) => table.cells.map((cell) => [tableCellKey(cell), cell] as const)));

export async function detectMarkdownTableEntities(
  parsed: MarkdownDocument,
  search: NameSearch,
): Promise<PIIMatch[]> {
  const cells = cellsOf(parsed);
  if (cells.length === 0) return [];
  const findings = await detectTableCellEntities(cells, parsed.scanText, 'markdown', search, {
    enableColumnProfile: true,
    anchorToBodyText: false,
  });
  const places = placesOf(parsed);
  const cursors = new Map<string, number>();
  const placed = findings.map((finding) => {
    const { meta } = finding;
    const cell = places.get(tableCellKey(meta))!;
    // 张 | 三 goes over two.
    const last = places.get(tableCellKey({ ...meta, colIndex: meta.fragmentColumns?.at(-1) })) ?? cell;
    return placeInCell(finding, { ...cell, scanEnd: last.scanEnd }, parsed.scanText, cursors);
  });
  return [...placed, ...findBoxedNumbers(parsed.scanText, spansOf(places)), ...sumsInRows(parsed)];
}

/** 计件 says of no number that it is a sum, but 实发（元） at the end of its row does. Only drawn rows are lines. */
function sumsInRows({ source, sidecar }: MarkdownDocument): PIIMatch[] {
  return sidecar.tables.flatMap(({ format, sourceStart, sourceEnd, cells }) => {
    // 单位：元 may stand above it.
    const from = Math.max(0, sourceStart - UNIT_REACH);
    const sums = format === 'drawn' ? findListedAmounts(source.slice(from, sourceEnd), []) : [];
    if (sums.length === 0) return [];
    const texts = new Map(cells.flatMap(({ segments }) => segments.map((text) => [text.sourceStart, text])));
    return sums.flatMap((sum) => {
      const text = texts.get(from + sum.position.start);
      if (text?.value !== sum.original) return [];
      return { ...sum, position: { start: text.scanStart, end: text.scanEnd } };
    });
  });
}

const spansOf = (places: ReadonlyMap<string, MarkdownTableCell>): TextSpan[] =>
  Array.from(places.values(), ({ scanStart, scanEnd }) => ({ start: scanStart, end: scanEnd }));

/** Without what the text search takes a cell for against its header, and without numbers made of two cells. */
export function withoutExcludedCells(parsed: MarkdownDocument, matches: PIIMatch[]): PIIMatch[] {
  const places = placesOf(parsed);
  const exclusions = excludedValues(cellsOf(parsed), parsed.scanText, (cell) => {
    const place = places.get(tableCellKey(cell));
    return place && { start: place.scanStart, end: place.scanEnd };
  });
  const numbers = partNumbersAtCells(matches, spansOf(places), parsed.scanText);
  return dropAmountsInsideExclusions(numbers, exclusions);
}

function placeInCell(
  finding: PIIMatch,
  cell: MarkdownTableCell,
  scanText: string,
  cursors: Map<string, number>,
): PIIMatch {
  const text = scanText.slice(cell.scanStart, cell.scanEnd);
  const place = findInCell(finding, text, `${cell.id}\0${finding.original}`, cursors);
  const meta = {
    ...finding.meta,
    source: finding.meta.source || 'table_engine_markdown',
    region: 'table',
    markdownTableCellId: cell.id,
  };
  if (!place) {
    const whole = { start: cell.scanStart, end: cell.scanEnd };
    return placedCoarsely({ ...finding, meta }, scanText, whole, 'markdown_whole_cell');
  }
  return {
    ...finding,
    original: text.slice(place.start, place.end),
    position: { start: cell.scanStart + place.start, end: cell.scanStart + place.end },
    meta,
  };
}

function findInCell(
  { type, original, meta }: PIIMatch,
  text: string,
  key: string,
  cursors: Map<string, number>,
): TextSpan | undefined {
  const start = Number(meta.cellTextStart ?? -1);
  const end = Number(meta.cellTextEnd ?? -1);
  if (start >= 0 && end > start && text.slice(start, end) === original) return { start, end };
  // The same text again in one cell is its next occurrence.
  const next = text.indexOf(original, cursors.get(key));
  const found = next >= 0 ? next : text.indexOf(original);
  if (found >= 0) {
    cursors.set(key, found + original.length);
    return { start: found, end: found + original.length };
  }
  // An amount may be written with blanks between its digits.
  const spaced = type === 'contract_amount' && locateIgnoringWhitespace(text, original);
  // Cells are read in comparison form: （有限合伙） comes back as (有限合伙).
  return spaced || findTextSpanNear(text, original, 0, text.length, 0);
}

function findOnly(text: string, wanted: string): number {
  const found = text.indexOf(wanted);
  return text.indexOf(wanted, found + 1) < 0 ? found : -1;
}

interface Parts {
  inTables: ScanSpan[];
  addresses: ScanSpan[];
}

/** Asked for with every batch of findings that a long document streams. */
const knownParts = new WeakMap<MarkdownSourceSidecar, Parts>();

function partsOfDocument(sidecar: MarkdownSourceSidecar): Parts {
  const known = knownParts.get(sidecar);
  if (known) return known;
  const cells = sidecar.tables.flatMap(({ caption, cells }): ScanSpan[] => [
    ...(caption ? [caption] : []),
    ...cells,
  ]);
  const hasText = ({ scanStart, scanEnd }: ScanSpan) => scanStart >= 0 && scanEnd > scanStart;
  const parts = {
    inTables: [...sidecar.regions.filter(isInFrontMatter), ...cells].filter(hasText),
    addresses: sidecar.regions.filter((region) => region.kind === 'link_destination' && hasText(region)),
  };
  knownParts.set(sidecar, parts);
  return parts;
}

/** Its keys and values stand for themselves, as cells do. */
const isInFrontMatter = ({ kind }: MarkdownRegion) => kind === 'frontmatter';
/** The client of "client: 驼铃汽车租赁站", which reads as a line above the name */
const FIELD_NAME = /^[a-z][\w -]*$/i;

/** What data tools write into empty cells. */
const NO_VALUE = 'NaN';

/**
 * A finding that runs from one table cell into another, or from its text into code, can't be replaced in the source, and
 * one that runs from a link into its address would come back twice in its place. What it holds of each is a finding of
 * its own, unless another one stands there.
 */
export function partMatchesAtCells(
  { scanText, sidecar }: MarkdownDocument,
  matches: readonly PIIMatch[],
): PIIMatch[] {
  const { inTables, addresses } = partsOfDocument(sidecar);
  const kept: PIIMatch[] = [];
  const parts: PIIMatch[] = [];
  for (const match of matches) {
    const span = { scanStart: match.position.start, scanEnd: match.position.end };
    const touched = hasSpan(match) ? findOverlappingSpans(inTables, span) : [];
    if (touched.length > 0 && match.type === 'name_cn' && match.original === NO_VALUE) continue;
    const borders = [...touched, ...(hasSpan(match) ? findOverlappingSpans(addresses, span) : [])]
      .flatMap(({ scanStart, scanEnd }) => [scanStart, scanEnd])
      .filter((border) => border > span.scanStart && border < span.scanEnd)
      .sort((a, b) => a - b);
    const regions = touched.length > 0 ? findOverlappingSpans(sidecar.regions, span) : [];
    const changes = regions.slice(1).filter(({ kind }, index) => kind !== regions[index].kind);
    const isFieldName = ({ original, position }: PIIMatch) =>
      FIELD_NAME.test(original) &&
      regions.some(({ nodeType, scanStart }) => nodeType === 'yamlKey' && scanStart === position.start);
    const wanted = isInBoxes(match, scanText) ? /\S/ : undefined;
    if (borders.length > 0)
      parts.push(...partsOf(match, scanText, borders, wanted).filter((part) => !isFieldName(part)));
    else if (changes.length === 0) kept.push(match);
    else
      parts.push(
        ...partsOf(
          match,
          scanText,
          changes.map(({ scanStart }) => scanStart),
          /\S/,
        ),
      );
  }
  if (parts.length === 0) return withoutCutParts({ scanText, sidecar }, kept);
  const taken = createSpanCover(scanText.length);
  for (const match of kept) if (hasSpan(match)) taken.add(match.position);
  const all = [...kept, ...parts.filter(({ position }) => !taken.touches(position))];
  return withoutCutParts({ scanText, sidecar }, all);
}

/**
 * Of a number that two lines of a narrow cell share, the text search takes the second half for one of its own. Where it
 * knows all that stands in each line, these are two: 陈敏 above 韩磊.
 */
function withoutCutParts(
  { scanText, sidecar }: Pick<MarkdownDocument, 'scanText' | 'sidecar'>,
  matches: PIIMatch[],
): PIIMatch[] {
  const wrapped = wrappedCells(sidecar);
  if (wrapped.length === 0) return matches;
  const joined = new Set(
    matches.filter(
      ({ position: { start, end } }) =>
        LINE_END.test(scanText.slice(start, end)) &&
        findOverlappingSpans(wrapped, { scanStart: start, scanEnd: end }).length > 0,
    ),
  );
  if (joined.size === 0) return matches;
  const known = createSpanCover(scanText.length);
  for (const match of matches) if (!joined.has(match)) known.add(match.position);
  const isKnown = ({ position: { start, end } }: PIIMatch) => {
    for (let at = start; at < end; at++)
      if (scanText[at].trim() && !known.touches({ start: at, end: at + 1 })) return false;
    return true;
  };
  const taken = createSpanCover(scanText.length);
  const whole = new Set([...joined].filter((match) => !isKnown(match)));
  for (const { position } of whole) taken.add(position);
  return matches.filter(
    (match) => whole.has(match) || (!joined.has(match) && !taken.touches(match.position)),
  );
}

/** 张 | 三, or a number with a digit in each cell */
function isInBoxes({ type, position }: PIIMatch, text: string): boolean {
  const written = text.slice(position.start, position.end);
  if (!/^\S(?:\s+\S)+$/u.test(written)) return false;
  return type === 'name_cn'
    ? isPlausibleShortName(withoutSpace(written))
    : CODE_LIKE_ENTITY_TYPES.has(normalizeEntityType(type));
}

function partsOf(match: PIIMatch, text: string, borders: readonly number[], wanted?: RegExp): PIIMatch[] {
  const { start, end } = match.position;
  return [start, ...borders].flatMap((from, index) => {
    const part = { start: from, end: borders[index] ?? end };
    return partOfMatch(match, text, part, 'markdown_part_of_cells', wanted) ?? [];
  });
}

/** Gives every finding its place in the source. One that has none is handed back as it came. */
export function anchorMatchesToMarkdownSource(
  parsed: MarkdownDocument,
  matches: readonly PIIMatch[],
): PIIMatch[] {
  return matches.map((match) => (hasSpan(match) ? anchorMatch(parsed, match) : match));
}

function anchorMatch({ source, scanText, sidecar }: MarkdownDocument, match: PIIMatch): PIIMatch {
  const found = findScanPlace(scanText, match);
  const { start, end } = found ?? match.position;
  const span = { scanStart: start, scanEnd: end };
  const segments = findOverlappingSpans(sidecar.sourceMap, span);
  if (segments.length === 0) return match;
  const text = scanText.slice(start, end);
  const region = findOverlappingSpans(sidecar.regions, span)[0]?.kind ?? 'text';
  const inValue = findInRewrittenValue(source, scanText, segments, span);
  const isCut = LINE_END.test(text) && findOverlappingSpans(wrappedCells(sidecar), span).length > 0;
  const place = inValue
    ? { ...inValue, exact: false }
    : // All of it would take in what the other cells hold.
      findSourcePlace(source, isCut ? segments.slice(0, 1) : segments, span);
  return {
    ...match,
    // The export replaces only what is written word for word as the finding says.
    ...(found && { original: isCut ? withoutLineEnds(text) : text }),
    position: { ...match.position, start, end },
    meta: {
      ...match.meta,
      source: match.meta.source || 'markdown',
      coordinateSpace: 'markdown_source',
      region,
      markdownSourceStart: place.start,
      markdownSourceEnd: place.end,
      markdownScanStart: start,
      markdownScanEnd: end,
      markdownSourceExact: found !== undefined && place.exact && !LINE_END.test(text),
      contextBefore: scanText.slice(Math.max(0, start - CONTEXT_LENGTH), start),
      contextAfter: scanText.slice(end, end + CONTEXT_LENGTH),
      textHash: sha256(text),
    },
  };
}

/** Where the text of a finding stands, when it is clear. */
function findScanPlace(scanText: string, { original, position }: PIIMatch): TextSpan | undefined {
  const { start, end } = position;
  if (!original) return undefined;
  if (scanText.slice(start, end) === original) return { start, end };
  for (const margin of [0, SEARCH_MARGIN]) {
    const from = Math.max(0, start - margin);
    const found = findOnly(scanText.slice(from, Math.max(0, end + margin)), original);
    if (found >= 0) return { start: from + found, end: from + found + original.length };
    // A name that is known from elsewhere may have a line end here. Further off it would only be found there.
    if (withoutSpace(scanText.slice(start, end)) === withoutSpace(original)) return { start, end };
  }
  return undefined;
}

/**
 * The parser folds the lines of a YAML value, and puts "mailto:" before an address. Where a value and its source hold a
 * text equally often, the n-th in one is the n-th in the other.
 */
function findInRewrittenValue(
  source: string,
  scanText: string,
  [segment]: readonly MarkdownSourceSegment[],
  span: ScanSpan,
): TextSpan | undefined {
  if (segment.exact || segment.text !== undefined || !isInside(span, segment)) return undefined;
  const text = scanText.slice(span.scanStart, span.scanEnd);
  const scanned = startsOf(text, scanText, segment.scanStart, segment.scanEnd);
  const written = startsOf(text, source, segment.sourceStart, segment.sourceEnd);
  if (!text || scanned.length !== written.length) return undefined;
  const start = written[scanned.indexOf(span.scanStart)];
  return { start, end: start + text.length };
}

function startsOf(wanted: string, text: string, from: number, to: number): number[] {
  const stretch = text.slice(from, to);
  const starts: number[] = [];
  for (let at = stretch.indexOf(wanted); at >= 0; at = stretch.indexOf(wanted, at + 1))
    starts.push(from + at);
  return starts;
}

function findSourcePlace(
  source: string,
  segments: readonly MarkdownSourceSegment[],
  span: ScanSpan,
): TextSpan & { exact: boolean } {
  let exact = true;
  let covered = span.scanStart;
  const pieces = segments.map((segment) => {
    exact &&= segment.scanStart <= covered;
    covered = segment.scanEnd;
    const piece = clipExactSegment(segment, span);
    exact &&= piece !== undefined || segment.text !== undefined;
    return piece ?? { start: segment.sourceStart, end: segment.sourceEnd };
  });
  exact &&= covered >= span.scanEnd;
  pieces.sort((a, b) => a.start - b.start);
  let end = pieces[0].end;
  for (const piece of pieces) {
    if (piece.start > end) {
      const between = source.slice(end, piece.start);
      exact &&= !LINE_END.test(between) && isMarkupOnly(between);
    }
    end = Math.max(end, piece.end);
  }
  return { start: pieces[0].start, end, exact };
}
