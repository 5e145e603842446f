// Numbers that a form, a table or a list of clauses makes look like sums.
import type { PIIMatch } from '#shared/entities/pii-match.ts';

const SAYS_MONEY = /[元圆圓块角分万萬亿億¥￥$€£]|[A-Z]{3}/;
/** 4), before a clause */
const LIST_MARK = /^\s*\d{1,3}\s*[)）]\s*$/;
/** 0 %, 100℃, and the hour of 03:07:35 */
const OTHER_BEHIND =
  /^(?:\s{0,2}(?:[%％‰℃°]|(?:[mckμ]?m|[mk]?g|MPa|kW|Hz|mAh|[GMT]B)(?![A-Za-z])|[千兆]?瓦)|:\d\d(?!\d))/;
/** $15 \%$ 的份额: a formula, whose mark for its beginning looks like dollars */
const SHARE_BEHIND = /^\s{0,3}\\?[%％]/;
/** GB/T 1234, ≤20, but not 罚款＞5000, the second of 09:07:35 */
const OTHER_BEFORE =
  /(?:(?<![款金费价额资薪付租算入润本]\s?)[≤≥＜＞]|(?<![A-Z])[A-Z]{2,3}[/／][TZ]\s?|\d:\d\d:)\s?$/;
/** 保险条款 168号 11: the page, in a table of contents */
const PAGE = /^\d{1,3}$/;
const ENTRY_BEFORE = /\d号\s{1,3}$/;

export function isNoSum({ original, position: { start, end } }: PIIMatch, text: string): boolean {
  // 4800万像素
  if (text.startsWith('像素', end)) return true;
  const behind = text.slice(end, end + 6);
  if (/^\$[\d\s.]+$/.test(original) && SHARE_BEHIND.test(behind)) return true;
  if (SAYS_MONEY.test(original)) return false;
  if (LIST_MARK.test(original)) return true;
  const before = text.slice(Math.max(0, start - 8), start);
  if (PAGE.test(original) && ENTRY_BEFORE.test(before) && /^\s*(?:\n|$)/.test(behind)) return true;
  return OTHER_BEHIND.test(behind) || OTHER_BEFORE.test(before);
}
