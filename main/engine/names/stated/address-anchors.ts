import { overlapFinder } from '#main/engine/text/overlap-finder.ts';
import { SpanIndex, spanContains } from '#main/engine/text/span-index.ts';
import {
  ADDRESS_FIELD_LABEL_PATTERN,
  extendAddressSpan,
  isPlausibleAddress,
} from '#main/engine/validators/address-span.ts';
import { isTableMatch } from '#main/entities/matches/table-origin.ts';
import type { PIIMatch, TextSpan } from '#shared/entities/pii-match.ts';

const positionOf = ({ position }: PIIMatch): TextSpan => position;

const ADDRESS_MATCH_TYPES: ReadonlySet<string> = new Set([
  'address',
  'address_inline',
  'address_region',
  'address_street',
]);
const LABELLED_ADDRESS_CONFIDENCE = 0.9;

/** Table detection knows exactly where in its cell such a match stands. */
function hasCellCoordinates(match: PIIMatch): boolean {
  const { tableId, rowIndex, colIndex, cellTextStart, cellTextEnd } = match.meta;
  const coordinates = [tableId, rowIndex, colIndex, cellTextStart, cellTextEnd];
  return isTableMatch(match) && coordinates.every((coordinate) => typeof coordinate === 'number');
}

/** Widens addresses to their whole length and adds those that follow an address label. */
export function applyAddressLabelAnchors(matches: PIIMatch[], text: string): PIIMatch[] {
  if (!text) return matches;
  const widened = matches.map((match) =>
    ADDRESS_MATCH_TYPES.has(match.type) ? widenAddress(match, text) : match,
  );
  const all = [...widened, ...findLabelledAddresses(widened, text)];
  return dropContainedAddresses(all);
}

function widenAddress(match: PIIMatch, text: string): PIIMatch {
  const { start, end } = match.position;
  if (hasCellCoordinates(match) || !(end > start) || text.slice(start, end) !== match.original) return match;
  const wider = extendAddressSpan(text, start, end);
  if (wider.end - wider.start <= end - start || !isPlausibleAddress(wider.text)) return match;
  return {
    ...match,
    original: wider.text,
    position: { start: wider.start, end: wider.end },
    meta: { ...match.meta, addressBoundaryExpanded: true },
  };
}

function findLabelledAddresses(matches: readonly PIIMatch[], text: string): PIIMatch[] {
  const taken = new SpanIndex();
  for (const { type, position } of matches) if (ADDRESS_MATCH_TYPES.has(type)) taken.add(position, position);
  const found = new Map<number, PIIMatch>();
  for (const { 0: label, index } of text.matchAll(ADDRESS_FIELD_LABEL_PATTERN)) {
    const from = index + label.length;
    const { start, end, text: original } = extendAddressSpan(text, from, from);
    const position = { start, end };
    if (!isPlausibleAddress(original) || taken.overlaps(position) || found.has(start)) continue;
    found.set(start, {
      type: 'address',
      original,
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
  for (const exact of addresses.filter(hasCellCoordinates)) {
    for (const outer of holdersOf(overlappingAny, exact).filter(isInexact)) dropped.add(outer);
  }
  // An address that goes above must not take with it what it held.
  const overlappingKept = overlapFinder(
    addresses.filter((match) => !dropped.has(match)),
    positionOf,
  );
  for (const inner of addresses) if (holdersOf(overlappingKept, inner).length > 0) dropped.add(inner);
  return matches.filter((match) => !dropped.has(match));
}
