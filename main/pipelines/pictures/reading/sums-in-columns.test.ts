import { expect, it } from 'vitest';
import { OcrTextDocument } from '#main/canonical/ocr-canonical-text.ts';
import { cornersOf } from '#shared/geometry/box-math.ts';
import { matchAt } from '#tests/helpers/placed-match.ts';
import { withSumsInColumns } from './sums-in-columns.ts';

/** Each row has a text on the left and one on the right, where all end at the same edge. */
function addedIn(rows: readonly [string, string][], sum: string) {
  const texts = rows.flatMap(([left, right], row) =>
    [
      { text: left, x: 0 },
      { text: right, x: 400 - 10 * right.length },
    ]
      .filter(({ text }) => text !== '')
      .map(({ text, x }) => ({
        text,
        confidence: 1,
        bbox: cornersOf({ x, y: 40 * row, width: 10 * text.length, height: 20 }),
      })),
  );
  const [{ lines, fullText }] = OcrTextDocument.fromOCR([{ success: true, texts }], 'id').pages;
  const known = matchAt('contract_amount', sum, fullText.indexOf(sum));
  return withSumsInColumns([known], lines)
    .slice(1)
    .map(({ original, position }) => [original, fullText.slice(position.start, position.end)])
    .map(([original, there]) => (original === there ? original : `${original} at ${there}`));
}

it.each<[string, [string, string][], string[]]>([
  [
    'a sum that has lost its sign, and the next ones',
    [
      ['粥', '61.5'],
      ['面', '￥18.70'],
      ['汤', '73 45'],
      ['饭', '51.704.36'],
    ],
    ['73 45', '51.704.36', '61.5'],
  ],
  [
    'one that has lost its point',
    [
      ['面', '￥1118.70'],
      ['汤', '113360'],
    ],
    ['113360'],
  ],
  [
    'neither codes nor dates',
    [
      ['面', '￥18.70'],
      ['汤', '20314'],
    ],
    [],
  ],
  [
    'no days',
    [
      ['面', '￥18.70'],
      ['汤', '2031.05.07'],
    ],
    [],
  ],
  [
    'no other quantity',
    [
      ['面', '￥18.70'],
      ['里程', '8.3'],
    ],
    [],
  ],
  [
    'neither stars nor a way',
    [
      ['评价', '4.8'],
      ['面', '￥18.70'],
      ['距离', '1.2'],
    ],
    [],
  ],
  [
    'things that are called like a quantity',
    [
      ['面', '￥18.70'],
      ['温度计', '12.5'],
      ['典藏版本', '39.9'],
    ],
    ['12.5', '39.9'],
  ],
  [
    'nothing behind another word',
    [
      ['面', '￥18.70'],
      ['', '青禾海桐'],
      ['汤', '8.3'],
    ],
    [],
  ],
])('%s', (_, rows, added) => {
  expect(addedIn(rows, rows.find(([, right]) => right.startsWith('￥'))![1])).toEqual(added);
});
