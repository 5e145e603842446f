// What stands in the place of a finding.

import { generateMaskedText } from '#shared/entities/masked-text.ts';
import { maskOrgNameStarContext } from '#shared/entities/org-mask.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { maskAddressByRegion } from '#shared/entities/type-masks.ts';
import { clamp } from '#shared/numbers.ts';
import { maskNameAfterFirst } from '../validators/person-name.ts';

const MAX_STARS = 8;
/** Their masks keep a part of the text, so they have to follow its final bounds. */
const PARTLY_SHOWN: ReadonlySet<string> = new Set([
  'name_cn',
  'org_name',
  'address',
  'address_label',
  'address_inline',
]);
/** Whatever rule has found one, and in whatever kind of document: it shows no more than its type does. */
const LIKE_ITS_TYPE: ReadonlySet<string> = new Set([
  ...['phone', 'mobile', 'landline', 'hotline_400_800', 'email', 'wechat_id'],
  ...['id_card', 'bank_card', 'securities_account', 'uscc', 'plate_cn'],
]);

export function isPartlyShown(type: string): boolean {
  return PARTLY_SHOWN.has(type);
}

const countShown = (mask: string): number => mask.match(/[\p{L}\p{N}]/gu)?.length ?? 0;

export function withFinalMask(match: PIIMatch): PIIMatch {
  const { type, original, meta } = match;
  if (!original || meta?.pseudonym || !(isPartlyShown(type) || LIKE_ITS_TYPE.has(type))) return match;
  const masked = maskMainChainEntity(type, original);
  // Beside a home address the last digits of an identity number tell whose it is: its rule hides them, too.
  const hidesMore =
    LIKE_ITS_TYPE.has(type) && match.masked?.includes('*') && countShown(match.masked) < countShown(masked);
  return hidesMore ? match : { ...match, masked };
}

/** The mask that the main chain gives a text of this type. */
export function maskMainChainEntity(type: string, text: string): string {
  if (LIKE_ITS_TYPE.has(type)) return generateMaskedText(type, text);
  switch (type) {
    case 'org_name':
      return maskOrgNameStarContext(text);
    case 'address':
    case 'address_label':
    case 'address_inline':
      return maskAddressByRegion(text);
    case 'name_cn':
      return maskNameAfterFirst(text);
    case 'website_url':
      return '****';
    default:
      return '*'.repeat(clamp(text.length, 1, MAX_STARS));
  }
}
