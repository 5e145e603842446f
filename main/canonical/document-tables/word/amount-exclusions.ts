// Numbers in the tables of a Word document that look like money and are none.

import { SpanIndex } from '#main/engine/text/span-index.ts';
import { sourceStartsWith } from '#main/entities/matches/table-origin.ts';
import type { PIIMatch, PIIMatchMeta } from '#shared/entities/pii-match.ts';
import { findNonAmountNumericCells } from '../numbers/numeric-cells.ts';
import { placeCells } from './cell-places.ts';
import { type TableCell, tableCellKey } from './docx-tables.ts';

/** The places of table numbers that are not money. They are no findings: amounts that fall on them are dropped. */
export function detectDocxNonAmountNumericCells(cells: readonly TableCell[], body: string): PIIMatch[] {
  const { spans } = placeCells(cells, body);
  return findNonAmountNumericCells(cells).flatMap((number): PIIMatch[] => {
    const { valueCell, columnLabel, rowLabel, reason } = number;
    const position = spans.get(tableCellKey(valueCell));
    if (!position) return [];
    const original = body.slice(position.start, position.end);
    const { tableId, rowIndex, colIndex } = valueCell;
    const meta: PIIMatchMeta = {
      source: 'table_non_amount_numeric_docx',
      region: 'table',
      tableId,
      rowIndex,
      colIndex,
      label: rowLabel ?? columnLabel,
      columnLabel,
      exclusionReason: reason,
    };
    return [{ type: 'contract_amount', original, masked: original, position, confidence: 1, meta }];
  });
}

export function dropAmountsInsideExclusions(
  matches: PIIMatch[],
  exclusions: readonly PIIMatch[],
): PIIMatch[] {
  if (exclusions.length === 0) return matches;
  const excluded = new SpanIndex();
  for (const { position } of exclusions) excluded.add(position, position);
  return matches.filter(
    (match) =>
      match.type !== 'contract_amount' ||
      sourceStartsWith(match, 'table_financial_amount_') ||
      !excluded.overlaps(match.position),
  );
}
