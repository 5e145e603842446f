// The list of chats on the first screen of a messenger: a nickname, the day and time of the last message below it, and how
// that message begins. 哈哈哈 or a single character is somebody there.
import type { TextSpan } from '#shared/entities/pii-match.ts';

/** But not 2016-12, the month of an examination, nor the day below a signature */
const DAY =
  '(?:\\d{4}年\\d{1,2}月\\d{1,2}日(?=\\s?\\d{1,2}[:：]\\d{2})|\\d{1,2}月\\d{1,2}日|[昨前]天|星期[一二三四五六日天]|(?:\\d{4}[/-])?\\d{1,2}[/-]\\d{1,2}|\\d{2}[/-]\\d{1,2}[/-]\\d{1,2})';
const MOMENT = `[ \\t]*${DAY}[ \\t]?(?:[上下]午)?[ \\t]?(?:\\d{1,2}[:：]\\d{2}(?:[:：]\\d{2})?)?[ \\t]*$`;
const MOMENTS = new RegExp(`^${MOMENT}`, 'gm');
/** Parcels, applications and payments have such a moment below them as well. */
const STATE =
  '(?:已[\\u4e00-\\u9fa5]{2,3}|(?:派送|配送|运输|审批|处理|进行)中|(?:转账|扫码|微信|零钱|余额)(?:支出|收入|付款|收款|支付|红包|提现|充值))';
/** Longer lines are the messages of others, whose names recognition has put elsewhere. */
const ENTRY = new RegExp(
  `^[ \\t]*(?!${STATE}[ \\t]*\\r?\\n)(?<nick>[^\\s\\d，,。；;！!？?：:…“”"'《》/]{1,6})[ \\t]*\\r?\\n${MOMENT}`,
  'dgm',
);
const FEWEST_CHATS = 4;

export function findChatsInList(text: string): TextSpan[] {
  if ((text.match(MOMENTS)?.length ?? 0) < FEWEST_CHATS) return [];
  return [...text.matchAll(ENTRY)].map(({ indices }) => {
    const [start, end] = indices!.groups!.nick!;
    return { start, end };
  });
}
