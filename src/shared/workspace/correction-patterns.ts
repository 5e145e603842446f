import { fnv1aBase36 } from '../fnv-hash.ts';
import { withoutSpace } from '../without-space.ts';
import type { StoredCorrection } from './snapshot.ts';

const GENERIC_WORDS = new Set(
  '公司 有限公司 集团 中国 项目 合同 甲方 乙方 本人 本案 金额 地址 电话 邮箱 银行 账号'.split(' '),
);
const RISKY_FORMS = [
  /** "(2024)12-3%" */
  /^[\d.,，。%％￥¥$()（）+\-/]+$/,
  /** "1,200万元" */
  /^[\d.,]+(?:元|万元|亿元|人民币|美元)?$/,
  /** What a recognition couldn't read, or a blank in a form: "张??", "张__" */
  /\ufffd|\?\?|__/,
  /** May be the start of a longer word or number: "合同A1" */
  /[A-Za-z0-9]$/,
];

export function normalizePattern(pattern: string): string {
  return withoutSpace(pattern.normalize('NFKC'));
}

/** "high": as a rule of its own the text would hit much that isn't meant. */
export function patternRisk(pattern: string): StoredCorrection['risk'] {
  const text = normalizePattern(pattern);
  return text.length <= 2 || GENERIC_WORDS.has(text) || RISKY_FORMS.some((form) => form.test(text))
    ? 'high'
    : 'normal';
}

export type CorrectionIdentity = Pick<StoredCorrection, 'kind' | 'normalizedPattern' | 'entityType'>;

export function correctionKey({ kind, normalizedPattern, entityType }: CorrectionIdentity): string {
  return `${kind}|${normalizedPattern}|${entityType}`;
}

/** FNV-1a of the key, so that every build of a snapshot gives a correction the same id. */
export function correctionId(correction: CorrectionIdentity): string {
  return `correction-${fnv1aBase36(correctionKey(correction))}`;
}
