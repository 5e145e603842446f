import { expect, it } from 'vitest';
import type { Point } from '#shared/geometry/boxes.ts';
import type { TurnedLine } from './line-reading.ts';
import { joinReadings } from './page-order.ts';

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
