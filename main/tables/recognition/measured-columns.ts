// 数量, 毛重, 退税率: no sums, though they may be written so, and whatever arithmetic finds between them and the sums beside them.
import { isCountHeader } from './header-fields.ts';

/** But 本年度, 本年累积, 本期增长, 额度 and what the 店长 gets may be sums. */
const MEASURE =
  /(?:数量|件数|[体重容产销用水电气方程货]量|重|(?<!累)积|(?<![年季月额])度|(?<![增店组班队部校])长|[率比宽高厚]|比例|[高里]程|吨位?|公里|库存|坐标|[读度]数|折扣|工期|积分)(?:[（(][^（）()]*[）)]|[A-Za-z㎡㎥][A-Za-z²³\d]*)?$/;
/** 会员折扣(元) */
const IN_MONEY = /元[）)]?$/;

/** 毛重, 退税率 */
export function isMeasure(heading = ''): boolean {
  const header = heading.replace(/\s/g, '');
  return MEASURE.test(header) && !IN_MONEY.test(header);
}

/** 数量 too, but 364,200.00 under 已开票数 is a sum. */
export const isMeasured = (heading?: string): boolean => isCountHeader(heading) || isMeasure(heading);
