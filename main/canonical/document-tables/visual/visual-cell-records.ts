// The records that table detection makes about cells, with their place in the scanned text and on the page.

import type { PIIMatch, PIIMatchMeta, TextSpan } from '#shared/entities/pii-match.ts';
import type { Rect } from '#shared/geometry/boxes.ts';
import { deniedNames } from '../cells/cell-fields.ts';
import {
  classifyTextAnchorStatus,
  locateCellMatchBoxes,
  locateCellMatchSpan,
  type TextAnchorStatus,
} from '../cells/cell-match-location.ts';
import type { VisualSourceLabel } from '../diagrams/equity-diagrams.ts';
import { compactLayoutText } from '../layout/layout-text.ts';
import { type LayoutToken, orderLayoutTokensByPhysicalLine } from '../layout/layout-tokens.ts';
import { findNonAmountNumericCells } from '../numbers/numeric-cells.ts';
import type { VisualTableCell } from './visual-table-records.ts';

/** What a cell's match is located by. */
export interface ScannedText {
  fullText: string;
  sourceLabel: VisualSourceLabel;
  tokenById: ReadonlyMap<string, LayoutToken>;
}

/** Long numbers that look like accounts and amounts until their column is known. */
export const NUMBER_TYPES: ReadonlySet<string> = new Set(['bank_card', 'bank_account', 'contract_amount']);

interface CellPlace {
  position: TextSpan;
  textAnchorStatus: TextAnchorStatus;
  boxes: Rect[];
  /** The part of the meta data that every record about a cell has. */
  meta: PIIMatchMeta;
}

function placeInCell(
  cell: VisualTableCell,
  text: string,
  { tokenById, fullText }: ScannedText,
  cellCompactStart?: number,
): CellPlace {
  const position = locateCellMatchSpan(cell, text, tokenById, fullText, cellCompactStart);
  const textAnchorStatus = classifyTextAnchorStatus(fullText, text, position);
  const { pageNumber } = cell;
  return {
    position,
    textAnchorStatus,
    boxes: locateCellMatchBoxes(cell, text, tokenById, cellCompactStart),
    meta: { visualTable: true, pageNumber, textAnchorStatus, tableCellBBox: { ...cell.bbox, pageNumber } },
  };
}

/**
 * 青禾有限公司 of 青禾有限公司有限公: recognition has read some of a printed text a second time, under a seal or a picture, so that
 * the whole stands nowhere in the document.
 */
function firstReading({ type, original }: PIIMatch, cell: VisualTableCell, scan: ScannedText) {
  if (!scan.fullText || (type !== 'org_name' && type !== 'name_cn')) return undefined;
  const tokens = orderLayoutTokensByPhysicalLine(cell.tokenIds.flatMap((id) => scan.tokenById.get(id) ?? []));
  const [first, second] = tokens.map(({ text }) => compactLayoutText(text));
  const isReadTwice = second && first!.includes(second) && compactLayoutText(original).startsWith(first!);
  return isReadTwice ? tokens[0]!.text.trim() : undefined;
}

/** A match without a place of its own covers its cell. */
export function placeMatch(match: PIIMatch, cell: VisualTableCell, scan: ScannedText): PIIMatch {
  const found = placeInCell(cell, match.original, scan, match.meta.cellCompactStart);
  const original = found.textAnchorStatus === 'bbox-only' ? firstReading(match, cell, scan) : undefined;
  const { position, meta } = original ? placeInCell(cell, original, scan) : found;
  const isLost = found.textAnchorStatus === 'bbox-only' && found.boxes.length === 0;
  const boxes = isLost ? [cell.bbox] : found.boxes;
  const { structureConfidence, tokenIds, pageNumber } = cell;
  const [bbox] = boxes;
  const place = {
    ...(bbox && { bbox }),
    ...(boxes.length > 1 && { bboxes: boxes }),
  };
  return {
    ...match,
    ...(original && { original }),
    position,
    pageNumber,
    ...place,
    meta: {
      ...match.meta,
      ...meta,
      ...(isLost && { anchorStatus: 'approximate', anchorReason: '单元格内位置不明，已标记整个单元格' }),
      structureConfidence,
      tokenIds,
      ...place,
      ...(bbox && { visualTableBBox: bbox }),
      ...(boxes.length > 1 && { visualTableBboxes: boxes }),
    },
  };
}

function exclusion(
  type: string,
  text: string,
  reason: string,
  cell: VisualTableCell,
  scan: ScannedText,
): PIIMatch {
  const { position, boxes, meta } = placeInCell(cell, text, scan);
  const bbox = boxes[0] ?? cell.bbox;
  return {
    type,
    original: text,
    position,
    confidence: 1,
    pageNumber: cell.pageNumber,
    bbox,
    meta: { ...meta, exclusion: true, reason, bbox, visualTableBBox: bbox },
  };
}

/** Shares, areas, years and counts are no amounts, whatever the text around them says. */
export function excludeNonAmounts(batch: readonly VisualTableCell[], scan: ScannedText): PIIMatch[] {
  return findNonAmountNumericCells(batch).map(({ valueCell, original, columnLabel, rowLabel, reason }) => {
    const record = exclusion('contract_amount', original, reason, valueCell as VisualTableCell, scan);
    const { tableId, rowIndex, colIndex } = valueCell;
    const source = `table_non_amount_${scan.sourceLabel}` as const;
    const meta = { ...record.meta, source, tableId, rowIndex, colIndex, columnLabel, rowLabel };
    return { ...record, meta };
  });
}

/** 连帽 under 款式, which the text alone took for somebody */
export function excludeDenied(batch: readonly VisualTableCell[], scan: ScannedText): PIIMatch[] {
  return deniedNames(batch).map(({ valueCell, original, type }) =>
    exclusion(type, original, 'field', valueCell as VisualTableCell, scan),
  );
}

// ZL201810123456.7, 2019SR0123456
const REGISTERED_NUMBER = /^(?:(?:ZL)?\d{8,16}(?:[.．][\dX]|X)?|\d{4}SR\d{6,10})$/i;

/** The cells are those of columns that register something. */
export function excludeRegistrations(cells: readonly VisualTableCell[], scan: ScannedText): PIIMatch[] {
  return cells.flatMap((cell) => {
    const number = compactLayoutText(cell.text);
    if (!REGISTERED_NUMBER.test(number)) return [];
    return [...NUMBER_TYPES].map((type) => exclusion(type, number, 'registration_column', cell, scan));
  });
}
