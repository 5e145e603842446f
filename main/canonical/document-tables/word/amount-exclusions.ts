// Numbers in the tables of a document that look like money and are none, and words that look like names where the header
// says that there are none.

import { SpanIndex, spanContains } from '#main/engine/text/span-index.ts';
import { isListedWord } from '#main/entities/fields/listed-words.ts';
import { isForcedFinding } from '#main/entities/matches/sure-finding.ts';
import { sourceStartsWith } from '#main/entities/matches/table-origin.ts';
import type { PIIMatch, PIIMatchMeta, TextSpan } from '#shared/entities/pii-match.ts';
import { cellsOfWords, deniedNames } from '../cells/cell-fields.ts';
import { findNonAmountNumericCells } from '../numbers/numeric-cells.ts';
import { placeCells } from './cell-places.ts';
import { type TableCell, tableCellKey } from './docx-tables.ts';

const LISTED_WORDS = 'listed_words';

/** The places of table values that are not what they seem. They are no findings: what falls on them is dropped. */
export function detectDocxNonAmountNumericCells(cells: readonly TableCell[], body: string): PIIMatch[] {
  const { spans } = placeCells(cells, body);
  return excludedValues(cells, body, ({ tableId, rowIndex, colIndex }) =>
    spans.get(tableCellKey({ tableId, rowIndex, colIndex })),
  );
}

/** The same for tables whose cells have their places in `text` already. */
export function excludedValues(
  read: readonly TableCell[],
  text: string,
  placeOf: (cell: TableCell) => TextSpan | undefined,
): PIIMatch[] {
  const cells = withOwnHeadings(read);
  const exclusion = (type: string, cell: TableCell, meta: PIIMatchMeta): PIIMatch[] => {
    const position = placeOf(cell);
    if (!position) return [];
    const original = text.slice(position.start, position.end);
    const { tableId, rowIndex, colIndex } = cell;
    const place = { region: 'table', tableId, rowIndex, colIndex } as const;
    return [{ type, original, position, confidence: 1, meta: { ...place, ...meta } }];
  };
  return [
    ...findNonAmountNumericCells(cells).flatMap(({ valueCell, columnLabel, rowLabel, reason }) =>
      exclusion('contract_amount', valueCell, {
        label: rowLabel ?? columnLabel,
        columnLabel,
        exclusionReason: reason,
      }),
    ),
    ...deniedNames(cells).flatMap(({ type, valueCell }) =>
      exclusion(type, valueCell, { exclusionReason: 'field' }),
    ),
    ...cellsOfWords(cells).flatMap(({ cell, heading }) =>
      exclusion('other', cell, { exclusionReason: LISTED_WORDS, label: heading }),
    ),
  ];
}

/** A table without a header may go on with the one above it or be another: its heading tells what to look for, and rules nothing out. */
function withOwnHeadings(cells: readonly TableCell[]): readonly TableCell[] {
  if (!cells.some((cell) => cell.headingsAbove)) return cells;
  return cells.map((cell) => ({ ...cell, headingsAbove: undefined }));
}

export function dropAmountsInsideExclusions(
  matches: PIIMatch[],
  exclusions: readonly PIIMatch[],
): PIIMatch[] {
  if (exclusions.length === 0) return matches;
  const excluded = new SpanIndex<PIIMatch>();
  for (const match of exclusions) excluded.add(match.position, match);
  return matches.filter((match) => {
    if (isForcedFinding(match) || sourceStartsWith(match, 'table_financial_amount_')) return true;
    // An amount may be a part of such a number; a name is the whole cell.
    const isHit = ({ type, original, position, meta }: PIIMatch) =>
      meta.exclusionReason === LISTED_WORDS
        ? isListedWord(meta.label ?? '', original, match) && spanContains(position, match.position)
        : type === match.type && (type === 'contract_amount' || spanContains(match.position, position));
    return !excluded.firstOverlapping(match.position, isHit);
  });
}
