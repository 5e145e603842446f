// Who speaks in the screenshot of a group chat. A name stands in small characters above each message, and the text of
// the message is set in under it by the border of its bubble: only that tells that 简单的快乐 is somebody.
import type { TextSpan } from '#shared/entities/pii-match.ts';
import { bottomOf, rightOf } from '#shared/geometry/box-math.ts';
import type { Rect } from '#shared/geometry/boxes.ts';

/** A recognised line, with its place in the text. */
export interface PlacedLine extends TextSpan {
  text: string;
  box: Rect;
}

interface SizedLine extends PlacedLine {
  /** The width of a Chinese character. */
  size: number;
}

/** The longest name that chat programs take, with a remark such as 管理员 beside it. */
const LONGEST = 24;
const SENTENCE = /[，。；！？：,;!?:]|^[\d\s./-]+$/;
/** Between a name and its message may stand letters of the picture beside them, and a message of one's own. */
const LINES_BELOW = 4;
/** Of the characters of a message, those of the name have this part at the most. */
const MOST_OF_SIZE = 0.87;
const LEAST_OF_SIZE = 0.5;
/** In characters of the name. */
const INDENT = { least: 0.3, most: 2 };
const MOST_DISTANCE = 2;
const SAME_EDGE = 0.5;
/** 9月3日 18:22, 昨天 08:02, 星期三 下午3:20 */
const MOMENT =
  /^(?:[\d年月日/.-]{3,11}|[昨前今]天|(?:星期|周)[一二三四五六日天])?\s?(?:凌晨|早上|[上中下]午|晚上)?\s?\d{1,2}[:：]\d{2}$/;

/** In Chinese characters: a letter or digit takes a little more than half of one. */
function widthOf(text: string): number {
  const wide = text.match(/[\u2e80-\uffef]/g)?.length ?? 0;
  return wide + 0.57 * (text.length - wide);
}

export function findChatSenders(lines: readonly PlacedLine[]): TextSpan[] {
  const sized = lines
    .filter(({ text, box }) => text.trim() !== '' && box.width > 0)
    .map((line): SizedLine => ({ ...line, size: line.box.width / widthOf(line.text) }))
    .sort((a, b) => a.box.y - b.box.y);
  const heads = sized
    .filter(
      (line, index) =>
        line.text.length <= LONGEST &&
        !SENTENCE.test(line.text) &&
        sized.slice(index + 1, index + 1 + LINES_BELOW).some((below) => isMessageUnder(line, below)),
    )
    .sort((a, b) => a.box.x - b.box.x);
  const isBeside = (a: SizedLine, b: SizedLine | undefined) =>
    b !== undefined && Math.abs(a.box.x - b.box.x) <= SAME_EDGE * Math.min(a.size, b.size);
  const senders = heads.filter(
    (head, index) => isBeside(head, heads[index - 1]) || isBeside(head, heads[index + 1]),
  );
  return isConversation(senders, sized) ? senders.map(({ start, end }) => ({ start, end })) : [];
}

/** The fields of a form and the points of a list look alike, but nobody speaks there twice, and no time parts them. */
function isConversation(senders: readonly SizedLine[], lines: readonly SizedLine[]): boolean {
  if (senders.length === 0) return false;
  if (new Set(senders.map(({ text }) => text)).size < senders.length) return true;
  const [{ box, size }] = senders;
  // The clock of a telephone stands above everything else.
  const top = bottomOf(lines[0].box);
  return lines.some(
    (line) => MOMENT.test(line.text.trim()) && line.box.y > top && line.box.x > box.x + 3 * size,
  );
}

function isMessageUnder(head: SizedLine, { box, size }: SizedLine): boolean {
  const part = head.size / size;
  const indent = (box.x - head.box.x) / head.size;
  const distance = (box.y - bottomOf(head.box)) / head.size;
  return (
    part >= LEAST_OF_SIZE &&
    part <= MOST_OF_SIZE &&
    indent >= INDENT.least &&
    indent <= INDENT.most &&
    distance > -0.5 &&
    distance <= MOST_DISTANCE &&
    box.x < rightOf(head.box)
  );
}
