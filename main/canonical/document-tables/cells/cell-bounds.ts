// Keeps the mask of a match from running over the borders of table cells.

import { pageNumberOfMatch } from '#main/canonical/match-place.ts';
import { overlapFinder } from '#main/engine/text/overlap-finder.ts';
import { normalizeEntityType } from '#shared/entities/entity-type.ts';
import { CODE_LIKE_ENTITY_TYPES } from '#shared/entities/occurrence-boundaries.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import {
  boundingBoxOfBoxes,
  intersectionArea,
  intersectionOf,
  isValidRect,
  verticalOverlapRatio,
} from '#shared/geometry/box-math.ts';
import type { PageBox, Rect } from '#shared/geometry/boxes.ts';
import { groupBy } from '#shared/group-by.ts';
import { compactLayoutText } from '../layout/layout-text.ts';
import { collectValidMatchBoxes, coverageOf, heightSpanOf } from '../visual/match-boxes.ts';
import { isEnterpriseTypeCell, labelledTables } from '../visual/visual-table-context.ts';
import type { VisualTableCell } from '../visual/visual-table-records.ts';
import { tableCellKey } from '../word/docx-tables.ts';

type BoundingCell = Pick<VisualTableCell, 'pageNumber'> & { bbox?: Rect };

const MIN_COMMON_WIDTH = 2;
const COMMON_HEIGHT = 0.45;
const COMMON_AREA = 0.035;
const COVERED = 0.8;
/** A cell without one holds no part of a number. */
const NUMBER_SIGN = /[\dA-Za-z０-９Ａ-Ｚａ-ｚ壹贰叁肆伍陆柒捌玖拾佰仟]/;

export function isMatchInsideTableCell(box: Rect, { bbox }: Partial<BoundingCell>): boolean {
  const common = bbox && intersectionOf(box, bbox);
  return (
    common !== undefined &&
    common.width >= MIN_COMMON_WIDTH &&
    verticalOverlapRatio(box, bbox!) >= COMMON_HEIGHT &&
    coverageOf(box, [bbox!]) >= COMMON_AREA
  );
}

/** Nothing when no part of the match lies in the cell. */
export function clipMatchToTableCell(
  match: PIIMatch,
  { bbox: cellBox, pageNumber }: BoundingCell,
): PIIMatch | undefined {
  const clipped = collectValidMatchBoxes(match).flatMap((box): PageBox[] => {
    const common = cellBox && intersectionOf(box, cellBox);
    return common ? [{ ...common, ...(box.pageNumber && { pageNumber: box.pageNumber }) }] : [];
  });
  if (!cellBox || clipped.length === 0) return undefined;
  const { bboxes: _own, ...own } = match;
  const { bboxes: _meta, ...meta } = match.meta;
  const place = { bbox: clipped[0], ...(clipped.length > 1 && { bboxes: clipped }) };
  return {
    ...own,
    ...place,
    meta: {
      ...meta,
      ...place,
      tableBoundaryStatus: 'constrained',
      tableCellBBox: { ...cellBox, pageNumber },
    },
  };
}

export interface ConstrainedMatches {
  matches: PIIMatch[];
  /** How many were clipped to a cell. */
  constrainedCount: number;
  /** How many were left out. */
  suppressedCount: number;
}

export function constrainMatchesToTableCells(
  matches: readonly PIIMatch[],
  cells: readonly VisualTableCell[],
): ConstrainedMatches {
  const usable = cells.filter(
    ({ bbox, pageNumber, isMergedContinuation }) => isValidRect(bbox) && pageNumber && !isMergedContinuation,
  );
  const result: ConstrainedMatches = { matches: [], constrainedCount: 0, suppressedCount: 0 };
  if (usable.length === 0) return { ...result, matches: [...matches] };

  const matchesOfPages = groupBy(matches, pageNumberOfMatch);
  const cellsOfPages = groupBy(usable, ({ pageNumber }) => pageNumber);
  const pages = new Map(
    [...matchesOfPages].map(([pageNumber, found]) => [
      pageNumber,
      readPage(cellsOfPages.get(pageNumber) ?? [], found),
    ]),
  );
  for (const match of matches) {
    const bounded = boundMatch(match, pages.get(pageNumberOfMatch(match)));
    if (bounded) result.matches.push(bounded);
    else result.suppressedCount++;
    if (bounded && bounded !== match) result.constrainedCount++;
  }
  return result;
}

interface PlacedCell {
  cell: VisualTableCell;
  text: string;
  /** Its place among the cells of the page. */
  order: number;
  isEnterpriseType: boolean;
}

interface PlacedMatch {
  match: PIIMatch;
  text: string;
  boxes: PageBox[];
}

/** All lists are looked up by height, so that a match meets only what stands in its own rows. */
interface BoundedPage {
  cellsBeside(box: Rect): PlacedCell[];
  matchesBeside(box: Rect): PlacedMatch[];
  anchorsBeside(box: Rect): PlacedMatch[];
}

/** A match that the table's structure proves; what contradicts it goes. */
function isAnchor({ meta }: PIIMatch): boolean {
  return (
    meta.visualTable === true &&
    (meta.glossaryEvidence?.confirmedByDefinition === true || meta.matchMode === 'explicit_address_field')
  );
}

