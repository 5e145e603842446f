// Places what was found in table cells in the running text of the document.

import { lazily } from '#main/base/lazily.ts';
import { normalizeForMatch } from '#main/entities/normalize-for-match.ts';
import { countBefore } from '#shared/count-before.ts';
import type { PIIMatch, TextSpan } from '#shared/entities/pii-match.ts';
import { isPlausibleCellValueForType, maskTableCellValue } from './cells/cell-values.ts';
import { indexTextPlaces, type TextPlaces } from './cells/text-places.ts';
import { toLabelKey } from './table-labels.ts';
import { tableCellKey } from './word/docx-tables.ts';

const HINT_REACH = 160;
const AFTER_HINT_REACH = 80;
const AMOUNT_END_REACH = 6;

export function isSignatureMatch({ meta }: PIIMatch): boolean {
  return meta.source?.startsWith('table_signature_') ?? false;
}

/**
 * The matches come in the order of the tables, so each is looked for behind the one before. What can't be found is
 * left out.
 */
export function anchorTableMatchesToBody(body: string, matches: readonly PIIMatch[]): PIIMatch[] {
  const places = indexTextPlaces(body);
  const spaced = lazily(() => indexWithoutSpace(body));
  /** A value that two detectors found in one cell stands in one place. */
  const placesInCells = new Map<string, TextSpan>();
  const placed: PIIMatch[] = [];
  let cursor = 0;
  for (const match of matches) {
    if (!match.original) continue;
    const key = `${tableCellKey(match.meta)}:${match.original}`;
    let span = placesInCells.get(key) ?? findValue(places, match, cursor);
    let fragmentedBodyText: string | undefined;
    // A cell often holds one address in several paragraphs; other values of a cell with several stand for themselves.
    const isBroken = !span && match.type === 'address';
    if (!span && (isBroken || isSignatureMatch(match))) {
      span = spaced().find(match.original, cursor) ?? spaced().find(match.original, 0);
      if (span && isBroken) span = withoutLinesBefore(body, span);
      else if (span) fragmentedBodyText = body.slice(span.start, span.end);
    }
    // The body keeps a blank between two words that the text of the cell has lost.
    const gapped = span ? undefined : spaced().find(match.original, cursor);
    if (gapped && !body.slice(gapped.start, gapped.end).includes('\n')) span = gapped;
    if (!span) continue;
    if (!gapped) placesInCells.set(key, span);
    const wider = match.type === 'contract_amount' && widenAmountSpan(body, span.start, span.end);
    const position = wider ? { start: wider.start, end: wider.end } : { start: span.start, end: span.end };
    cursor = position.end;
    placed.push({
      ...match,
      ...((isBroken || gapped) && { original: body.slice(span.start, span.end) }),
      ...(wider && { original: wider.text, masked: maskTableCellValue(match.type, wider.text) }),
      position,
      meta: fragmentedBodyText ? { ...match.meta, fragmentedBodyText } : match.meta,
    });
  }
  return placed;
}

const ADDRESS_SIGN = /[省市区县州旗镇乡村路街道巷弄号楼室栋幢座层]/;

/** The cell has no sign between its paragraphs, so the name above an address looks like its beginning. */
function withoutLinesBefore(body: string, { start, end }: TextSpan): TextSpan {
  for (const { 0: line, index } of body.slice(start, end).matchAll(/[^\n]+/g)) {
    if (ADDRESS_SIGN.test(line)) return { start: start + index, end };
  }
  return { start, end };
}

function findValue(places: TextPlaces, { original, meta }: PIIMatch, cursor: number): TextSpan | undefined {
  const hintOf = (value: unknown) => (typeof value === 'string' ? normalizeForMatch(value).trim() : '');
  const attempts = [
    () => findBeforeHint(places, original, hintOf(meta.anchorAfterHint), cursor),
    () => findBehindHint(places, original, hintOf(meta.anchorHint), cursor),
    () => findBehind(places, original, toLabelKey(meta.label ?? ''), cursor),
    () => places.first(original, cursor),
    () => places.first(original),
  ];
  for (const attempt of attempts) {
    const start = attempt();
    if (start >= 0) return { start, end: start + original.length };
  }
  return undefined;
}

/** The value behind the first place of another text. */
function findBehind(places: TextPlaces, value: string, before: string, from: number): number {
  const start = places.first(before, from);
  return start < 0 ? -1 : places.first(value, start + before.length);
}

function findBeforeHint(places: TextPlaces, value: string, hint: string, cursor: number): number {
  if (!hint) return -1;
  for (const from of [cursor, 0]) {
    let start = places.first(value, from);
    while (start >= 0) {
      const end = start + value.length;
      const next = places.first(hint, end);
      if (next < 0) break;
      if (next - end < AFTER_HINT_REACH) return start;
      // No earlier place of the value can be near enough to this hint.
      start = places.first(value, Math.max(start + 1, next - AFTER_HINT_REACH - value.length + 1));
    }
  }
  return -1;
}

function findBehindHint(places: TextPlaces, value: string, hint: string, cursor: number): number {
  if (!hint) return -1;
  const last = places.last(hint, cursor);
  if (last >= 0) {
    const start = places.first(value, Math.max(cursor, last + hint.length));
    if (start >= 0 && start - last <= HINT_REACH) return start;
  }
  const next = findBehind(places, value, hint, cursor);
  return next >= 0 ? next : findBehind(places, value, hint, 0);
}

/** Finds a name whose characters are set apart: 张　三 */
function indexWithoutSpace(body: string): { find(name: string, from: number): TextSpan | undefined } {
  const origins: number[] = [];
  let compact = '';
  for (const { 0: stretch, index } of body.matchAll(/\S+/g)) {
    compact += stretch;
    for (let offset = 0; offset < stretch.length; offset++) origins.push(index + offset);
  }
  const places = indexTextPlaces(compact);
  return {
    find(name, from) {
      const start = places.first(
        name,
        countBefore(origins, from, (origin) => origin),
      );
      return start < 0 ? undefined : { start: origins[start], end: origins[start + name.length - 1] + 1 };
    },
  };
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
