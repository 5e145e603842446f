// A Word document is read twice, as running text and table by table. What the two readings found is brought together
// here; the text chain also tidies its person names and addresses with it.

import { SpanIndex, spanContains, spansOverlap } from '#main/engine/text/span-index.ts';
import {
  ADDRESS_FIELD_LABEL_PATTERN,
  extendAddressSpan,
  isPlausibleAddress,
} from '#main/engine/validators/address-span.ts';
import type { DocxStructuredUnit } from '#shared/docx/structured-input.ts';
import { maskAddressByRegion } from '#shared/entities/masked-text.ts';
import type { PIIMatch, TextSpan } from '#shared/entities/pii-match.ts';
import { normalizeForMatch } from '../normalize-for-match.ts';
import { indexTextPlaces } from './cells/text-places.ts';
import { findNonAmountNumericCells } from './numbers/numeric-cells.ts';
import { overlapFinder } from './overlap-finder.ts';
import { type GridCell, groupBy, tableGrids } from './table-grid.ts';
import {
  isTableHeaderWord,
  type LabelReader,
  labelReader,
  TABLE_ORG_HEADER_WORDS,
  TABLE_PERSON_HEADER_WORDS,
} from './table-labels.ts';
import type { TableCell } from './word/docx-tables.ts';

const positionOf = ({ position }: PIIMatch): TextSpan => position;

/**
 * A match without a source counts as one that doesn't start so.
 */
function sourceStartsWith({ meta }: PIIMatch, beginning: string): boolean {
  return meta?.source?.startsWith(beginning) ?? false;
}

function isTableMatch(match: PIIMatch): boolean {
  // Either sign is enough, since a match may carry the region or just a source with the prefix.
  return match.meta?.region === 'table' || sourceStartsWith(match, 'table_');
}

// ---- numbers that are no amounts ----

/** The places of table numbers that are not money. They are no findings: amounts that fall on them are dropped. */
export function detectDocxNonAmountNumericCells(cells: readonly TableCell[], body: string): PIIMatch[] {
  // All cells are placed, not just the numbers, because the text cells between them keep equal
  // numbers apart. The map is read by object identity, so the number search must hand back the
  // very cells it was given.
  const spans = placeCells(cells, body);
  return findNonAmountNumericCells(cells).flatMap((number): PIIMatch[] => {
    const { valueCell, columnLabel, rowLabel, reason } = number;
    const position = spans.get(valueCell);
    // A number that can't be found in the body has no place to protect.
    if (!position) return [];
    const original = body.slice(position.start, position.end);
    const { tableId, rowIndex, colIndex } = valueCell;
    const meta = {
      source: 'table_non_amount_numeric_docx',
      region: 'table',
      tableId,
      rowIndex,
      colIndex,
      label: rowLabel ?? columnLabel,
      columnLabel,
      exclusionReason: reason,
    };
    // The mask equals the original because these entries mark places and hide nothing. The type is
    // that of the amounts they are compared with.
    return [{ type: 'contract_amount', original, masked: original, position, confidence: 1, meta }];
  });
}

/** Each cell is looked for behind the one before it. */
function placeCells(cells: readonly TableCell[], body: string): Map<TableCell, TextSpan> {
  const places = indexTextPlaces(body);
  const spans = new Map<TableCell, TextSpan>();
  let cursor = 0;
  // The search relies on reading order: table, row, column. The filter makes a new array, so the
  // sort leaves the caller's cells as they are.
  const inOrder = cells
    .filter((cell) => !cell.isMergedContinuation)
    .sort((a, b) => a.tableId - b.tableId || a.rowIndex - b.rowIndex || a.colIndex - b.colIndex);
  for (const cell of inOrder) {
    const text = normalizeForMatch(cell.text).trim();
    const start = places.first(text, cursor);
    // The cursor stays put when a cell isn't found, so one missing text doesn't push the following
    // cells too far.
    if (start < 0) continue;
    // In "单位12,000\n品名\t数量\n钢板\t12,000" the cell 数量 moves the cursor to 14, so the cell 12,000 is
    // found at 18 and not at 2.
    cursor = start + text.length;
    spans.set(cell, { start, end: cursor });
  }
  return spans;
}

