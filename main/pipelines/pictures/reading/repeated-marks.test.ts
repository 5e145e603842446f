import { expect, it } from 'vitest';
import { OcrTextDocument, type OcrTextItem } from '#main/canonical/ocr-canonical-text.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { mapMatchesToBBox } from './match-boxes.ts';
import { withRepeatedMarks } from './repeated-marks.ts';

const PICTURE = { width: 900, height: 600 };
/** As it is read here and there. */
const NAMES = ['云禾人力', '云禾人力', '去禾人力'];

const PHONE = /1\d{10}/;

/** Falls by one pixel in two. */
function slanting(text: string, x: number, y: number): OcrTextItem {
  const charBoxes = [...text].map((char, at) => {
    const [left, top] = [x + 20 * at, y + 10 * at];
    return {
      char,
      bbox: [
        [left, top],
        [left + 20, top],
        [left + 20, top + 20],
        [left, top + 20],
      ] satisfies [number, number][],
    };
  });
  const [right, low] = [x + 20 * text.length, y + 10 * text.length];
  const bbox: [number, number][] = [
    [x, y],
    [right, low],
    [right - 9, low + 18],
    [x - 9, y + 18],
  ];
  return { text, confidence: 1, bbox, charBoxes };
}

function level(text: string, y: number): OcrTextItem {
  const bbox: [number, number][] = [
    [50, y],
    [850, y],
    [850, y + 20],
    [50, y + 20],
  ];
  return { text, confidence: 1, bbox };
}

function marksIn(
  places: readonly (readonly [x: number, y: number])[],
  names = NAMES,
  picture = PICTURE,
): Promise<PIIMatch[]> {
  const read = places.map(([x, y], index) => slanting(names[index % names.length], x, y));
  return marksBeside(read, names, picture);
}

async function marksBeside(
  read: OcrTextItem[],
  names: readonly string[],
  picture = PICTURE,
): Promise<PIIMatch[]> {
  const texts = [
    ...[100, 300, 500].map((y) => level('本证书由发证机关监制，任何单位和个人不得涂改、转让', y)),
    ...read,
  ];
  const text = OcrTextDocument.fromOCR([{ success: true, texts }], 'id');
  const [page] = text.pages;
  page.bbox = picture;
  const found = page.lines.flatMap(({ text: line, charOffsets: [offset] }): PIIMatch[] =>
    [names.find((name) => line.includes(name)) ?? [], PHONE.exec(line)?.[0] ?? []].flat().map((original) => {
      const start = offset + line.indexOf(original);
      const position = { start, end: start + original.length };
      const type = PHONE.test(original) ? 'phone' : 'org_name';
      return { type, original, masked: '****', position, confidence: 1, meta: {} };
    }),
  );
  const placed = mapMatchesToBBox(found, text);
  const marked = await withRepeatedMarks(placed, page.lines, picture, async () => []);
  return marked.slice(placed.length);
}

/** Rows are shifted, as on most such pictures. */
const grid = [0, 1, 2, 3, 4].flatMap((row) =>
  [0, 1, 2, 3, 4].map((column) => [20 + 160 * column + 30 * row, 20 + 110 * row] as const),
);

it('covers the marks of a watermark that were not read', async () => {
  const unread = [1, 2, 6, 9, 12, 13, 16, 19, 23].map((index) => grid[index]);
  const added = await marksIn(grid.filter((place) => !unread.includes(place)));
  const isCovered = ([x, y]: readonly [number, number]) =>
    added.some(({ meta }) => {
      const box = meta.bboxes?.[0] ?? meta.bbox!;
      return Math.abs(box.x - x) < 8 && Math.abs(box.y - y) < 8;
    });
  expect(unread.filter((place) => !isCovered(place))).toEqual([]);
  expect(added.every(({ meta }) => meta.no_text_replace)).toBe(true);
  // As the grid goes on, twelve more stand at the edges.
  expect(added).toHaveLength(unread.length + 12);
});

it('covers the whole height of a name of which a level mask hides only two thirds', async () => {
  const [x, y] = grid[12];
  const bbox: [number, number][] = [
    [x - 5, y + 10],
    [x + 85, y + 10],
    [x + 85, y + 60],
    [x - 5, y + 60],
  ];
  const read = grid.toSpliced(12, 1).map(([left, top]) => slanting(NAMES[0], left, top));
  const added = await marksBeside([...read, { text: NAMES[0], confidence: 1, bbox }], NAMES);
  const boxes = added.flatMap(({ meta }) => meta.bboxes ?? [meta.bbox!]);
  expect(boxes.filter((box) => Math.abs(box.x - x) < 8 && Math.abs(box.y - y) < 8)).toHaveLength(1);
});

it('covers the telephone number beside the name too', async () => {
  const unread = [6, 12, 18];
  const wide = grid.map(([x, y]) => [2 * x, y] as const);
  const read = wide.filter((_, index) => !unread.includes(index));
  const lines = read.map(([x, y]) => slanting('韦立群13788001122', x, y));
  const added = await marksBeside(lines, ['韦立群'], { width: 1800, height: 700 });
  const isCovered = (index: number, character: number) =>
    added.some(({ meta }) =>
      (meta.bboxes ?? [meta.bbox!]).some(
        (box) =>
          Math.abs(box.x - wide[index][0] - 20 * character) < 8 &&
          Math.abs(box.y - wide[index][1] - 10 * character) < 8,
      ),
    );
  for (const index of unread)
    expect([0, 2, 3, 13].filter((character) => !isCovered(index, character))).toEqual([]);
});

it('covers a name where only other words of its watermark were read, however the marks lie', async () => {
  const sentence = '仅供云禾网站展示使用';
  const marks = [
    { x: 20, y: 20, read: [0, 10] },
    { x: 310, y: 45, read: [0, 6] },
    { x: 620, y: 12, read: [2, 8] },
    { x: 150, y: 210, read: [6, 10] },
    { x: 480, y: 170, read: [5, 9] },
    { x: 660, y: 330, read: [4, 8] },
  ];
  const lines = marks.map(({ x, y, read: [from, to] }) =>
    slanting(sentence.slice(from, to), x + 20 * from, y + 10 * from),
  );
  const added = await marksBeside(lines, ['云禾']);
  const corners = added.map(({ meta }) => [meta.bbox!.x + 2, meta.bbox!.y + 2]);
  const hidden = marks.slice(3).map(({ x, y }) => [x + 40, y + 20]);
  expect(corners.sort()).toEqual(hidden.sort());
});

it('leaves the messages around a photo with a watermark readable', async () => {
  const added = await marksIn(grid, NAMES, { width: 900, height: 6000 });
  expect(Math.max(...added.map(({ meta }) => meta.bbox!.y))).toBeLessThan(700);
});

it('adds nothing to names that slant but lie anyhow or differ, or to a few', async () => {
  const anyhow = [
    [20, 20],
    [310, 45],
    [620, 12],
    [150, 210],
    [480, 170],
    [700, 330],
    [60, 430],
    [390, 480],
  ] as const;
  expect(await marksIn(anyhow)).toEqual([]);
  expect(await marksIn(grid.slice(0, 4))).toEqual([]);
  const surnames = [...'赵钱孙李周吴郑王冯陈褚卫蒋沈韩杨朱秦尤许何吕施张孔'];
  const people = surnames.map((surname, at) => surname + surnames.at(at - 7) + surnames.at(at - 13));
  expect(await marksIn(grid, people)).toEqual([]);
});
