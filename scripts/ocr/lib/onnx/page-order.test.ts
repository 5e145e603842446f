/*
 * Builds lines by hand, with text, confidence and place, and checks which survive when readings of
 * one image or of two slices are joined. Only text and count are compared, so the geometry matters
 * just through overlap, tilt and row.
 */
import { expect, it } from 'vitest';
import type { Point } from '#shared/geometry/boxes.ts';
import type { TurnedLine } from './line-reading.ts';
import { joinReadings, joinSlices } from './page-order.ts';

/**
 * Each character is 30 wide, so a longer text also reaches further; `rise` lifts the right end and
 * tilts the line.
 */
function lineOf(text: string, confidence: number, x: number, y: number, rise = 0): TurnedLine {
  const width = 30 * text.length;
  const bbox: Point[] = [
    [x, y],
    [x + width, y - rise],
    [x + width, y - rise + 30],
    [x, y + 30],
  ];
  return { text, confidence, bbox, quarters: 0, runs: [] };
}

it('keeps an unsure reading of dotted or pale print, unless it is a scrap of a writing that crosses it', () => {
  // 办理 and 73.8 are worth about 0.31 and 0.43, both below 0.8, but only 办理 touches the longer
  // line. 图 falls to the confidence floor of 0.5.
  const readings = [
    lineOf('仅供办理银行贷款使用', 0.95, 100, 300, 150),
    lineOf('办理', 0.6, 150, 260),
    lineOf('金额', 0.98, 20, 100),
    lineOf('73.8', 0.6, 400, 100),
    lineOf('图', 0.2, 600, 400),
  ];
  expect(joinReadings(readings, true).map(({ text }) => text)).toEqual([
    '仅供办理银行贷款使用',
    '金额',
    '73.8',
  ]);
});

it('keeps all lines of a blurred page, though something may cross them', () => {
  const readings = [
    lineOf('经我者名称：柳川青泉食品', 0.7, 100, 100),
    lineOf('往所：柳州市鱼峰区银杏路18号', 0.45, 100, 200),
    lineOf('人', 0.3, 900, 200),
  ];
  expect(joinReadings(readings, true)).toHaveLength(3);
});

it('keeps the fuller of two readings, though a blurred name makes it the less sure one', () => {
  // The date line has 15 characters, no more than its two parts together, so they stay.
  const readings = [
    lineOf('法定代表人', 1, 100, 100),
    lineOf('法定代表人王小明', 0.8, 100, 100),
    lineOf('注册资本m', 0.96, 100, 200),
    lineOf('注册资本50万元', 0.84, 100, 200),
    lineOf('营业期限', 1, 100, 300),
    lineOf('2019年10月21日', 0.99, 240, 300),
    lineOf('营业期限2019年10月21日', 0.7, 100, 300),
  ];
  // A fuller line is appended last, hence the sort.
  expect(
    joinReadings(readings, true)
      .map(({ text }) => text)
      .sort(),
  ).toEqual(['2019年10月21日', '法定代表人王小明', '注册资本50万元', '营业期限']);
});

it('drops what the end of a slice leaves of a line that the other one saw whole', () => {
  const upper = [lineOf('电话为13814', 1, 30, 2900), lineOf('经核突当事', 0.8, 30, 2975)];
  const lower = [
    lineOf('申话', 0.7, 30, 2921),
    lineOf('经核实当事人', 1, 30, 2975),
    lineOf('张三', 1, 500, 2921),
  ];
  // The first slice ends at 3000 and the second begins at 2920, so these boxes are cut short
  // there.
  upper[1].bbox[2][1] = upper[1].bbox[3][1] = 3000;
  lower[0].bbox[2][1] = lower[0].bbox[3][1] = 2930;
  expect(joinSlices([upper, lower]).map(({ text }) => text)).toEqual(['电话为13814', '经核实当事人', '张三']);
});
