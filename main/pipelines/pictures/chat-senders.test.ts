import { expect, it } from 'vitest';
import { findChatSenders, type PlacedLine } from './chat-senders.ts';

/** Lines of [text, x, y, size], with the places that they have in the text of the picture. */
function pictureOf(...lines: [text: string, x: number, y: number, size: number][]): PlacedLine[] {
  let start = 0;
  return lines.map(([text, x, y, size]) => {
    const line = {
      text,
      box: { x, y, width: text.length * size, height: 1.5 * size },
      start,
      end: start + text.length,
    };
    start += text.length + 1;
    return line;
  });
}

const sendersIn = (lines: PlacedLine[]) => {
  const senders = findChatSenders(lines);
  return lines
    .filter(({ start }) => senders.some((sender) => sender.start === start))
    .map(({ text }) => text);
};

const MESSAGES: Parameters<typeof pictureOf> = [
  ['简单的快乐', 150, 300, 30],
  ['钱还没给人家司机，谁先垫一下', 177, 375, 40],
  ['我先转一千，回头找他报', 500, 500, 40],
  ['向日葵', 150, 650, 30],
  ['葵', 62, 690, 40],
  ['到了两车', 177, 725, 40],
];

it('tells the names above the messages of a group chat from the messages', () => {
  const title: Parameters<typeof pictureOf>[0] = ['工地群（九）', 380, 120, 44];
  expect(sendersIn(pictureOf(title, ['9月3日 18:22', 440, 250, 20], ...MESSAGES))).toEqual([
    '简单的快乐',
    '向日葵',
  ]);
  const again: typeof MESSAGES = [
    ['向日葵', 150, 850, 30],
    ['收到', 177, 925, 40],
  ];
  expect(sendersIn(pictureOf(title, ...MESSAGES, ...again))).toEqual(['简单的快乐', '向日葵', '向日葵']);
});

it('takes neither the fields of a form for names nor captions that stand flush with their text', () => {
  expect(sendersIn(pictureOf(['18:22', 440, 20, 20], ['申请退款', 400, 120, 44], ...MESSAGES))).toEqual([]);
  const flush = MESSAGES.map(([text, x, y, size]) => [text, Math.min(x, 150), y, size]) as typeof MESSAGES;
  expect(sendersIn(pictureOf(['订单', 400, 120, 44], ['9月3日 18:22', 440, 250, 20], ...flush))).toEqual([]);
});