/**
 * Other types pass even on an excluded place, and so do amounts that table detection itself took
 * for financial ones; the rest must not touch an exclusion.
 */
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

// ---- table matches and text matches ----

/** Lays matches over others: at the same place and type the later one wins, and the evidence of both stays. */
export function mergeOverrideMatches(
  matches: readonly PIIMatch[],
  overriding: readonly PIIMatch[],
): PIIMatch[] {
  // A copy, so that neither the caller's array nor its matches change.
  const merged = [...matches];
  const keyOf = ({ type, position }: PIIMatch) => `${type}:${position.start}:${position.end}`;
  const indexes = new Map<string, number>();
  // If the matches already hold twins, the first one takes the override and the later ones stay as
  // they are.
  for (const [index, match] of merged.entries())
    if (!indexes.has(keyOf(match))) indexes.set(keyOf(match), index);
  for (const match of overriding) {
    const index = indexes.get(keyOf(match));
    if (index === undefined) {
      // A new match is entered in the index too, so a second overriding one at that place merges
      // with it instead of standing beside it.
      indexes.set(keyOf(match), merged.length);
      merged.push(match);
    } else {
      const known = merged[index]!;
      // The evidence is joined field by field; spreading the match alone would replace the whole
      // meta. Where both have a field, the overriding value wins, confidence included.
      merged[index] = { ...known, ...match, meta: { ...known.meta, ...match.meta } };
    }
  }
  return merged;
}

/**
 * Types that count as one kind when two findings are compared. A type that isn't listed, such as
 * id_card, forms its own group.
 */
const TYPE_GROUPS: Readonly<Record<string, string>> = {
  mobile: 'phone',
  landline: 'phone',
  bank_card: 'bank_account',
};
/**
 * For these types a line break inside the text is enough to drop a finding of the text chain.
 */
const TABLE_IDENTIFIER_TYPES: ReadonlySet<string> = new Set([
  'mobile',
  'phone',
  'landline',
  'id_card',
  'bank_card',
  'bank_account',
  'uscc',
]);

function typeGroupOf(type: string): string {
  return TYPE_GROUPS[type] ?? type;
}

function hasLineBreak(text: string): boolean {
  return /[\r\n]/.test(text);
}

/** Leaves the identifiers of tables to table detection. */
export function dropMatchesOverlappingTableMatches(
  matches: readonly PIIMatch[],
  tableMatches: readonly PIIMatch[],
): PIIMatch[] {
  const identifiers = tableMatches.filter(({ type }) => TABLE_IDENTIFIER_TYPES.has(type));
  const overlapping = overlapFinder(identifiers, positionOf);
  return matches.filter((match) => {
    // This comes before the line break test, so table matches pass whatever their text looks like.
    if (isTableMatch(match) || !TABLE_IDENTIFIER_TYPES.has(match.type)) return true;
    if (hasLineBreak(match.original)) return false;
    const group = typeGroupOf(match.type);
    // Overlap alone isn't enough. A phone on the digits of a bank card stays, while a bank account
    // there goes, because card and account share a group.
    return !overlapping(match.position).some(({ type }) => typeGroupOf(type) === group);
  });
}

/**
 * Measured against the shorter of the two addresses.
 */
const LEAST_ADDRESS_OVERLAP = 0.5;
const LONGEST_ORG_WITH_DEFINITION = 15;
const ADVERSARIES_RUN_TOGETHER = /诉被告|原告.{0,6}诉/; // 张三诉被告某某公司

