import { expect, it } from 'vitest';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { addReviewedBoxes, findUncoveredInPictures, narrowToReviewedTexts } from './docx-image-texts.ts';

function match(original: string, meta: PIIMatch['meta'] = {}): PIIMatch {
  return {
    type: 'name_cn',
    original,
    masked: '【姓名001】',
    position: { start: 0, end: 0 },
    confidence: 1,
    meta: { region: 'image_ocr', ...meta },
  };
}

const square = (x: number) => [
  [x, 0],
  [x + 10, 0],
  [x + 10, 10],
  [x, 10],
];
const rectangle = (left: number, right: number) => [
  [left, 0],
  [right, 0],
  [right, 10],
  [left, 10],
];

it('covers the characters of a reviewed text, and no more of the line', () => {
  const withCharacters = {
    text: '付款人张三',
    bbox: { x: 0, y: 0, width: 50, height: 10 },
    charBoxes: [...'付款人张三'].map((char, index) => ({ char, bbox: square(10 * index) })),
  };
  const without = { text: '张 三付款', bbox: { x: 0, y: 0, width: 50, height: 10 } };
  const info = { path: 'word/media/image1.png', width: 50, height: 10, lines: [withCharacters, without] };
  const others = { path: 'word/media/image2.png', lines: [{ text: '李四', bbox: square(0) }] };
  const [narrowed, ...rest] = narrowToReviewedTexts(
    [info, others],
    [match('张三', { pseudonym: true }), match('款')],
  );
  expect(rest).toEqual([]);
  expect(narrowed!.lines).toMatchObject([
    { text: '张三', bbox: rectangle(30, 50), pseudonym: '【姓名001】', source: 'auto_ocr' },
    { text: '张三', bbox: rectangle(0, 30) },
  ]);
});

it.each([
  [
    'twice in a line',
    '张三',
    ['张三付给张三'],
    [
      [0, 20],
      [40, 60],
    ],
  ],
  ['in other brackets', '华砺(上海)', ['甲华砺（上海）'], [[10, 70]]],
  [
    'over two lines',
    '张 三丰',
    ['付款人张', '三丰收'],
    [
      [30, 40],
      [0, 20],
    ],
  ],
])('covers a text that stands %s', (_name, text, texts, spans) => {
  const lines = texts.map((line) => ({
    text: line,
    charBoxes: [...line].map((char, index) => ({ char, bbox: square(10 * index) })),
  }));
  const [info] = narrowToReviewedTexts([{ path: 'word/media/image1.png', lines }], [match(text, {})]);
  expect(info!.lines).toMatchObject(spans.map(([left, right]) => ({ bbox: rectangle(left, right) })));
});

it('covers every place that the review marked, also several of one entity', () => {
  const imagePath = '\\word\\media\\image1.png';
  const at = (x: number) => ({ imagePath, entityId: 'e1', imageBbox: { x, y: 0, width: 10, height: 10 } });
  const matches = [
    match('', { ...at(0), shape: 'circle' }),
    match('张三', at(0)),
    match('张三', at(40)),
    match('张三', { ...at(80), imageBbox: { x: 80, y: 0, width: 0, height: 10 } }),
  ];
  const [info, ...rest] = addReviewedBoxes([{ path: 'word/media/image1.png', lines: [] }], matches);
  expect(rest).toEqual([]);
  expect(info!.lines).toMatchObject([
    { text: '手动标注', bbox: square(0), shape: 'circle', source: 'manual_input' },
    { text: '张三', bbox: square(40), shape: 'rect' },
  ]);
});

it('covers a text that the user corrected where it was read, and names what has no place', () => {
  const lines = [{ text: '覃玉梅', bbox: { x: 0, y: 0, width: 30, height: 10 } }];
  const ocrTextCorrection = {
    recognizedText: '覃玉梅',
    correctedText: '覃玉海',
    originalType: 'name_cn',
    correctedType: 'name_cn',
    source: 'manual-draw',
    correctedAt: '',
  } as const;
  const corrected = match('覃玉海', { ocrTextCorrection });
  const matches = [
    corrected,
    match('李四'),
    match('李四'),
    match('人脸', { imageBbox: { x: 0, y: 0, width: 9, height: 9 } }),
  ];
  const infos = narrowToReviewedTexts([{ path: 'word/media/image1.png', lines }], matches);
  expect(infos[0]?.lines).toMatchObject([{ text: '覃玉梅', bbox: rectangle(0, 30) }]);
  expect(findUncoveredInPictures(infos, matches)).toEqual([
    { type: 'name_cn', text: '李四', place: 'picture', count: 2 },
  ]);
});

it('covers what several detectors found in one picture', () => {
  const path = 'word/media/image1.png';
  const infos = ['人脸', '二维码'].map((text, index) => ({
    path,
    lines: [{ text, bbox: square(20 * index) }],
  }));
  const marks = infos.map(({ lines: [{ text }] }, index) =>
    match(text, { imagePath: path, imageBbox: { x: 20 * index, y: 0, width: 10, height: 10 } }),
  );
  const [info, ...others] = addReviewedBoxes(narrowToReviewedTexts(infos, marks), marks);
  expect(others).toEqual([]);
  expect(info!.lines).toMatchObject([{ text: '人脸' }, { text: '二维码' }]);
});
