import { type ParsedAmount, parsePlainAmount } from '#shared/entities/plain-amount.ts';
import { withoutSpace } from '#shared/without-space.ts';
import { type AmountMeta, amountFuzzContext } from './amount-context.ts';

const AFTER_LIMIT_WORD = /(?:不少于|至少|至多|超过|低于|高于|上限|下限|[<>≤≥])[:：]?$/; // 不超过：
const AFTER_RANGE_START = /[\d元万亿][至到\-—~～]$/; // 50元至
const BEFORE_RANGE_END = /^[至到\-—~～][\d¥￥]/; // 至200元

/** Null for what is no plain amount, and for limits and ends of ranges, whose meaning a rounding would change. */
export function parseAmountText(text: string, context?: AmountMeta | null): ParsedAmount | null {
  const { unit = '', amountFuzzContextBefore, amountFuzzContextAfter } = amountFuzzContext(context);
  const before = withoutSpace(amountFuzzContextBefore);
  if (AFTER_LIMIT_WORD.test(before) || AFTER_RANGE_START.test(before)) return null;
  if (BEFORE_RANGE_END.test(withoutSpace(amountFuzzContextAfter))) return null;
  return parsePlainAmount(text, withoutSpace(unit));
}