function phoneDigits(text: string): string {
  // 86 13800138000 has 13 digits and becomes 13800138000. With 11 digits or fewer a leading 86
  // belongs to the number and stays.
  const digits = text.replace(/\D/g, '');
  return digits.length > 11 ? digits.replace(/^86/, '') : digits;
}

/** Drops text matches that repeat or contradict what table detection found. */
export function filterMatchesAgainstTableMatches(
  matches: PIIMatch[],
  tableMatches: readonly PIIMatch[],
): PIIMatch[] {
  // Without table matches nothing is checked, not even header words or line breaks.
  if (tableMatches.length === 0) return matches;
  const byType = groupBy(tableMatches, ({ type }) => type);
  // Phones are also compared by their digits, so a number the table has is dropped wherever the
  // text repeats it.
  const phones = new Set((byType.get('phone') ?? []).map(({ original }) => phoneDigits(original)));
  const finders = new Map([...byType].map(([type, list]) => [type, overlapFinder(list, positionOf)]));
  // A type that the table doesn't have gives an empty list, so the rules below need no test for
  // it.
  const overlapping = (type: string, { position }: PIIMatch) => finders.get(type)?.(position) ?? [];

  return matches.filter((match) => {
    const { type, original, position } = match;
    // The table's own matches leave here. They are tested for header words alone, or they would be
    // dropped for overlapping themselves.
    if (isTableMatch(match)) return !isTableHeaderWord(type, original);
    if (TABLE_IDENTIFIER_TYPES.has(type) && hasLineBreak(original)) return false;
    if (typeGroupOf(type) === 'phone') {
      return overlapping('phone', match).length === 0 && !phones.has(phoneDigits(original));
    }
    const text = original.replace(/\s/g, '');
    switch (type) {
      case 'contract_amount':
        return overlapping(type, match).length === 0;
      case 'name_cn':
        return !TABLE_PERSON_HEADER_WORDS.has(text);
      case 'org_name': {
        // The text chain took in words before the name: 乙方某某公司 ends with the 某某公司 of the table. An
        // equal text is no tail and may stay.
        const isTail = overlapping(type, match).some(
          (other) => other.original !== original && original.endsWith(other.original),
        );
        // An organisation that covers a person name of the table and runs on behind it, as 张三公司 at
        // 200 to 204 does over 张三 at 200 to 202. One that ends with the name isn't caught here.
        const holdsName = overlapping('name_cn', match).some(
          (name) => position.start <= name.position.start && position.end > name.position.end,
        );
        return !isTail && !holdsName && !isTableDebris(text);
      }
      case 'address':
        return !overlapping(type, match).some((other) => isSameAddress(match, other));
      default:
        return true;
    }
  });
}

