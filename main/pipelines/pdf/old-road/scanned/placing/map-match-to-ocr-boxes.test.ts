/*
 * Pins where boxes land when findings are placed in recognised lines: by characters, by words, by
 * estimated width, or not at all. Helpers build the lines and the page context, the mapper runs on
 * one finding, and its boxes are compared in numbers. The last test runs the mapped findings
 * through the removal of nested ones.
 */
import { expect, it } from 'vitest';
import type { OcrItem } from '#main/ocr/pages/ocr-items.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { lastMatch, pageContext, plainLine, speltLine } from '#tests/helpers/documents/ocr-lines.ts';
import { createOcrBoxMapper, dropNestedMatches } from './map-match-to-ocr-boxes.ts';

type Case = [name: string, original: string, type: string, items: OcrItem[], boxes: number[][]];

/**
 * The second word stands at 158, where an estimate by width would say 160, so the expected 155
 * shows that the words were used.
 */
const withWords = {
  ...plainLine('张三诉张三', 100, 0),
  words: [plainLine('张三', 100, 0), plainLine('张三', 158, 0)],
};
/**
 * The first group gives each of its characters 48 / 3 = 16, so the name starts at 132 and ends at
 * 180. Widened by 3 on each side that is 129 and 54.
 */
const grouped = {
  ...plainLine('原告张三', 100, 0),
  charBoxes: [
    { char: '原告张', bbox: plainLine('', 100, 0, 48).bbox },
    { char: '三', bbox: plainLine('三', 160, 0).bbox },
  ],
};

// Boxes are given as x, y and width. A character is 20 wide here and a box grows by 3 on each
// side, so two characters from 160 give 157 and 46. An estimate adds 0.3 of a character, which
// makes 52.
it.each<Case>([
  [
    'a name alone in its line',
    '张三',
    'name_cn',
    [speltLine('原告张三', 0, 0), speltLine('张三', 100, 40)],
    [[97, 40, 46]],
  ],
  ['a name without its label', '原告：张三', 'name_cn', [speltLine('原告：张三', 100, 0)], [[157, 0, 46]]],
  ['a long name whole', '买买提·艾力江', 'name_cn', [speltLine('买买提·艾力江', 100, 0)], [[97, 0, 146]]],
  [
    'a wrapped number',
    '138\n1234',
    'phone',
    [speltLine('电话138', 100, 0), speltLine('1234', 100, 40)],
    [
      [137, 0, 66],
      [97, 40, 86],
    ],
  ],
  ['the second mention by width', '张三', 'name_cn', [plainLine('张三诉张三', 100, 0)], [[157, 0, 52]]],
  ['the second mention by words', '张三', 'name_cn', [withWords], [[155, 0, 46]]],
  ['a name in groups of characters', '张三', 'name_cn', [grouped], [[129, 0, 54]]],
  ['nothing for a name that would fill a line', '张三', 'name_cn', [plainLine('张三', 0, 0, 600)], []],
  ['nothing for half an address', '建国路8号', 'address', [speltLine('建国路', 0, 0), { text: '8号' }], []],
])('boxes %s', (_name, original, type, items, expected) => {
  const context = pageContext(...items);
  const { meta } = createOcrBoxMapper(context)(lastMatch(context.text, original, type));
  const boxes = meta.bboxes ?? (meta.bbox ? [meta.bbox] : []);
  expect(boxes.map(({ x, y, width }) => [x, y, width].map(Math.round))).toEqual(expected);
  expect(meta.bboxMappingStatus).toBe(expected.length > 0 ? 'mapped' : 'missing');
});

it('searches for the value of a finding whose offsets are off', () => {
  const context = pageContext(speltLine('电话13812345678', 100, 0));
  // The offsets point at the label, so their text disagrees with the value and the search by key
  // has to find the number.
  const match = { ...lastMatch(context.text, '电话', 'phone'), original: '手机：138-1234-5678' };
  expect(createOcrBoxMapper(context)(match).meta.bbox).toMatchObject({ x: 137, width: 226 });
});

it('boxes an e-mail address that reads otherwise in its line, and no other address', () => {
  const context = pageContext(speltLine('邮箱：li@example.com', 100, 0));
  const found = lastMatch(context.text, 'li@example.com', 'email');
  const boxOf = (fields: Partial<PIIMatch>) => createOcrBoxMapper(context)({ ...found, ...fields }).meta.bbox;
  const original = 'lj@example.com';
  expect(boxOf({ original })).toMatchObject({ x: 157, width: 286 });
  expect(boxOf({ original, position: { start: 0, end: 2 } })).toBeUndefined();
});

it('drops a finding inside a longer one', () => {
  const context = pageContext(speltLine('张三商贸公司', 100, 0));
  const found = [lastMatch(context.text, '张三'), lastMatch(context.text, context.text, 'org_name')];
  expect(dropNestedMatches(found.map(createOcrBoxMapper(context)))).toMatchObject([{ type: 'org_name' }]);
});
