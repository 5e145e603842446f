// Keeps the mask of a match from running over the borders of table cells.

import { pageNumberOfMatch } from '#main/canonical/match-place.ts';
import { overlapFinder } from '#main/engine/text/overlap-finder.ts';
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

/**
 * Three limits that must hold together: a common width in the units of the page, a ratio of
 * vertical overlap, and a share of area. The area limit is low so that a wide match still counts
 * as touching a narrow cell at its end.
 */
const MIN_COMMON_WIDTH = 2;
const COMMON_HEIGHT = 0.45;
const COMMON_AREA = 0.035;

/**
 * Despite the name this asks for a real overlap, not for containment, so one match can be in
 * several cells at once. A cell without a box holds nothing.
 */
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
  // Each box is cut by itself and keeps its own page number; those that miss the cell vanish.
  const clipped = collectValidMatchBoxes(match).flatMap((box): PageBox[] => {
    const common = cellBox && intersectionOf(box, cellBox);
    return common ? [{ ...common, ...(box.pageNumber && { pageNumber: box.pageNumber }) }] : [];
  });
  if (!cellBox || clipped.length === 0) return undefined;
  // The old lists of boxes are taken out of the match and its meta. Left in, they would stand
  // beside the clipped box and still cover the neighbouring cells whenever only one piece remains
  // and no new list is written.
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

/**
 * Reads each page once, then decides match by match through boundMatch. The input isn't changed,
 * and the matches that stay keep their order.
 */
