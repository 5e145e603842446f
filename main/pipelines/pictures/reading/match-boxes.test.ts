/*
 * Checks where matches are placed in a picture, from the text of recognised lines down to pixels.
 * `line` builds a line whose characters stand at known places, `textOf` makes a document of such
 * lines, and `found` gives a match at a position in its text. `mapMatchesToBBox` then has to give
 * boxes that can be worked out by hand. The last test passes its results on to the refinement with
 * a stubbed recognizer.
 */
import { expect, it } from 'vitest';
import { OcrTextDocument, type OcrTextItem } from '#main/canonical/ocr-canonical-text.ts';
import { CharLevelOcrProcessor } from '#main/ocr/pages/char-level-ocr.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { cornersOf } from '#shared/geometry/box-math.ts';
import { matchAt } from '#tests/helpers/placed-match.ts';
import { refineMatchesWithCharLevelOCR } from './char-level-refinement.ts';
import { calculateSubstringBBoxWithPolygon } from './line-boxes.ts';
import { mapMatchesToBBox } from './match-boxes.ts';

const box = (x: number, y: number, width: number, height: number) => ({ x, y, width, height });

/** Characters of 20 pixels from x = 100, each `slant` lower than the one before. */
function line(text: string, y: number, slant = 0): OcrTextItem {
  // The character at index 3 starts at 100 + 3 × 20 = 160. Expected boxes are a little larger than
  // the characters: 张三 at 160 to 200 gives x 156 and width 48, so 4 pixels on each side and 3
  // above and below.
  const charBoxes = [...text].map((char, at) => ({
    char,
    bbox: cornersOf(box(100 + 20 * at, y + slant * at, 20, 20)),
  }));
  const bbox = cornersOf(box(100, y, 20 * text.length, 20 + slant * text.length));
  // Blanks keep their place in the text but get no box, so boxes and characters can't simply be
  // paired by index.
  return { text, confidence: 1, bbox, charBoxes: charBoxes.filter(({ char }) => char !== ' ') };
}

function textOf(...texts: OcrTextItem[]): OcrTextDocument {
  const text = OcrTextDocument.fromOCR([{ success: true, texts }], 'id');
  text.pages[0].bbox = { width: 1587, height: 1019 };
  return text;
}

const found = (original: string, start: number, type = 'custom') => matchAt(type, original, start);
/**
 * Four characters on 80 pixels, so an estimate by width puts the third at 140. With a height of 90
 * the same box can no longer be a single line.
 */
const unboxed = (text: string, height = 20) => ({
  text,
  confidence: 1,
  bbox: cornersOf(box(100, 50, 80, height)),
});

// A start of 90 lies beyond the text. The match can be found again if its words occur once, but
// not if there are two places to choose from. On the slanted line the two characters reach from y
// 82 to 110, and the box from 79 to 113, not over the whole line.
it.each<[string, OcrTextItem[], PIIMatch, object]>([
  ['behind a blank without a box', [line('甲 方张三', 50)], found('张三', 3), { bbox: box(156, 47, 48, 26) }],
  ['of an identifier', [line('号码1234', 50)], found('1234', 2, 'id_card'), { bbox: box(138, 48, 84, 24) }],
  ['on a slanted line', [line('甲方乙方张三', 50, 8)], found('张三', 4), { bbox: box(176, 79, 48, 34) }],
  [
    'without character boxes',
    [unboxed('甲方张三')],
    found('张三', 2),
    { anchorStatus: 'approximate', bbox: box(136, 47, 48, 26) },
  ],
  [
    'in a block of several lines',
    [unboxed('甲方张三', 90)],
    found('张三', 2),
    { anchorStatus: 'missing', ocrSpanCoverage: { complete: false } },
  ],
  [
    'that is wrapped',
    [line('甲方张', 50), line('三说', 75)],
    found('张 三', 2),
    { anchorStatus: 'ok', bboxes: [box(136, 47, 28, 26), box(96, 72, 28, 26)] },
  ],
  [
    'that begins with a comma',
    [line('甲方，', 50), line('张三', 75)],
    found('， 张三', 2),
    { bbox: { y: 72 } },
  ],
  [
    'with a lost span',
    [line('甲方张三', 50)],
    found('张三', 90),
    { bboxAnchorRecovered: true, ocrTextStart: 2 },
  ],
  [
    'with a lost span and two places',
    [line('张三和张三', 50)],
    found('张三', 90),
    { anchorStatus: 'missing' },
  ],
])('places a match %s', (_name, lines, match, meta) => {
  expect(mapMatchesToBBox([match], textOf(...lines)).at(-1)).toMatchObject({ meta });
});

it('covers the whole text of a cell whose border was found too low', () => {
  // Covers y 62 to 70, while the text begins at 50. The box has to follow the characters instead.
  const visualTableBBox = box(100, 62, 40, 8);
  const inCell = { ...found('张三', 0, 'name_cn'), meta: { visualTable: true, visualTableBBox } };
  const [{ meta }] = mapMatchesToBBox([inCell], textOf(line('张三', 50)));
  expect(meta.bbox).toMatchObject(box(96, 47, 48, 26));
});

