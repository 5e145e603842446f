import { expect, test } from 'vitest';
import { boundsOfPoints, cornersOf } from './box-math.ts';
import type { Point } from './boxes.ts';
import { uprightColumns } from './upright-text.ts';

type Line = [text: string, x: number, y: number];

/** The parts of a page of characters ten wide and high, which lies turned by `degrees`. */
function partsOf(lines: Line[], degrees = 0): string[] {
  const [cos, sin] = [Math.cos, Math.sin].map((of) => of((degrees * Math.PI) / 180));
  const turned = ([x, y]: Point): Point => [x * cos - y * sin, x * sin + y * cos];
  const items = lines.map(([text, x, y]) => {
    const characters = [...text].map((_, at) =>
      cornersOf({ x: x + 10 * at, y, width: 10, height: 10 }).map(turned),
    );
    return { text, characters, rect: boundsOfPoints(characters.flat()) };
  });
  return uprightColumns(items.toReversed()).map((part) =>
    part
      .sort((a, b) => Math.round(a.rect.y - b.rect.y) || a.rect.x - b.rect.x)
      .map(({ text }) => text)
      .join(''),
  );
}

const TITLE = '本院于本月公开开庭审理了本案，现已审理终结，查明如下';

test.each([
  [0, 0],
  [0, 7],
  [3, 0],
  [90, 0],
  [182, 7],
])('columns are read one after the other: turned by %i, the right one %i lower', (degrees, lower) => {
  const page: Line[] = [
    [TITLE, 0, 0],
    ['双方约定按期，原告欧阳', 0, 15],
    ['建国已经到庭。', 0, 30],
    ['货物已经验收，证人李秀', 130, 15 + lower],
    ['兰陈述属实。', 130, 30 + lower],
    [TITLE, 0, 55],
  ];
  expect(partsOf(page, degrees)).toEqual([
    TITLE,
    '双方约定按期，原告欧阳建国已经到庭。',
    '货物已经验收，证人李秀兰陈述属实。',
    TITLE,
  ]);
});

test('columns that begin with short lines go on with longer ones', () => {
  const page: Line[] = [
    ['收款账户为甲方账户，', 0, 0],
    ['还款账户为乙方账户，', 200, 5],
    ['由甲方指定。', 0, 15],
    ['由乙方指定。', 220, 20],
    ['甲方变更账户应当提前五日书面通知乙方', 0, 30],
    ['乙方变更账户应当提前五日书面通知甲方', 200, 35],
    ['否则自行承担损失。', 0, 45],
    ['否则自行承担损失。', 200, 50],
  ];
  expect(partsOf(page)).toEqual([
    '收款账户为甲方账户，由甲方指定。甲方变更账户应当提前五日书面通知乙方否则自行承担损失。',
    '还款账户为乙方账户，由乙方指定。乙方变更账户应当提前五日书面通知甲方否则自行承担损失。',
  ]);
});

test('a mark that hangs over a narrow gutter joins no columns', () => {
  const page: Line[] = [
    ['双方约定按期，原告欧，', 0, 0],
    ['货物已经验收，证人李', 112, 0],
    ['阳建国已经按时到庭。', 0, 15],
    ['秀兰的陈述全部属实。', 112, 15],
  ];
  expect(partsOf(page)).toEqual([
    '双方约定按期，原告欧，阳建国已经按时到庭。',
    '货物已经验收，证人李秀兰的陈述全部属实。',
  ]);
});

test('a table keeps its rows, and a cell that wraps stays in one piece', () => {
  const table: Line[] = [
    ['杭州明远贸易有限公司', 0, 0],
    ['浙江省杭州市西湖区', 130, 0],
    ['上海星河贸易有限公司', 0, 15],
    ['上海市浦东新区张江路', 130, 15],
  ];
  expect(partsOf(table)).toHaveLength(1);
  const wrapped: Line[] = [
    ['在场的还有证人司', 0, 30],
    ['13812345678', 130, 30],
    ['徒浩然', 0, 45],
  ];
  expect(partsOf([...table, ...wrapped]).slice(1)).toEqual(['在场的还有证人司徒浩然', '13812345678']);
});

test('a number that a narrow cell cuts is read on, and so is the name beside it', () => {
  const record: Line[] = [
    ['阿卜杜', 0, 0],
    ['45010319880506123', 40, 0],
    ['1381234567', 220, 0],
    ['热合曼', 0, 15],
    ['7', 40, 15],
    ['8', 220, 15],
    ['·买买', 0, 30],
  ];
  expect(partsOf(record)).toEqual(['阿卜杜热合曼·买买', '450103198805061237', '13812345678']);
});

test('numbers of nine digits below each other are two, unless they are the halves of one', () => {
  const rows = (upper: string, lower: string): Line[] => [
    [upper, 0, 0],
    ['13766554433', 130, 0],
    [lower, 0, 15],
    ['18977102836', 130, 15],
  ];
  expect(partsOf(rows('040622911', '018735727'))).toHaveLength(1);
  expect(partsOf(rows('110101199', '003071234'))[0]).toBe('110101199003071234');
  // A law firm's code, beside which nothing else goes on
  expect(partsOf(rows('313300008', '301661318').slice(0, 3))[0]).toBe('313300008301661318');
});
