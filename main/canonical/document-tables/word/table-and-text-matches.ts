// A Word document is read twice, as running text and table by table. What the two readings found is brought together
// here.

import { overlapFinder } from '#main/engine/text/overlap-finder.ts';
import { spanContains } from '#main/engine/text/span-index.ts';
import { placedCoarsely } from '#main/entities/matches/coarse-place.ts';
import { isTableMatch } from '#main/entities/matches/table-origin.ts';
import { isPlausibleShortName } from '#main/entities/people/surnames.ts';
import { normalizeEntityType } from '#shared/entities/entity-type.ts';
import { CODE_LIKE_ENTITY_TYPES } from '#shared/entities/occurrence-boundaries.ts';
import type { PIIMatch, TextSpan } from '#shared/entities/pii-match.ts';
import { groupBy } from '#shared/group-by.ts';
import { withoutSpace } from '#shared/without-space.ts';
import { isTableHeaderWord, TABLE_ORG_HEADER_WORDS } from '../table-labels.ts';

const positionOf = ({ position }: PIIMatch): TextSpan => position;

/** Lays matches over others: at the same place and type the later one wins, and the evidence of both stays. */
export function mergeOverrideMatches(
  matches: readonly PIIMatch[],
  overriding: readonly PIIMatch[],
): PIIMatch[] {
  const merged = [...matches];
  const keyOf = ({ type, position }: PIIMatch) => `${type}:${position.start}:${position.end}`;
  const indexes = new Map<string, number>();
  for (const [index, match] of merged.entries())
    if (!indexes.has(keyOf(match))) indexes.set(keyOf(match), index);
  for (const match of overriding) {
    const index = indexes.get(keyOf(match));
    if (index === undefined) {
      indexes.set(keyOf(match), merged.length);
      merged.push(match);
    } else {
      const known = merged[index];
      merged[index] = { ...known, ...match, meta: { ...known.meta, ...match.meta } };
    }
  }
  return merged;
}

const TYPE_GROUPS: Readonly<Record<string, string>> = {
  mobile: 'phone',
  landline: 'phone',
  bank_card: 'bank_account',
};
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

const CELL_END = /[\n\t]/;
const LEAST_PART = 5;
/** Forms have a cell for each digit, or for each group of them. */
const LONGEST_GROUP = 4;

const lettersAndDigits = (text: string): number => text.replace(/[^\p{L}\p{N}]/gu, '').length;

/**
 * The text knows no cells, so the end of one and the beginning of the next can pass for one number. Whole cells were
 * judged for themselves; of others the part stays that the finding covers.
 */
export function partNumbersAtCells(
  matches: readonly PIIMatch[],
  cells: Iterable<TextSpan>,
  text: string,
): PIIMatch[] {
  const cellsAt = overlapFinder([...cells], (span) => span);
  return matches.flatMap((match) => {
    const { position } = match;
    if (isTableMatch(match) || !CODE_LIKE_ENTITY_TYPES.has(normalizeEntityType(match.type))) return [match];
    if (!CELL_END.test(text.slice(position.start, position.end))) return [match];
    const touched = cellsAt(position);
    if (touched.length === 0 || touched.some((cell) => spanContains(cell, position))) return [match];
    const lengthOf = ({ start, end }: TextSpan) => lettersAndDigits(text.slice(start, end));
    const whole = touched.filter((cell) => spanContains(position, cell));
    const lines = linesOf(text, position);
    const isInGroups = lines.every((line) => whole.some((cell) => spanContains(cell, line)));
    if (isInGroups && whole.every((cell) => lengthOf(cell) <= LONGEST_GROUP)) return [match];
    return lines
      .filter((line) => lengthOf(line) >= LEAST_PART && !whole.some((cell) => spanContains(cell, line)))
      .map((line) => placedCoarsely(match, text, line, '跨单元格，仅标记单元格内的部分'));
  });
}

function linesOf(text: string, { start, end }: TextSpan): TextSpan[] {
  return [...text.slice(start, end).matchAll(/[^\n\t]+/g)].map(({ 0: line, index }) => ({
    start: start + index,
    end: start + index + line.length,
  }));
}

/**
 * Lays matches over those of the text that were found where lines had been joined: in the cells of tables, and where a
 * paragraph's end is only the end of a line. Two names below each other can pass for one there. Such a match goes when
 * the text's own findings cover each of its lines; else it is one broken value, of which the text knows only pieces.
 */