// The word 地址 is itself among the matches and must get no box, so two remain. The addresses begin
// at 100 + 2 × 20 and 100 + 10 × 20, each less a margin of 2.
it('covers both places of an address that a line holds twice, and no label', () => {
  const matches = [found('地址', 0), found('li@a.cn', 2, 'email'), found('li@a.cn', 10, 'email')];
  const placed = mapMatchesToBBox(matches, textOf(line('地址li@a.cn或li@a.cn', 50)));
  expect(placed.map(({ meta }) => meta.bbox?.x)).toEqual([138, 298]);
});

it('covers a name in a watermark character by character', () => {
  // Counts in characters along the line and across it. One step along moves 17 right and 10 down,
  // which slants the line by about 30 degrees.
  const quad = (from: number, to: number) =>
    [
      [from, 0],
      [to, 0],
      [to, 1],
      [from, 1],
    ].map(([along, down]): [number, number] => [300 + 17 * along - 10 * down, 300 + 10 * along + 17 * down]);
  const charBoxes = [...'甲方张三丰'].map((char, at) => ({ char, bbox: quad(at, at + 1) }));
  const watermark = { text: '甲方张三丰', confidence: 1, bbox: quad(0, 5), charBoxes };
  const [{ meta }] = mapMatchesToBBox([found('张三丰', 2)], textOf(watermark));
  // At this slant 0.35 / (10 / 17) is about 0.6 characters per box, which is raised to 1. The
  // third character's leftmost corner is at 324, less a margin of 4.
  expect(meta.bboxes).toMatchObject([{ x: 320 }, { x: 337 }, { x: 354 }]);
});

// The line falls by 1 pixel in 20, which allows about 7 characters per box. Together the boxes
// must still span all 18 digits, 360 pixels wide.
it('covers a long number in a photo taken at a slant without the lines beside it', () => {
  const digits = '450103198805061237';
  const charBoxes = [...digits].map((char, at) => {
    const [left, y] = [100 + 20 * at, 300 + at];
    const bbox: [number, number][] = [
      [left, y],
      [left + 20, y + 1],
      [left + 19, y + 21],
      [left - 1, y + 20],
    ];
    return { char, bbox };
  });
  const [first, last] = [charBoxes[0].bbox, charBoxes[17].bbox];
  const slanting = { text: digits, confidence: 1, bbox: [first[0], last[1], last[2], first[3]], charBoxes };
  const [{ meta }] = mapMatchesToBBox([found(digits, 0)], textOf(slanting));
  expect(meta.bboxes!.reduce((sum, { width }) => sum + width, 0)).toBeGreaterThan(360);
  // One box around the whole number would be 38 high even without a margin.
  for (const { height } of meta.bboxes!) expect(height).toBeLessThan(36);
});

it('follows the slant of a line without character boxes', () => {
  const polygon: [number, number][] = [
    [0, 20],
    [100, 0],
    [100, 30],
    [0, 50],
  ];
  // Halfway along, the upper edge has risen from 20 to 10 and the lower one from 50 to 40, so the
  // half reaches from y 10 to 50. The bounds of the whole line would begin at 0.
  expect(calculateSubstringBBoxWithPolygon({ ...box(0, 0, 100, 50), polygon }, 0, 0.5)).toEqual(
    box(0, 10, 50, 40),
  );
});

it('tightens a box only around its own text and all of it', async () => {
  const text = textOf(line('甲方张三', 50), line('乙方张三与张三', 200), line('星河贸易行', 350));
  // Positions run over all three lines with one character for each break: the second line begins
  // at 5 and the third at 13.
  const spans = [found('张三', 2), found('张三', 7), found('张三', 10), found('星河贸易行', 13)];
  const matches = mapMatchesToBBox(spans, text);
  const ocr = new CharLevelOcrProcessor();
  // Answers by the region's upper edge: the first line fails, the second is read in full, and the
  // third lacks its last character 行.
  ocr.recognizeRegion = async (_path, region) => {
    const top = region![0][1];
    if (top < 100) throw new Error('crashed');
    const { charBoxes = [] } = top < 300 ? line('乙方张三与张三', 200) : line('星河贸易', 350);
    const chars = charBoxes.map((char) => ({ ...char, confidence: 1 }));
    return { success: true, chars, totalChars: chars.length };
  };
  const refined = await refineMatchesWithCharLevelOCR(ocr, 'a.png', matches, text);
  const boxes = matches.map(({ meta }) => meta.bbox);
  // Only this match is tightened, to its two characters without a margin. The others keep their
  // boxes, among them the second 张三 of the same line.
  boxes[1] = { ...boxes[1]!, ...box(140, 200, 40, 20) };
  expect(refined.map(({ meta }) => meta.bbox)).toEqual(boxes);
});
