import { describe, expect, it } from 'vitest';
import { transformOcrCachePageFromRotatedToOriginal } from '#main/ocr/pages/page-records.ts';
import type { OcrPageLine } from '#shared/ocr-page.ts';
import { readOcrRegion } from './ocr-region-text.ts';
import { searchOcrPages } from './ocr-text-search.ts';

const line = (text: string, x: number, y: number, width = text.length * 10): OcrPageLine => ({
  text,
  bbox: { x, y, width, height: 10 },
});

/** Characters 20 apart, each 10 wide. */
const spelt = (text: string, x: number, y: number): OcrPageLine => ({
  ...line(text, x, y, text.length * 20),
  charBoxes: [...text].map((char, index) => {
    const left = x + index * 20;
    return {
      char,
      bbox: [
        [left, y],
        [left + 10, y],
        [left + 10, y + 10],
        [left, y + 10],
      ],
    };
  }),
});

const page = (...lines: OcrPageLine[]) => ({ pageNumber: 3, pageWidth: 500, pageHeight: 800, lines });

describe('searching recognised pages', () => {
  it('ignores blanks and the width of signs, and places a part of a line by its share', () => {
    expect(searchOcrPages([page(line('甲方（北 京）公司', 100, 50, 80))], '(北京)')).toEqual([
      {
        pageNumber: 3,
        x: 120,
        y: 50,
        width: 40,
        height: 10,
        ocrImageWidth: 500,
        ocrImageHeight: 800,
        matchedLine: '甲方（北 京）公司',
        matchedLineSearchStart: 2,
        matchedLineSearchEnd: 6,
      },
    ]);
  });

  it('ignores capitals', () => {
    const lines = ['Zhang.Wei@abc.com', '邮箱：ZHANG.WEI@ABC.COM', 'ｚhang.wei@abc.com'].map((text, at) =>
      line(text, 0, 40 * at),
    );
    expect(searchOcrPages([page(...lines)], 'zhang.wei@ABC.com')).toHaveLength(3);
  });

  it('counts digits as half as wide as characters', () => {
    const [hit] = searchOcrPages([page(line('12345678张三', 0, 0, 60))], '张三');
    expect(hit).toMatchObject({ x: 40, width: 20 });
  });

  it('places a text before the dots of a table of contents', () => {
    const [hit] = searchOcrPages([page(line(`第三条张三${'.'.repeat(50)}`, 0, 0, 200))], '张三');
    expect(hit).toMatchObject({ x: 30, width: 20 });
  });

  it.each([90, 180, 270])(
    'covers a text, also a wrapped one, on a page that was read turned by %i°',
    (turn) => {
      const upright = page(spelt('原告张三丰和李', 0, 0), spelt('四光到庭', 0, 15));
      const turned = transformOcrCachePageFromRotatedToOriginal(upright, turn, 500, 500);
      const sidesOf = (text: string) =>
        searchOcrPages([turned], text)
          .flatMap((hit) => hit.bboxes ?? [hit])
          .map(({ width, height }) => (turn === 180 ? [width, height] : [height, width]).join('×'));
      expect([sidesOf('张三丰'), sidesOf('李四光')]).toEqual([['50×10'], ['10×10', '30×10']]);
    },
  );

  it('places a text by its characters where they are known', () => {
    const hits = searchOcrPages([page(spelt('张三和张三', 0, 0))], '张三');
    expect(hits.map(({ x, width }) => [x, width])).toEqual([
      [0, 30],
      [60, 30],
    ]);
  });

  it('finds a text once that runs over two lines, unless they stand far apart', () => {
    const above = line('北京星', 100, 0);
    const below = line('河公司', 0, 15);
    const [first, last] = [line('首行', 0, -15), line('尾', 0, 30)];
    const [hit, ...more] = searchOcrPages([page(below, above, first, last)], '星河');
    expect(more).toEqual([]);
    expect(hit).toMatchObject({
      x: 120,
      matchedLine: '北京星河公司',
      matchedLineSearchStart: 2,
      matchedLineSearchEnd: 4,
      bboxes: [
        { x: 120, y: 0, width: 10, height: 10 },
        { x: 0, y: 15, width: 10, height: 10 },
      ],
    });
    expect(searchOcrPages([page(above, line('河公司', 0, 31))], '星河')).toEqual([]);
  });
});

describe('reading a region', () => {
  it.each([
    ['by the centres of the characters', spelt('甲乙丙', 0, 0), '乙', { x: 20, y: 0, width: 10, height: 10 }],
    ['by shares without them', line('甲乙丙', 0, 0, 60), '乙', { x: 20, y: 0, width: 20, height: 10 }],
  ])('%s', (_name, item, text, bounds) => {
    const region = { x: 21, y: 1, width: 10, height: 5 };
    expect(readOcrRegion(page(line('别处', 0, 90), item), region)).toEqual({ text, bounds });
  });

  it('answers nothing beside the text', () => {
    expect(readOcrRegion(page(line('甲', 0, 0)), { x: 50, y: 50, width: 9, height: 9 })).toEqual({
      text: '',
    });
  });
});