export function mergeJoinedMatches(
  matches: readonly PIIMatch[],
  joined: readonly PIIMatch[],
  text: string,
): PIIMatch[] {
  const overlapping = overlapFinder(matches, positionOf);
  const pieces = new Set<PIIMatch>();
  const placed = joined.filter((match) => {
    const { type, position } = match;
    const lines = linesOf(text, position);
    if (lines.length < 2) return true;
    const within = overlapping(position).filter((other) => !spanContains(other.position, position));
    const whole = type === 'name_cn' ? within.filter(isWholeName) : within;
    // 张三 and 男 below each other: outside of tables nothing parts them but the name.
    if (type === 'name_cn' && !isTableMatch(match) && whole.length > 0) return false;
    // 58.3 and 6万元 are both a sum, but in one cell seldom two.
    const isTwo = lines.every((line) => whole.some((other) => spanContains(other.position, line)));
    if (isTwo && type !== 'contract_amount') return false;
    for (const other of within) {
      const isSameType = normalizeEntityType(other.type) === normalizeEntityType(type);
      if (isSameType && spanContains(position, other.position)) pieces.add(other);
    }
    return true;
  });
  return mergeOverrideMatches(
    matches.filter((match) => !pieces.has(match)),
    placed,
  );
}

/** 尉迟 is the first line of one, 尉迟景行 is one. */
function isWholeName({ type, original }: PIIMatch): boolean {
  return type !== 'name_cn' || isPlausibleShortName(withoutSpace(original));
}

/** Leaves the identifiers of tables to table detection. */
export function dropMatchesOverlappingTableMatches(
  matches: readonly PIIMatch[],
  tableMatches: readonly PIIMatch[],
): PIIMatch[] {
  const identifiers = tableMatches.filter(({ type }) => TABLE_IDENTIFIER_TYPES.has(type));
  const overlapping = overlapFinder(identifiers, positionOf);
  return matches.filter((match) => {
    if (isTableMatch(match) || !TABLE_IDENTIFIER_TYPES.has(match.type)) return true;
    const group = typeGroupOf(match.type);
    return !overlapping(match.position).some(
      ({ type, position }) => typeGroupOf(type) === group && spanContains(position, match.position),
    );
  });
}

const LEAST_ADDRESS_OVERLAP = 0.5;
const LONGEST_ORG_WITH_DEFINITION = 15;
const ADVERSARIES_RUN_TOGETHER = /诉被告|原告.{0,6}诉/; // 张三诉被告某某公司

function phoneDigits(text: string): string {
  const digits = text.replace(/\D/g, '');
  return digits.length > 11 ? digits.replace(/^86/, '') : digits;
}

/** Drops text matches that repeat or contradict what table detection found. */
export function filterMatchesAgainstTableMatches(
  matches: PIIMatch[],
  tableMatches: readonly PIIMatch[],
): PIIMatch[] {
  if (tableMatches.length === 0) return matches;
  const byType = groupBy(tableMatches, ({ type }) => type);
  const phones = new Set((byType.get('phone') ?? []).map(({ original }) => phoneDigits(original)));
  const finders = new Map([...byType].map(([type, list]) => [type, overlapFinder(list, positionOf)]));
  const overlapping = (type: string, { position }: PIIMatch) => finders.get(type)?.(position) ?? [];

  return matches.filter((match) => {
    const { type, original, position } = match;
    if (isTableMatch(match)) return !isTableHeaderWord(type, original);
    if (typeGroupOf(type) === 'phone') {
      return overlapping('phone', match).length === 0 && !phones.has(phoneDigits(original));
    }
    const text = withoutSpace(original);
    switch (type) {
      case 'contract_amount':
        return overlapping(type, match).length === 0;
      case 'name_cn':
        return !isTableHeaderWord(type, text);
      case 'org_name': {
        const isTail = overlapping(type, match).some(
          (other) => other.original !== original && original.endsWith(other.original),
        );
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
  if (TABLE_ORG_HEADER_WORDS.has(text) || ADVERSARIES_RUN_TOGETHER.test(text)) return true;
  if (text.length > LONGEST_ORG_WITH_DEFINITION && /[(（]下称/.test(text)) return true;
  let headerWords = 0;
  for (const word of TABLE_ORG_HEADER_WORDS) if (text.includes(word)) headerWords++;
  return headerWords >= 2;
}

function isSameAddress(match: PIIMatch, tableMatch: PIIMatch): boolean {
  const [own, other] = [match.position, tableMatch.position];
  const shared = Math.min(own.end, other.end) - Math.max(own.start, other.start);
  const shorter = Math.max(1, Math.min(match.original.length, tableMatch.original.length));
  const isLonger = match.original !== tableMatch.original && match.original.includes(tableMatch.original);
  return shared / shorter >= LEAST_ADDRESS_OVERLAP || isLonger;
}
