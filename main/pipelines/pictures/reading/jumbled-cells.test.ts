/*
 * Checks when a name read from a table cell is dropped because its box spans several fields. Lines
 * are built through `OcrTextDocument`, matches by hand, and both share one set of pixel
 * coordinates, since the decision rests on whose centre lies in whose box.
 */
import { expect, it } from 'vitest';
import { OcrTextDocument } from '#main/canonical/ocr-canonical-text.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { cornersOf } from '#shared/geometry/box-math.ts';
import type { Rect } from '#shared/geometry/boxes.ts';
import { withoutJumbledCells } from './jumbled-cells.ts';

const box = (x: number, y: number, width: number, height: number) => ({ x, y, width, height });
const linesOf = (...texts: [string, Rect][]) =>
  OcrTextDocument.fromOCR(
    [
      {
        success: true,
        texts: texts.map(([text, place]) => ({ text, confidence: 1, bbox: cornersOf(place) })),
      },
    ],
    'id',
  ).pages[0].lines;

/**
 * Only a match with `visualTableBBox` can be dropped, so `isCell` decides whether it is a
 * candidate.
 */
function named(original: string, place: Rect, isCell = false): PIIMatch {
  const bbox = { ...place, coordinateSpace: 'image' };
  const position = { start: 0, end: original.length };
  const meta = { bbox, ...(isCell && { visualTableBBox: bbox }) };
  return { type: 'org_name', original, masked: '', position, confidence: 1, meta };
}

it('a name put together from several fields goes, one that wraps in its cell stays', () => {
  const fields = linesOf(
    ['名称：青禾商贸公司', box(0, 0, 200, 20)],
    ['类型', box(0, 40, 40, 20)],
    ['分公司', box(50, 40, 60, 20)],
  );
  // Its height of 20 is below 60 / 1.5 = 40, which makes it a value found by itself inside the
  // cell. With 类型 as a foreign line, the cell goes.
  const value = named('青禾商贸公司', box(60, 0, 140, 20));
  expect(withoutJumbledCells([named('青禾商贸公司分公司', box(0, 0, 200, 60), true), value], fields)).toEqual(
    [value],
  );
  // Without its label the first line is 青禾商贸. Both lines are parts of the name, so neither is
  // foreign.
  const wrapped = linesOf(['名称：青禾商贸', box(0, 0, 200, 20)], ['有限公司', box(0, 30, 80, 20)]);
  const both = [named('青禾商贸有限公司', box(0, 0, 200, 50), true), named('青禾', box(60, 0, 40, 20))];
  expect(withoutJumbledCells(both, wrapped)).toEqual(both);
  // One line holds the whole name and no other match repeats it, so the telephone below doesn't
  // matter.
  const withPhone = linesOf(['青禾', box(0, 0, 40, 20)], ['13812345678', box(0, 30, 110, 20)]);
  const beside = [named('青禾', box(0, 0, 120, 50), true), named('13812345678', box(0, 30, 110, 20))];
  expect(withoutJumbledCells(beside, withPhone)).toEqual(beside);
});
