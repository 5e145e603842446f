import { isSureFinding } from '#main/entities/matches/sure-finding.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { maskAddressByRegion } from '#shared/entities/type-masks.ts';
import { maskNameAfterFirst } from '../validators/person-name.ts';
import { applyOrgRules, checkFinalOrg } from './org-granular-rules.ts';
import { splitPersonTokens } from './person-list-tokens.ts';
import type { SplitDocumentType } from './split-document-type.ts';

// Plain `address` matches come from detectors that already deliver one address each.
const ADDRESS_TYPES: ReadonlySet<string> = new Set([
  'address_label',
  'address_inline',
  'address_inline2',
  'address_inline_aggressive',
  'address_region',
  'address_street',
]);
const ORG_TYPES: ReadonlySet<string> = new Set([
  'org_name',
  'org_name_party',
  'org_brand_context',
  'org_brand_app',
  'org_brand_social',
]);
const PERSON_LIST_TYPES: ReadonlySet<string> = new Set([
  'name_sequence',
  'name_trailing_list',
  'name_judicial_role_list',
]);

const LEGAL_PROSE =
  /法律|条款|规定|条例|法规|适用|解释|依据|根据|按照|当事人|义务|权利|责任|诉讼|审理|管辖|裁判|判决/;
const ADDRESS_SEPARATORS = /[\n。；;，,]+/;
const ADDRESS_WORDS = /省|市|区|县|镇|乡|村|街道|路|巷|弄|号|楼|室|层|栋|单元|组|住所|地址|居住|户籍|籍贯/;

/**
 * Cuts a compound match into the single addresses, organisations and names that a reviewer confirms one by
 * one. An empty answer drops the match.
 */
export function splitMatchToGranular(
  match: PIIMatch,
  text: string,
  documentType: SplitDocumentType,
): PIIMatch[] {
  if (match.meta?.source === 'table_engine_docx' || isPlacedVisualTableMatch(match)) return [match];
  if (isSureFinding(match)) return [match];
  if (ADDRESS_TYPES.has(match.type)) return splitAddress(match, text);
  if (PERSON_LIST_TYPES.has(match.type)) return splitPersonList(match, text, documentType);
  if (!ORG_TYPES.has(match.type)) return [match];
  const outcome = applyOrgRules(match, text, documentType === 'contract');
  if (Array.isArray(outcome)) return outcome;
  return outcome.type === 'org_name' ? checkFinalOrg(outcome, text) : [outcome];
}

function isPlacedVisualTableMatch({ meta, bbox, bboxes }: PIIMatch): boolean {
  if (meta?.visualTable !== true) return false;
  return Boolean(bbox ?? meta.bbox) || Boolean(bboxes?.length) || Boolean(meta.bboxes?.length);
}

function splitAddress(match: PIIMatch, text: string): PIIMatch[] {
  const { original } = match;
  if (LEGAL_PROSE.test(original)) {
    if (original.length > 100) return [];
    if (original.length > 30) return [match];
  }
  const pieces = original
    .split(ADDRESS_SEPARATORS)
    .map((piece) => piece.trim())
    .filter((piece) => piece.length >= 4 && ADDRESS_WORDS.test(piece));
  return cutPieces(match, text, pieces, maskAddressByRegion);
}

function splitPersonList(match: PIIMatch, text: string, documentType: SplitDocumentType): PIIMatch[] {
  return cutPieces(match, text, splitPersonTokens(match.original, documentType), maskNameAfterFirst);
}

/** One match per piece, in order; the whole match when there is nothing to cut. */
function cutPieces(
  match: PIIMatch,
  text: string,
  pieces: readonly string[],
  mask: (piece: string) => string,
): PIIMatch[] {
  const { start, end } = match.position;
  const place = (piece: string, index: number): PIIMatch => ({
    ...match,
    original: piece,
    masked: mask(piece),
    position: { start: start + index, end: start + index + piece.length },
  });
  if (pieces.length === 0) return [match];
  if (pieces.length === 1) {
    const [piece] = pieces as [string];
    return piece === match.original ? [match] : [place(piece, match.original.indexOf(piece))];
  }
  const covered = text.slice(start, end);
  const found: PIIMatch[] = [];
  let cursor = 0;
  for (const piece of pieces) {
    const index = covered.indexOf(piece, cursor);
    if (index < 0) continue;
    found.push(place(piece, index));
    cursor = index + piece.length;
  }
  return found.length > 0 ? found : [match];
}
