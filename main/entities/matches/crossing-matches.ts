import { type EntityType, normalizeEntityType } from '#shared/entities/entity-type.ts';
import { CODE_LIKE_ENTITY_TYPES } from '#shared/entities/occurrence-boundaries.ts';
import type { PIIMatch, TextSpan } from '#shared/entities/pii-match.ts';

/** What comes first keeps its bounds; before all of them stand numbers, which have a form of their own. */
const BY_CERTAINTY: readonly EntityType[] = [
  'case_number',
  'name_cn',
  'org_name',
  'address',
  'contract_amount',
];
/** 号, 的: such a rest tells nothing. */
const IS_TELLING = /\d|[\p{L}\p{N}].*[\p{L}\p{N}]/su;

function rankOf({ type, meta }: PIIMatch): number {
  if (meta.forceDetected) return -2;
  const folded = normalizeEntityType(type);
  if (CODE_LIKE_ENTITY_TYPES.has(folded)) return -1;
  const rank = BY_CERTAINTY.indexOf(folded);
  return rank < 0 ? BY_CERTAINTY.length : rank;
}

/**
 * Two findings that share a part and have more on either side would each mask the other's piece, and the user would be
 * asked which of them counts. Of one type they are one finding; of two the surer one stays whole, and the other keeps
 * the rest. What stands within another finding stays: the choice of types decides about it.
 */
export function settleCrossings(matches: readonly PIIMatch[], text: string): PIIMatch[] {
  const spanned = (match: PIIMatch, start: number, end: number): PIIMatch => ({
    ...match,
    original: text.slice(start, end),
    position: { start, end },
  });
  const settled: (PIIMatch | undefined)[] = [...matches];
  const inOrder = matches.map((_, index) => index).sort((a, b) => startOf(matches[a]) - startOf(matches[b]));
  let open: number[] = [];
  for (const index of inOrder) {
    open = open.filter((other) => settled[other] && settled[other].position.end > startOf(matches[index]));
    for (const other of open) {
      const [first, second] = [settled[other], settled[index]];
      if (!first || !second || !isCrossing(first.position, second.position)) continue;
      const { start, end } = second.position;
      if (normalizeEntityType(first.type) === normalizeEntityType(second.type)) {
        settled[other] = spanned(first, first.position.start, end);
        settled[index] = undefined;
      } else if (rankOf(first) <= rankOf(second)) settled[index] = spanned(second, first.position.end, end);
      else settled[other] = spanned(first, first.position.start, start);
    }
    open.push(index);
  }
  return settled.filter(
    (match, index): match is PIIMatch =>
      match !== undefined && (match === matches[index] || IS_TELLING.test(match.original)),
  );
}

const startOf = ({ position }: PIIMatch): number => position.start;

function isCrossing(a: TextSpan, b: TextSpan): boolean {
  return a.start < b.start && b.start < a.end && a.end < b.end;
}
