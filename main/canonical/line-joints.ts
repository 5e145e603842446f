// Which of the lines that were read in a picture belong together: the halves of a label that is printed wide apart, and the
// lines of one text, but not those of two fields that only stand one below the other.
import { words } from '#main/entities/word-matching.ts';
import { bottomOf, centreYOf, rightOf } from '#shared/geometry/box-math.ts';
import type { Rect } from '#shared/geometry/boxes.ts';

/** The labels that forms stretch to the width of the longer ones: 名　　称 */
const WIDE_LABELS = words(
  '名称 类型 住所 地址 姓名 性别 民族 电话 户名 账号 帐号 单位 数量 单价 金额 税率 税额 日期 备注 负责人 投资人 经营者',
);
const LICENCE_LABELS =
  /^(?:名\s*称|类.{0,4}型|住\s*所(?!地)|法定代表人|负\s*责\s*人|经\s*营\s*者|投\s*资\s*人|组成形式|注册资本|注册日期|成立日期|营业期限|合伙期限|经营场所|经营范围|登记机关|执行事务合伙人|统一社会信用代码|证照编号)/;

// In heights of a line.
const WIDEST_LABEL = 8;
const SAME_ROW = 0.6;
const SAME_RUN = 2;
/** The first line of a paragraph begins two characters further to the right. */
const INDENT = 4;
/** What would still have stood in a line that was full. */
const ROOM = 4;

const isInOneRow = (first: Rect, second: Rect): boolean =>
  Math.abs(centreYOf(first) - centreYOf(second)) <= SAME_ROW * Math.min(first.height, second.height);

interface PlacedLine {
  text: string;
  rect: Rect;
}

/** 类 and 型有限责任公司: apart, the second half is taken for the beginning of the value. */
export function isSplitLabel(line: PlacedLine, next: PlacedLine): boolean {
  const gap = next.rect.x - rightOf(line.rect);
  const half = line.text.trim();
  return (
    WIDE_LABELS.some(
      (label) =>
        half !== '' &&
        half.length < label.length &&
        label.startsWith(half) &&
        next.text.trimStart().startsWith(label.slice(half.length)),
    ) &&
    isInOneRow(line.rect, next.rect) &&
    gap <= WIDEST_LABEL * Math.min(line.rect.height, next.rect.height)
  );
}

/** 2031年5月2日09:12 in a line of its own */
const MOMENT = /^\s*\d{4}[-/年.]\d{1,2}[-/月.]\d{1,2}日?\s{0,2}\d{1,2}[:：]\d{2}(?:[:：]\d{2})?\s*$/;
const LONGEST_SENDER = 24;

/** In the copy of a chat, who writes and when stands above each message, and neither goes on what is above it. */
export const opensMessage = (text: string, below = ''): boolean =>
  MOMENT.test(text) || (text.length <= LONGEST_SENDER && MOMENT.test(below));

export const opensLicenceField = (text: string): boolean => LICENCE_LABELS.test(text);

/** The stretch of a row that ends with `line`, where the recognition has read one line in several pieces. */
export function runUpTo(run: Rect | undefined, line: Rect): Rect {
  if (!run || !isInOneRow(run, line) || line.x - rightOf(run) > SAME_RUN * line.height) return line;
  const y = Math.min(run.y, line.y);
  const height = Math.max(bottomOf(run), bottomOf(line)) - y;
  return { x: run.x, y, width: rightOf(line) - run.x, height };
}

/** Whether `next`, which stands below, can be the rest of what `run` says. */
export function canGoOn(run: Rect, next: Rect): boolean {
  const height = Math.max(run.height, next.height);
  const isBelow = next.x < rightOf(run) && rightOf(next) > run.x;
  return isBelow && next.x > run.x - INDENT * height && rightOf(next) < rightOf(run) + ROOM * height;
}