/** An "organisation" that is made of the words around it. */
function isTableDebris(text: string): boolean {
  // The text comes without white space, so a header word that was set apart is still recognised.
  if (TABLE_ORG_HEADER_WORDS.has(text) || ADVERSARIES_RUN_TOGETHER.test(text)) return true;
  // A long text with the bracket that introduces a short form is a piece of a sentence; up to 15
  // characters it may stay.
  if (text.length > LONGEST_ORG_WITH_DEFINITION && /[(（]下称/.test(text)) return true;
  let headerWords = 0;
  // Each word of the set counts once, however often it occurs, and a word inside another counts
  // beside it.
  for (const word of TABLE_ORG_HEADER_WORDS) if (text.includes(word)) headerWords++;
  return headerWords >= 2;
}

function isSameAddress(match: PIIMatch, tableMatch: PIIMatch): boolean {
  const [own, other] = [match.position, tableMatch.position];
  // With 397 to 407 against 400 to 407, 7 characters are shared and the shorter address has 7, so
  // the share is 1. Half would do.
  const shared = Math.min(own.end, other.end) - Math.max(own.start, other.start);
  // The floor of 1 keeps an empty original from causing a division by zero.
  const shorter = Math.max(1, Math.min(match.original.length, tableMatch.original.length));
  // Catches a slight overlap too, if the text holds the whole address of the table.
  const isLonger = match.original !== tableMatch.original && match.original.includes(tableMatch.original);
  return shared / shorter >= LEAST_ADDRESS_OVERLAP || isLonger;
}

// ---- cells as units of the document ----

const MOST_NEARBY_LABELS = 4;
/** Enough to fill the list of any cell, even when its own label and those of its row stand in the column too. */
const COLUMN_LABELS_KEPT = 16;

/**
 * Labels are gathered once for each row and column of a table and then shared by its cells, so a
 * long column isn't searched again for every cell. One label reader serves all tables.
 */
export function buildTableCellUnits(cells: readonly TableCell[]): DocxStructuredUnit[] {
  const labels = labelReader();
  return tableGrids(cells).flatMap((grid) => {
    const columnLabels = new Map(
      [...grid.columns].map(([index, column]) => [index, distinctLabels(column, labels)]),
    );
    const rowLabels = new Map(
      [...grid.rows].map(([index, row]) => [index, row.filter(({ cell }) => labels.isLabel(cell.text))]),
    );
    return grid.cells.map((gridCell) => {
      const { rowIndex, colIndex } = gridCell.cell;
      // Relies on the grid listing the row and the column of each of its cells.
      return toUnit(gridCell, rowLabels.get(rowIndex)!, columnLabels.get(colIndex)!);
    });
  });
}

/** The first labels of a column, each text at most twice: a cell's own label doesn't count for it, its twin does. */
function distinctLabels(column: readonly GridCell[], labels: LabelReader): GridCell[] {
  const counts = new Map<string, number>();
  const kept: GridCell[] = [];
  for (const cell of column) {
    if (kept.length === COLUMN_LABELS_KEPT) break;
    const count = counts.get(cell.text) ?? 0;
    // The third cell with one text adds nothing: even if a cell skips itself, one twin is left to
    // name the label.
    if (count === 2 || !labels.isLabel(cell.cell.text)) continue;
    counts.set(cell.text, count + 1);
    kept.push(cell);
  }
  return kept;
}

function toUnit(
  gridCell: GridCell,
  rowLabels: readonly GridCell[],
  columnLabels: readonly GridCell[],
): DocxStructuredUnit {
  const { cell, text } = gridCell;
  const { tableId: tableIndex, rowIndex, colIndex, rowSpan, colSpan } = cell;
  // The nearest label to the left, which holds as long as the row is in column order.
  const rowHeaderText = rowLabels.findLast((label) => label.cell.colIndex < colIndex)?.text;
  const topLabel = columnLabels[0];
  // The topmost label heads the column, but not for itself or for cells above it. Under 联系电话 in
  // row 0 the cell in row 1 gets that header, and row 0 gets none.
  const colHeaderText = topLabel && topLabel.cell.rowIndex < rowIndex ? topLabel.text : undefined;
  // Fields are set when there is something to say, so an absent header leaves no key with an
  // undefined value.
  const context: NonNullable<DocxStructuredUnit['context']> = {};
  if (rowHeaderText) context.rowHeaderText = rowHeaderText;
  if (colHeaderText) context.colHeaderText = colHeaderText;
  const nearbyLabels = nearbyLabelsOf(gridCell, rowLabels, columnLabels);
  if (nearbyLabels.length > 0) context.nearbyLabels = nearbyLabels;
  return {
    unitId: `table-${tableIndex}-${rowIndex}-${colIndex}`,
    sourceRegion: 'table',
    kind: 'table_cell',
    text,
    anchorStatus: 'ok',
    structure: { tableIndex, rowIndex, colIndex, rowSpan, colSpan },
    context,
    anchor: { tableIndex, rowIndex, colIndex },
  };
}

function nearbyLabelsOf(gridCell: GridCell, ...lists: (readonly GridCell[])[]): string[] {
  const texts: string[] = [];
  for (const labels of lists) {
    for (const label of labels) {
      if (texts.length === MOST_NEARBY_LABELS) return texts;
      // The cell itself is left out by identity, not by text, so another cell with the same label
      // still counts. Row labels come first and can use up all four places.
      if (label !== gridCell && !texts.includes(label.text)) texts.push(label.text);
    }
  }
  return texts;
}

// ---- person names ----

/** Keeps one person name where several overlap. */
export function resolveOverlappingNameMatches(matches: PIIMatch[]): PIIMatch[] {
  const lengthOf = ({ position }: PIIMatch) => position.end - position.start;
  // At one start the surer name comes first, then the longer one. The filter has already made a
  // new array, so the input keeps its order.
  const names = matches
    .filter(({ type }) => type === 'name_cn')
    .sort(
      (a, b) =>
        a.position.start - b.position.start || b.confidence - a.confidence || lengthOf(b) - lengthOf(a),
    );
  const kept: PIIMatch[] = [];
  // The names come in the order of the text, so those that end before one never meet a later one either.
  let reachable: number[] = [];
  for (const name of names) {
    reachable = reachable.filter((index) => kept[index]!.position.end > name.position.start);
    // A name is weighed against the first kept name it overlaps and against no other.
    const rival = reachable.find((index) => spansOverlap(kept[index]!.position, name.position));
    // push returns the new length, so one less is the index of the name just added.
    if (rival === undefined) reachable.push(kept.push(name) - 1);
    else if (isBetterName(name, kept[rival]!)) kept[rival] = name;
  }
  const others = matches.filter(({ type }) => type !== 'name_cn');
  // Sorted by start, end and then type, which gives findings at one place a fixed order: name_cn
  // comes before org_name.
  return [...others, ...kept].sort(
    (a, b) =>
      a.position.start - b.position.start ||
      a.position.end - b.position.end ||
      Number(a.type > b.type) - Number(a.type < b.type),
  );
}

function isBetterName(name: PIIMatch, kept: PIIMatch): boolean {
  const [isRepaired, isKeptRepaired] = [name, kept].map(({ meta }) => Boolean(meta?.boundaryNormalizedFrom));
  // A repaired boundary outweighs confidence: 三丰 with 0.5 replaces 张三丰 with 0.95 if only 三丰 was
  // repaired.
  if (isRepaired !== isKeptRepaired) return isRepaired!;
  if (name.confidence !== kept.confidence) return name.confidence > kept.confidence;
  const isSamePlace = name.position.start === kept.position.start && name.position.end === kept.position.end;
  // With equal confidence the kept name stays unless both have the same span and the new text is
  // shorter. So 张三丰 at 0 to 3, sorted before 张三 at 0 to 2, is not replaced by it.
  return isSamePlace && name.original.length < kept.original.length;
}

// ---- addresses ----

const ADDRESS_MATCH_TYPES: ReadonlySet<string> = new Set([
  'address',
  'address_inline',
  'address_region',
  'address_street',
]);
/**
 * Stands for every address found by its label, as there is no detector score to take over.
 */
const LABELLED_ADDRESS_CONFIDENCE = 0.9;

/** Table detection knows exactly where in its cell such a match stands. */
function hasCellCoordinates(match: PIIMatch): boolean {
  const fields = ['tableId', 'rowIndex', 'colIndex', 'cellTextStart', 'cellTextEnd'];
  // The type test lets 0 through, which is a proper index for the first table, row or column.
  return isTableMatch(match) && fields.every((field) => typeof match.meta[field] === 'number');
}

/** Widens addresses to their whole length and adds those that follow an address label. */
export function applyAddressLabelAnchors(matches: PIIMatch[], text: string): PIIMatch[] {
  if (!text) return matches;
  // The order matters: the label search must see the widened spans to skip what they cover, and
  // containment can be judged when both kinds are complete.
  const widened = matches.map((match) =>
    ADDRESS_MATCH_TYPES.has(match.type) ? widenAddress(match, text) : match,
  );
  return dropContainedAddresses([...widened, ...findLabelledAddresses(widened, text)]);
}

function widenAddress(match: PIIMatch, text: string): PIIMatch {
  const { start, end } = match.position;
  // Cell addresses are exact already. A span that is empty or doesn't hold the original in this
  // text gives no ground to extend from.
  if (hasCellCoordinates(match) || !(end > start) || text.slice(start, end) !== match.original) return match;
  const wider = extendAddressSpan(text, start, end);
  // An extension that gains nothing or no longer reads as an address leaves the match untouched,
  // mask included.
  if (wider.end - wider.start <= end - start || !isPlausibleAddress(wider.text)) return match;
  return {
    ...match,
    original: wider.text,
    masked: maskAddressByRegion(wider.text),
    position: { start: wider.start, end: wider.end },
    meta: { ...match.meta, addressBoundaryExpanded: true },
  };
}

function findLabelledAddresses(matches: readonly PIIMatch[], text: string): PIIMatch[] {
  const taken = new SpanIndex();
  // Addresses of every listed type block a place, so a label in front of a known address adds no
  // second match.
  for (const { type, position } of matches) if (ADDRESS_MATCH_TYPES.has(type)) taken.add(position, position);
  const found = new Map<number, PIIMatch>();
  for (const { 0: label, index } of text.matchAll(ADDRESS_FIELD_LABEL_PATTERN)) {
    const from = index + label.length;
    // The span starts out empty right behind the label and grows from there.
    const { start, end, text: original } = extendAddressSpan(text, from, from);
    const position = { start, end };
    // Two labels may lead to the same start; the first one keeps it.
    if (!isPlausibleAddress(original) || taken.overlaps(position) || found.has(start)) continue;
    found.set(start, {
      type: 'address',
      original,
      masked: maskAddressByRegion(original),
      position,
      confidence: LABELLED_ADDRESS_CONFIDENCE,
      meta: { source: 'address_label_anchor' },
    });
  }
  return [...found.values()];
}

/** Of two addresses of which one holds the other the longer stays, but nothing may blur a cell's exact address. */
function dropContainedAddresses(matches: PIIMatch[]): PIIMatch[] {
  const addresses = matches.filter(({ type }) => ADDRESS_MATCH_TYPES.has(type));
  const lengthOf = ({ position }: PIIMatch) => position.end - position.start;
  const holdersOf = (overlapping: (span: TextSpan) => PIIMatch[], inner: PIIMatch) =>
    overlapping(inner.position).filter(
      (outer) => lengthOf(outer) > lengthOf(inner) && spanContains(outer.position, inner.position),
    );

  const dropped = new Set<PIIMatch>();
  const isInexact = (match: PIIMatch) => !hasCellCoordinates(match);
  const overlappingAny = overlapFinder(addresses, positionOf);
  // First pass: whatever holds a cell's exact address goes, unless it is exact itself.
  for (const exact of addresses.filter(hasCellCoordinates)) {
    for (const outer of holdersOf(overlappingAny, exact).filter(isInexact)) dropped.add(outer);
  }
  // An address that goes above must not take with it what it held.
  const overlappingKept = overlapFinder(
    addresses.filter((match) => !dropped.has(match)),
    positionOf,
  );
  // Second pass, among the remaining ones: the shorter goes, and here a longer cell address also
  // removes a shorter one inside it. The finder isn't updated meanwhile, which does no harm, since
  // the longest holder also holds what the middle one held.
  for (const inner of addresses) if (holdersOf(overlappingKept, inner).length > 0) dropped.add(inner);
  // Matches are told apart by identity, so other types pass and the order stays.
  return matches.filter((match) => !dropped.has(match));
}
