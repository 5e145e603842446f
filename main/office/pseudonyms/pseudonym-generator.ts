import { normalizeEntityType } from '#shared/entities/entity-type.ts';
import { normalizeEntityIdentityText } from '#shared/entities/identity-text.ts';

/** The labels are all distinct, so a counter per type is also a counter per label. */
export const PSEUDONYM_TYPE_LABELS = {
  website_url: '网址',
  name_cn: '姓名',
  org_name: '机构',
  phone: '联系',
  id_card: '证件',
  bank_card: '账号',
  address: '地址',
  email: '邮箱',
  uscc: '代码',
  wechat_id: '微信',
  plate_cn: '车牌',
  securities_account: '证券',
  case_number: '案号',
  cert_no: '证照',
  patent_no: '专利',
  filing_no: '备案',
  contract_amount: '金额',
  other: '其他',
} as const;

export type PseudonymType = keyof typeof PSEUDONYM_TYPE_LABELS;

/** The readable placeholder of one entity: 【姓名001】 */
export type PseudonymToken = string;

function isPseudonymType(type: string): type is PseudonymType {
  return Object.hasOwn(PSEUDONYM_TYPE_LABELS, type);
}

export function normalizePseudonymType(type?: string | null): PseudonymType {
  const folded = normalizeEntityType(type);
  return isPseudonymType(folded) ? folded : 'other';
}

const identityOf = (raw?: string | null): string => normalizeEntityIdentityText(raw);

/** Equal answers mean the same entity. One rule serves every type; callers still name what they pass. */
export const EntityIdentityNormalizer = {
  normalize: (_type: string, raw?: string | null, _context?: unknown): string => identityOf(raw),
  normalizeName: (raw?: string | null, _context?: unknown): string => identityOf(raw),
  normalizeOrg: (raw?: string | null, _context?: unknown): string => identityOf(raw),
  normalizePhone: identityOf,
  normalizeEmail: identityOf,
  normalizeIdCard: identityOf,
  normalizeBankCard: identityOf,
  normalizeAddress: identityOf,
  normalizeAmount: identityOf,
  normalizeMany: <T extends { type: string; raw: string }>(
    items: readonly T[],
    _context?: unknown,
  ): (T & { normalized: string })[] => items.map((item) => ({ ...item, normalized: identityOf(item.raw) })),
};

/** Hands out the tokens of one document. A number that a reserved token already has is passed over. */
export class PseudonymGenerator {
  readonly #counters = new Map<PseudonymType, number>();
  readonly #reserved = new Set<PseudonymToken>();

  reserve(token?: PseudonymToken | null): void {
    if (token) this.#reserved.add(token);
  }

  generate(type: string): PseudonymToken {
    const key = isPseudonymType(type) ? type : 'other';
    let token: PseudonymToken;
    do {
      const count = (this.#counters.get(key) ?? 0) + 1;
      this.#counters.set(key, count);
      token = `【${PSEUDONYM_TYPE_LABELS[key]}${String(count).padStart(3, '0')}】`;
    } while (this.#reserved.has(token));
    this.#reserved.add(token);
    return token;
  }

  reset(): void {
    this.#counters.clear();
    this.#reserved.clear();
  }

  getCounters(): Partial<Record<PseudonymType, number>> {
    return Object.fromEntries(this.#counters);
  }
}
