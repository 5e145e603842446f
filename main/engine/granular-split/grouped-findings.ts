// For callers outside the application, whose detectors report a list of addresses, of people or of firms as one finding.
import { generateMaskedText } from '#shared/entities/masked-text.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { splitCandidates } from './org-granular-rules.ts';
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
const PERSON_LIST_TYPES: ReadonlySet<string> = new Set([
  'name_sequence',
  'name_trailing_list',
  'name_judicial_role_list',
]);
const BRAND_TYPES: ReadonlySet<string> = new Set(['org_brand_context', 'org_brand_app', 'org_brand_social']);

const LEGAL_PROSE =
  /法律|条款|规定|条例|法规|适用|解释|依据|根据|按照|当事人|义务|权利|责任|诉讼|审理|管辖|裁判|判决/;
const ADDRESS_SEPARATORS = /[\n。；;，,]+/;
const ADDRESS_WORDS = /省|市|区|县|镇|乡|村|街道|路|巷|弄|号|楼|室|层|栋|单元|组|住所|地址|居住|户籍|籍贯/;

/** One match for each address, person or firm of a list. Any other finding stays as it is. */
export function splitGroupedFinding(
  match: PIIMatch,
  text: string,
  documentType: SplitDocumentType,
): PIIMatch[] {
  const { type, original } = match;
  if (ADDRESS_TYPES.has(type)) return splitAddresses(match, text);
  if (PERSON_LIST_TYPES.has(type)) return cutPieces(match, text, splitPersonTokens(original, documentType));
  const isContract = documentType === 'contract';
  // Brand names in a contract are goods, not parties.
  if (BRAND_TYPES.has(type) && isContract) return [];
  if (!BRAND_TYPES.has(type) && type !== 'org_name_party') return [match];
  const outcome = splitCandidates(match, { text, isContract });
  return Array.isArray(outcome) ? outcome.map(withOwnMask) : [outcome];
}

function splitAddresses(match: PIIMatch, text: string): PIIMatch[] {
  const { original } = match;
  if (LEGAL_PROSE.test(original)) {
    if (original.length > 100) return [];
    if (original.length > 30) return [match];
  }
  const pieces = original
    .split(ADDRESS_SEPARATORS)
    .map((piece) => piece.trim())
    .filter((piece) => piece.length >= 4 && ADDRESS_WORDS.test(piece));
  return cutPieces(match, text, pieces);
}

/** One match per piece, in order; the whole match when there is nothing to cut. */
function cutPieces(match: PIIMatch, text: string, pieces: readonly string[]): PIIMatch[] {
  const { start, end } = match.position;
  const place = (piece: string, index: number): PIIMatch =>
    withOwnMask({
      ...match,
      original: piece,
      position: { start: start + index, end: start + index + piece.length },
    });
  if (pieces.length === 0) return [match];
  if (pieces.length === 1) {
    const [piece] = pieces;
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

/** The mask of a whole list fits none of its parts. */
function withOwnMask(match: PIIMatch): PIIMatch {
  return { ...match, masked: generateMaskedText(match.type, match.original) };
}
