// 申请道路运输许可（下称海蓝车公司）, 未取得海蓝车公司资格: a bracket defines what stands before it. Where that is a licence or a business, what
// the text is said to obtain later is no firm, however its short name ends.

import type { PIIMatch } from '#shared/entities/pii-match.ts';

const DEFINITION =
  /[（(](?:(?:以下)?[简统]|以?下)称[为：:]?\s?[“"「『]?([\u4e00-\u9fa5]{2,10})[”"」』]?[）)]/g;
const SUBJECT = /[^，,。；;：:\n]*(?:许可证?|[执牌]照|资[格质]证?|证书|事业|业务)[”"」》]?$/;
const LONGEST_SUBJECT = 60;
const OBTAINED = /(?:取得|获得|申请)[了到]?$/;
/** But 办理海蓝公司营业执照 speaks of the papers of a firm. */
const IS_STATUS = /^的?资格/;

function* thingsIn(text: string, matches: readonly PIIMatch[]): Iterable<string> {
  for (const { 1: name, index: end } of text.matchAll(DEFINITION)) {
    const subject = SUBJECT.exec(text.slice(Math.max(0, end - LONGEST_SUBJECT), end))?.[0];
    if (!subject) continue;
    // 青禾公司的运输业务（下称青禾运输） may well be the firm.
    const start = end - subject.length;
    const namesSomebody = matches.some(({ position }) => position.start < end && position.end > start);
    if (namesSomebody) continue;
    for (let at = text.indexOf(name); at >= 0; at = text.indexOf(name, at + 1)) {
      const behind = text.slice(at + name.length, at + name.length + 3);
      if (!OBTAINED.test(text.slice(Math.max(0, at - 3), at)) || !IS_STATUS.test(behind)) continue;
      yield name;
      break;
    }
  }
}

/** Tells whether the text defines a name as that of a licence. */
export function definedThings(text: string, matches: readonly PIIMatch[]): (name: string) => boolean {
  let things: ReadonlySet<string> | undefined;
  return (name) => {
    things ??= new Set(thingsIn(text, matches));
    return things.has(name);
  };
}
