// Numbers that a form, a table or a list of clauses makes look like sums.
import type { PIIMatch } from '#shared/entities/pii-match.ts';

const SAYS_MONEY = /[元圆圓块角分万萬亿億¥￥$€£]|[A-Z]{3}/;
/** 4), before a clause */
const LIST_MARK = /^\s*\d{1,3}\s*[)）]\s*$/;
/** 0 %, 100℃, and the hour of 03:07:35 */
const OTHER_BEHIND =
  /^(?:\s{0,2}(?:[%％‰℃°]|(?:[mckμ]?m|[mk]?g|MPa|kW|Hz|mAh|[GMT]B)(?![A-Za-z])|[千兆]?瓦)|:\d\d(?!\d))/;
/** 1.6圆钢, but neither 500圆管理费, 300圆钢管款 nor 付500圆棒材 */
const SHAPE = /^\d{1,3}(?:\.\d+)?圆$/;
const SHAPE_BEHIND = /^(?:钢(?![材筋])|管(?!理)|棒(?!球))(?![^，。；\n]{0,4}[款费钱])/;
const PAID_BEFORE = /(?:[付收共计给退欠交还花]|[款费价])\s?$/;
/** 停车费:20310517KLM004: the number of a payment begins with its date, but 1250000B2-301 with the price of a flat */
const DATE = /^20\d\d(?:0[1-9]|1[0-2])[0-3]\d+$/;
const CODE_BEHIND = /^(?!RMB|CNY|USD|HKD|EUR)[A-Z]{1,5}\d/;
/** $15 \%$ 的份额: a formula, whose mark for its beginning looks like dollars */
const SHARE_BEHIND = /^\s{0,3}\\?[%％]/;
/** GB/T 1234, ≤20, but not 罚款＞5000, the second of 09:07:35 */
const OTHER_BEFORE =
  /(?:(?<![款金费价额资薪付租算入润本]\s?)[≤≥＜＞]|(?<![A-Z])[A-Z]{2,3}[/／][TZ]\s?|\d:\d\d:)\s?$/;
/** 保险条款 168号 11: the page, in a table of contents */
const PAGE = /^\d{1,3}$/;
const ENTRY_BEFORE = /\d号\s{1,3}$/;
/** 2013.02 - 2017.06 before what somebody did in these years, but neither 应付 2013.02 - 2011.05 nor 货款2013.02至今未付 */
const MONTH = /^(?:19|20)\d\d\.(?:0[1-9]|1[0-2])$/;
const MONTH_BEFORE = /(?<![\d.,])(?<month>(?:19|20)\d\d\.(?:0[1-9]|1[0-2]))\s?[-–—~至]\s?$/;
const MONTH_BEHIND =
  /^\s?[-–—~至]\s?(?:(?<month>(?:19|20)\d\d\.(?:0[1-9]|1[0-2]))(?![\d.,]|\s?[元万])|至今|今)/;
/** Such a range begins its line, or stands behind a post, an employer, a school or 时间; but 应付青禾公司 owes a sum. */
const CAREER_BEFORE =
  /^[\s•·●○◆■*（(-]*$|^(?!.*[款付欠费价收账]).*(?:公司|集团|工作室|事务所|研究院|[厂店])[ \t]+$|(?:工程师|[职教科演]员|经理|主[管任]|总监|专家|助理|会计|学[院校]|大学|专业|本科|硕士|博士|时间|期间)[：: \t]*$/;

function isMonthOfCareer(text: string, month: string, start: number, end: number): boolean {
  if (!MONTH.test(month)) return false;
  const before = text.slice(Math.max(0, start - 24), start);
  const first = MONTH_BEFORE.exec(before);
  const lead = before.slice(0, first?.index).split('\n').at(-1)!;
  if (!CAREER_BEFORE.test(lead)) return false;
  if (first) return first.groups!.month < month && !/^\s?[元万]/.test(text.slice(end, end + 2));
  const last = MONTH_BEHIND.exec(text.slice(end, end + 14));
  return last !== null && month < (last.groups!.month ?? '9999');
}

/** 2.71 0 无 0 未知: the share of somebody who owns a listed company, and whether his stock is pledged */
const SHARE = /^\d{1,2}\.\d{1,2}$/;
const STOCK_BEFORE = /\d,\d{3}[ \t]{1,3}$/;
const STOCK_BEHIND = /^[ \t]{1,3}\d[\d,]*[ \t]{1,3}(?:无|质押|冻结|标记|未知)[ \t]{1,3}\d/;

export function isNoSum({ original, position: { start, end } }: PIIMatch, text: string): boolean {
  // 4800万像素
  if (text.startsWith('像素', end)) return true;
  const behind = text.slice(end, end + 6);
  if (/^\$[\d\s.]+$/.test(original) && SHARE_BEHIND.test(behind)) return true;
  const before = text.slice(Math.max(0, start - 8), start);
  if (SHAPE.test(original) && SHAPE_BEHIND.test(behind) && !PAID_BEFORE.test(before)) return true;
  if (SAYS_MONEY.test(original)) return false;
  if (LIST_MARK.test(original)) return true;
  if (DATE.test(original) && CODE_BEHIND.test(behind)) return true;
  if (PAGE.test(original) && ENTRY_BEFORE.test(before) && /^\s*(?:\n|$)/.test(behind)) return true;
  if (isMonthOfCareer(text, original, start, end)) return true;
  if (SHARE.test(original) && STOCK_BEFORE.test(before) && STOCK_BEHIND.test(text.slice(end, end + 24)))
    return true;
  return OTHER_BEHIND.test(behind) || OTHER_BEFORE.test(before);
}