function readPage(cells: readonly VisualTableCell[], matches: readonly PIIMatch[]): BoundedPage {
  const enterpriseTypes = new Set(
    labelledTables(cells).flatMap((table) =>
      table.grid.cells.flatMap(({ cell }) => (isEnterpriseTypeCell(table, cell) ? [tableCellKey(cell)] : [])),
    ),
  );
  const placedCells = cells.map((cell, order) => {
    const isEnterpriseType = enterpriseTypes.has(tableCellKey(cell));
    return { cell, text: compactLayoutText(cell.text), order, isEnterpriseType };
  });
  const placed = matches.flatMap((match) => {
    const boxes = collectValidMatchBoxes(match);
    return boxes.length > 0 ? [{ match, text: compactLayoutText(match.original), boxes }] : [];
  });
  const cellsAt = overlapFinder(placedCells, ({ cell }) => heightSpanOf(cell.bbox));
  const spanOf = ({ boxes }: PlacedMatch) => heightSpanOf(boundingBoxOfBoxes(boxes));
  const matchesAt = overlapFinder(placed, spanOf);
  const anchorsAt = overlapFinder(
    placed.filter(({ match }) => isAnchor(match)),
    spanOf,
  );
  return {
    cellsBeside: (box) => cellsAt(heightSpanOf(box)).sort((a, b) => a.order - b.order),
    matchesBeside: (box) => matchesAt(heightSpanOf(box)),
    anchorsBeside: (box) => anchorsAt(heightSpanOf(box)),
  };
}

/** The match as it may stay: itself, clipped to a cell, or nothing where other findings or the table settle its place. */
function boundMatch(match: PIIMatch, page: BoundedPage | undefined): PIIMatch | undefined {
  const boxes = collectValidMatchBoxes(match);
  if (!page || boxes.length === 0) return match;
  const text = compactLayoutText(match.original);
  const isOrganisation = match.type === 'org_name';
  const placed = { match, text, boxes };
  if (text && page.anchorsBeside(boxes[0]).some((anchor) => contradicts(anchor, placed))) return undefined;
  const beside = boxes.map((box) => ({ box, cells: page.cellsBeside(box) }));
  const isInEnterpriseType = beside.every(({ box, cells }) =>
    cells.some(({ cell, isEnterpriseType }) => isEnterpriseType && coverageOf(box, [cell.bbox]) >= 0.7),
  );
  if (isOrganisation && isInEnterpriseType) return undefined;
  if (match.meta.visualTable && match.meta.tableCellBBox) return match;

  const touched = new Map<string, PlacedCell>();
  for (const { box, cells } of beside) {
    for (const placed of cells) {
      const key = tableCellKey(placed.cell);
      if (!touched.has(key) && isMatchInsideTableCell(box, placed.cell)) touched.set(key, placed);
    }
  }
  if (touched.size <= 1) return match;

  const holder = text && holderOf(text, boxes, [...touched.values()]);
  const clipped = holder ? clipMatchToTableCell(match, holder.cell) : undefined;
  if (clipped) return clipped;
  return isFoundInParts(placed, [...touched.values()], page) ? undefined : match;
}

/**
 * Whether each cell has a finding of its own for its part of the match. Otherwise the match stays whole: without ruled
 * lines, the lines of a paragraph and the characters of 张　三 pass for cells.
 */
function isFoundInParts(
  { match, text, boxes }: PlacedMatch,
  touched: readonly PlacedCell[],
  page: BoundedPage,
): boolean {
  const isPart = (other: PlacedMatch) =>
    other.match.type === match.type && other.text.length < text.length && text.includes(other.text);
  const isNumber =
    match.type === 'contract_amount' || CODE_LIKE_ENTITY_TYPES.has(normalizeEntityType(match.type));
  const cells = touched.filter((placed) => !isNumber || NUMBER_SIGN.test(placed.text));
  return (
    cells.length > 0 &&
    boxes.every((box) => {
      const finer = page.matchesBeside(box).filter(isPart);
      return cells.every(({ cell }) => {
        const part = intersectionOf(box, cell.bbox);
        return !part || finer.some((other) => coverageOf(part, other.boxes) >= COVERED);
      });
    })
  );
}

/** Of the cells with the text, the one that holds most of the match. */
function holderOf(
  text: string,
  boxes: readonly PageBox[],
  touched: readonly PlacedCell[],
): PlacedCell | undefined {
  let holder: PlacedCell | undefined;
  let largest = 0;
  for (const placed of [...touched].sort((a, b) => a.order - b.order)) {
    const common = boxes.reduce((area, box) => area + intersectionArea(box, placed.cell.bbox), 0);
    if (!placed.text.includes(text) || common <= largest) continue;
    holder = placed;
    largest = common;
  }
  return holder;
}

/** A part of what the table proves is no finding of its own; only what the proven one covers may go. */
function contradicts(anchor: PlacedMatch, { match, text, boxes }: PlacedMatch): boolean {
  const isOutranked =
    match.type === anchor.match.type
      ? anchor.text !== text
      : anchor.match.type === 'org_name' && match.type === 'name_cn';
  return (
    isOutranked &&
    anchor.text.includes(text) &&
    boxes.every((box) => coverageOf(box, anchor.boxes) >= COVERED)
  );
}
