// Places what was found in table cells in the running text of the document.

import { placedCoarsely } from '#main/entities/matches/coarse-place.ts';
import type { PIIMatch, TextSpan } from '#shared/entities/pii-match.ts';
import { isPlausibleCellValueForType } from './cells/cell-values.ts';
import { compactCellText } from './table-grid.ts';
import { placeCells } from './word/cell-places.ts';
import { type TableCell, tableCellKey } from './word/docx-tables.ts';

/** What is put together from several cells begins in its own and is no longer than a row. */
const ROW_REACH = 400;
const AMOUNT_END_REACH = 6;

export function isSignatureMatch({ meta }: PIIMatch): boolean {
  return meta.source?.startsWith('table_signature_') ?? false;
}

/** A value may run over the lines of its cell. Left out is only what stands nowhere in the text. */
export function anchorTableMatchesToBody(
  body: string,
  matches: readonly PIIMatch[],
  cells: readonly TableCell[],
): PIIMatch[] {
  const { spaceless, spans } = placeCells(cells, body);
  return matches.flatMap((match) => {
    const value = compactCellText(match.original);
    if (!value) return [];
    const cell = spans.get(tableCellKey(match.meta));
    const from = cell?.start ?? 0;
    const span =
      spaceless.find(value, from, (place) => !cutsNumber(body, place)) ?? spaceless.find(value, from);
    if (span && (!cell || span.end <= cell.end + ROW_REACH)) return [placedAt(match, body, span)];
    return cell ? [placedCoarsely(match, body, cell, '单元格内位置不明，已标记整个单元格')] : [];
  });
}

function placedAt(match: PIIMatch, body: string, found: TextSpan): PIIMatch {
  const span = match.type === 'address' ? withoutLinesBefore(body, found) : found;
  const text = body.slice(span.start, span.end);
  if (isSignatureMatch(match)) {
    const meta = text === match.original ? match.meta : { ...match.meta, fragmentedBodyText: text };
    return { ...match, position: span, meta };
  }
  const wider = match.type === 'contract_amount' && widenAmountSpan(body, span.start, span.end);
  if (!wider) return { ...match, original: text, position: span };
  return {
    ...match,
    original: wider.text,
    position: { start: wider.start, end: wider.end },
  };
}

/** 500 in 1500 */
function cutsNumber(body: string, { start, end }: TextSpan): boolean {
  return (
    /\d\d/.test(body.slice(Math.max(0, start - 1), start + 1)) || /\d\d/.test(body.slice(end - 1, end + 1))
  );
}

const ADDRESS_SIGN = /[省市区县州旗镇乡村路街道巷弄号楼室栋幢座层]/;

/** The cell has no sign between its paragraphs, so the name above an address looks like its beginning. */
function withoutLinesBefore(body: string, { start, end }: TextSpan): TextSpan {
  for (const { 0: line, index } of body.slice(start, end).matchAll(/[^\n]+/g)) {
    if (ADDRESS_SIGN.test(line)) return { start: start + index, end };
  }
  return { start, end };
}

export interface AmountSpan extends TextSpan {
  text: string;
}

/** Takes in the digits and the units around an amount: of 1,000元整 the table may give only 1,000. */
export function widenAmountSpan(text: string, start: number, end: number): AmountSpan | undefined {
  if (start < 0 || end <= start || end > text.length) return undefined;
  let from = start;
  while (from > 0 && /\d/.test(text[from - 1])) from--;
  // A number behind a gap is the next cell.
  const digits = /(?:[\d,，.]|[ \t]+(?![ \t\d]))*/y;
  digits.lastIndex = end;
  const to = end + digits.exec(text)![0].length;
  const unit = /^[亿万千百]?元?[整正]?/.exec(text.slice(to, to + AMOUNT_END_REACH))![0];
  const amount = text.slice(from, to + unit.length).trimEnd();
  return isPlausibleCellValueForType('contract_amount', amount)
    ? { text: amount, start: from, end: from + amount.length }
    : undefined;
}