export function constrainMatchesToTableCells(
  matches: readonly PIIMatch[],
  cells: readonly VisualTableCell[],
): ConstrainedMatches {
  // Continuations of merged cells are left out, so that a merged cell isn't met as several.
  const usable = cells.filter(
    ({ bbox, pageNumber, isMergedContinuation }) => isValidRect(bbox) && pageNumber && !isMergedContinuation,
  );
  const result: ConstrainedMatches = { matches: [], constrainedCount: 0, suppressedCount: 0 };
  // Without usable cells there are no borders to respect, and all matches stay, in a new array.
  if (usable.length === 0) return { ...result, matches: [...matches] };

  const anchors = groupBy(matches.filter(isAnchor), pageNumberOfMatch);
  const cellsOfPages = groupBy(usable, ({ pageNumber }) => pageNumber);
  // Pages with anchors but no cells are read as well, since an anchor can rule out a match without
  // any cell.
  const pages = new Map(
    [...new Set([...cellsOfPages.keys(), ...anchors.keys()])].map((pageNumber) => [
      pageNumber,
      readPage(cellsOfPages.get(pageNumber) ?? [], anchors.get(pageNumber) ?? []),
    ]),
  );
  // Counted over all matches beforehand, so the answer doesn't depend on what the loop has left
  // out so far.
  const isRepeatedHeader = repeatedHeaders(matches);
  for (const match of matches) {
    const bounded = boundMatch(match, pages.get(pageNumberOfMatch(match)), isRepeatedHeader);
    if (bounded) result.matches.push(bounded);
    else result.suppressedCount++;
    // A clipped match is a new object and an untouched one is the same object. boundMatch must
    // keep to that, or the count goes wrong.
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

interface PlacedAnchor {
  match: PIIMatch;
  text: string;
  boxes: PageBox[];
}

/** Both lists are looked up by height, so that a match meets only what stands in its own rows. */
interface BoundedPage {
  cellsBeside(box: Rect): PlacedCell[];
  anchorsBeside(box: Rect): PlacedAnchor[];
}

/** A match that the table's structure proves; what contradicts it goes. */
function isAnchor({ meta }: PIIMatch): boolean {
  return (
    meta.visualTable === true &&
    (meta.glossaryEvidence?.confirmedByDefinition === true || meta.matchMode === 'explicit_address_field')
  );
}

function readPage(cells: readonly VisualTableCell[], anchors: readonly PIIMatch[]): BoundedPage {
  // Worked out once for the page and keyed by cell, because it takes the whole labelled table to
  // tell which cells state a type of enterprise.
  const enterpriseTypes = new Set(
    labelledTables(cells).flatMap((table) =>
      table.grid.cells.flatMap(({ cell }) => (isEnterpriseTypeCell(table, cell) ? [tableCellKey(cell)] : [])),
    ),
  );
  const placedCells = cells.map((cell, order) => {
    const isEnterpriseType = enterpriseTypes.has(tableCellKey(cell));
    // Compacted in the same way as the text of a match, so that the two can be compared by
    // inclusion.
    return { cell, text: compactLayoutText(cell.text), order, isEnterpriseType };
  });
  const placedAnchors = anchors.flatMap((match) => {
    const boxes = collectValidMatchBoxes(match);
    return boxes.length > 0 ? [{ match, text: compactLayoutText(match.original), boxes }] : [];
  });
  const cellsAt = overlapFinder(placedCells, ({ cell }) => heightSpanOf(cell.bbox));
  // The span takes in the anchor's whole table cell where it is known. A partial address on
  // another line of that cell would not meet the anchor otherwise.
  const anchorsAt = overlapFinder(placedAnchors, ({ match, boxes }) =>
    heightSpanOf(boundingBoxOfBoxes([...boxes, match.meta.tableCellBBox ?? boxes[0]])),
  );
  return {
    // Put back into page order, on which the first hit in contradicts depends.
    cellsBeside: (box) => cellsAt(heightSpanOf(box)).sort((a, b) => a.order - b.order),
    anchorsBeside: (box) => anchorsAt(heightSpanOf(box)),
  };
}

/** A company's name at the head of every page belongs to no cell. */
function repeatedHeaders(matches: readonly PIIMatch[]): (text: string) => boolean {
  const organisations = groupBy(
    matches.filter(({ type }) => type === 'org_name'),
    ({ original }) => compactLayoutText(original),
  );
  return (text) => {
    const same = organisations.get(text) ?? [];
    // Three times on one page isn't enough, nor is once on each of two pages; twice on one page
    // and once on another is.
    return same.length >= 3 && new Set(same.map(pageNumberOfMatch)).size >= 2;
  };
}

/** The match as it may stay: itself, clipped to a cell, or nothing. */
function boundMatch(
  match: PIIMatch,
  page: BoundedPage | undefined,
  isRepeatedHeader: (text: string) => boolean,
): PIIMatch | undefined {
  const boxes = collectValidMatchBoxes(match);
  if (!page || boxes.length === 0) return match;
  const text = compactLayoutText(match.original);
  const isOrganisation = match.type === 'org_name';
  // An empty text is part of any string and would be contradicted by chance, hence the check. The
  // first box alone picks the anchors; contradicts then looks at all of them.
  if (text && page.anchorsBeside(boxes[0]).some((anchor) => contradicts(anchor, match, text, boxes, page))) {
    return undefined;
  }
  const beside = boxes.map((box) => ({ box, cells: page.cellsBeside(box) }));
  const isInEnterpriseType = beside.some(({ box, cells }) =>
    cells.some(({ cell, isEnterpriseType }) => isEnterpriseType && coverageOf(box, [cell.bbox]) >= 0.7),
  );
  if (isOrganisation && isInEnterpriseType) return undefined;
  if (match.meta.visualTable && match.meta.tableCellBBox) return match;

  // Keyed by cell, so that a cell met by several boxes of the match counts once.
  const touched = new Map<string, PlacedCell>();
  for (const { box, cells } of beside) {
    for (const placed of cells) {
      const key = tableCellKey(placed.cell);
      if (!touched.has(key) && isMatchInsideTableCell(box, placed.cell)) touched.set(key, placed);
    }
  }
  // With one cell or none there is no border between cells to cross.
  if (touched.size <= 1) return match;

  // The match runs over several cells. If one of them has the whole text, the boxes were too wide
  // and are cut to it; if not, the match stays only when it is wrapped or a repeated header.
  const holder = text && holderOf(text, boxes, [...touched.values()]);
  const clipped = holder ? clipMatchToTableCell(match, holder.cell) : undefined;
  if (clipped) return clipped;
  return isWrapped(text, boxes, [...touched.values()]) || (isOrganisation && isRepeatedHeader(text))
    ? match
    : undefined;
}

/** Without ruled lines, the lines of a paragraph in a column pass for cells. What wraps there is one finding still. */
function isWrapped(text: string, boxes: readonly PageBox[], touched: readonly PlacedCell[]): boolean {
  const isWholeCells = touched.every((placed) => text.includes(placed.text));
  return !isWholeCells && boxes.some((box) => verticalOverlapRatio(box, boxes[0]) < COMMON_HEIGHT);
}

/** Of the cells with the text, the one that holds most of the match. */
function holderOf(
  text: string,
  boxes: readonly PageBox[],
  touched: readonly PlacedCell[],
): PlacedCell | undefined {
  let holder: PlacedCell | undefined;
  let largest = 0;
  // A cell wins only with a larger common area than the best so far, so on a tie the earlier one
  // stays, and a cell without common area never wins.
  for (const placed of [...touched].sort((a, b) => a.order - b.order)) {
    const common = boxes.reduce((area, box) => area + intersectionArea(box, placed.cell.bbox), 0);
    if (!placed.text.includes(text) || common <= largest) continue;
    holder = placed;
    largest = common;
  }
  return holder;
}

/**
 * True when the match is a lesser reading of what the anchor covers. An organisation rules out
 * person names and other organisations within its text and boxes; an explicit address rules out
 * shorter addresses within its cell.
 */
function contradicts(
  anchor: PlacedAnchor,
  match: PIIMatch,
  text: string,
  boxes: readonly PageBox[],
  page: BoundedPage,
): boolean {
  // Anchors are among the matches being judged, so each would meet itself here.
  if (anchor.match === match) return false;
  const { type, meta } = anchor.match;
  if (type === 'org_name') {
    return (
      (match.type === 'name_cn' || (match.type === 'org_name' && anchor.text !== text)) &&
      anchor.text.includes(text) &&
      boxes.every((box) => coverageOf(box, anchor.boxes) >= 0.8)
    );
  }
  const cellBox = meta.tableCellBBox;
  // Equal texts are repeats of the address, not contradictions.
  if (type !== 'address' || match.type !== 'address' || anchor.text === text) return false;
  if (meta.matchMode !== 'explicit_address_field' || !cellBox) return false;
  // The anchor knows only the box of its cell; the cell itself, whose text is needed, is found
  // again by nearly full coverage.
  const holder = page.cellsBeside(cellBox).find(({ cell }) => coverageOf(cellBox, [cell.bbox]) >= 0.95);
  return holder?.text.includes(text) === true && boxes.every((box) => coverageOf(box, [cellBox]) >= 0.9);
}
