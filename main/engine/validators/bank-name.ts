import { words } from '#main/entities/word-matching.ts';
import type { TextSpan } from '#shared/entities/pii-match.ts';

export const BANKS = words(`
  中国工商银行 中国农业银行 中国建设银行 中国邮政储蓄银行 中国光大银行 中国民生银行 中国农业发展银行 中国进出口银行 中国银行
  国家开发银行 工商银行 农业银行 建设银行 邮政储蓄银行 交通银行 招商银行 中信银行 光大银行 华夏银行 民生银行 平安银行 兴业银行
  上海浦东发展银行 浦发银行 广发银行 浙商银行 渤海银行 恒丰银行
`);

// 中国工商银行股份有限公司上海市漕河泾支行
const BANK_WITH_BRANCH = new RegExp(
  `(?:${BANKS.join('|')})(?:股份有限公司)?(?:(?:(?![与和及向在由])[\\u4e00-\\u9fa5]){2,14}?(?:支行|分行|营业部|营业室))?`,
  'y',
);

/** The model breaks off long names of banks in the middle; the rest would stay readable beside the mask. */
export function completeBankName(text: string, { start, end }: TextSpan): TextSpan {
  BANK_WITH_BRANCH.lastIndex = start;
  const bank = BANK_WITH_BRANCH.exec(text);
  return { start, end: Math.max(end, start + (bank?.[0].length ?? 0)) };
}
