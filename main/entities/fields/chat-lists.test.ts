import { expect, test } from 'vitest';
import { findChatsInList } from './chat-lists.ts';

const namesIn = (text: string) => findChatsInList(text).map(({ start, end }) => text.slice(start, end));

test('the list of chats names whom the last messages are from', () => {
  const list = [
    ['禾', '3月7日19:45', '保养多少钱?'],
    ['哈哈哈', '3月6日17:32', '发来一张图片'],
    ['请问这附近有分店吗？', '昨天 09:37', '好的'],
    ['青禾', '星期三', '收到'],
  ];
  expect(namesIn(list.flat().join('\n'))).toEqual(['禾', '哈哈哈', '青禾']);
  const copied = ['山外听雨', '沙鸥', '山外听雨', '青禾'].map(
    (name, at) => `${name}\n2031年5月${at + 1}日 09:12\n收到`,
  );
  expect(namesIn(copied.join('\n'))).toEqual(['山外听雨', '沙鸥', '山外听雨', '青禾']);
  // Who has signed a contract, and when
  expect(namesIn(copied.join('\n').replaceAll(' 09:12', ''))).toEqual([]);
  // How a parcel comes
  const parcel = ['已签收', '派送中', '已揽收', '已下单'].map((state) => `${state}\n2031年5月3日 10:15`);
  expect(namesIn(parcel.join('\n'))).toEqual([]);
  // Above the clock of a single message stands what was written before.
  expect(namesIn('我怎么不知道\n07:33\n很好笑\n07:45\n行吧\n07:46\n好\n07:49')).toEqual([]);
  // The columns of a school report
  expect(namesIn('合格\n2016-12\n良好\n2017-01\n必修\n2017-06\n合格\n2017-12')).toEqual([]);
});
