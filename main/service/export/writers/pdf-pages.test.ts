import { describe, expect, it } from 'vitest';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import type { PageBox } from '#shared/geometry/boxes.ts';
import type { CanonicalDocumentSidecar } from '#shared/pdf/canonical-sidecar.ts';
import { dropDuplicateBoxes } from './duplicate-boxes.ts';
import { withoutDeletedPages } from './pdf-pages.ts';

const PAGES = ['第一页 张三', '第二页 李四', '第三页 王五'];
const TEXT = PAGES.join('\n');

function unit(text: string, index: number) {
  const globalStart = TEXT.indexOf(text);
  return {
    unitId: `u${index}`,
    order: index,
    text,
    kind: 'paragraph',
    sourceRegion: 'body',
    globalStart,
    globalEnd: globalStart + text.length,
    pageNumber: index + 1,
    anchors: [],
  };
}

const document: CanonicalDocumentSidecar = {
  schemaVersion: '1',
  fileType: 'pdf',
  text: TEXT,
  units: PAGES.map(unit),
  extractionMeta: { builtAt: '', builderVersion: '', adapter: '', sourceContracts: [] },
};

function match(original: string, meta: PIIMatch['meta'] = {}, pageNumber?: number): PIIMatch {
  const start = TEXT.indexOf(original);
  const position = { start, end: start + original.length };
  return { type: 'name_cn', original, masked: '**', position, confidence: 1, meta, pageNumber };
}

describe('a text without its deleted pages', () => {
  it('keeps the words that a match points at', () => {
    const matches = [match('张三'), match('李四', {}, 2), match('王五', {}, 3)];
    const remaining = withoutDeletedPages(document, TEXT, matches, [2]);
    expect(remaining.document.text).toBe('第一页 张三\n第三页 王五');
    expect(remaining.document.units[1]).toMatchObject({ order: 1, context: { prevUnitId: 'u0' } });
    const texts = remaining.matches.map(({ position }) =>
      remaining.document.text.slice(position.start, position.end),
    );
    expect(texts).toEqual(['张三', '王五']);
  });

  it.each([
    ['every page', [], [1, 2, 3], '至少保留一页'],
    ['half of a match', [match('张三', { bboxes: [box(0, 1), box(0, 2)] })], [2], '跨越已删除页与保留页'],
    ['half of a span', [match('张三\n第二页')], [2], '字符范围跨越已删除页与保留页'],
    ['a match from nowhere', [match('赵六')], [2], '缺少可靠页码映射'],
  ])('is refused when %s would go', (_case, matches, deleted, text) => {
    expect(() => withoutDeletedPages(document, TEXT, matches, deleted)).toThrow(text);
  });
});

function box(x: number, pageNumber?: number): PageBox {
  return { x, y: 0, width: 10, height: 10, pageNumber };
}

describe('boxes that cover one another', () => {
  const found = (x: number, text = 'a') => ({ ...match('张三'), original: text, meta: { bbox: box(x) } });
  const drawn = (x: number, text = 'b') => ({ ...found(x, text), meta: { bbox: box(x), manual: true } });

  it.each([
    ['the one that the user drew stays', [found(3), drawn(0)], [drawn(0)]],
    ['with little in common both stay', [found(5), drawn(0)], [drawn(0), found(5)]],
    ['one text needs one box', [found(5), drawn(0, 'a')], [drawn(0, 'a')]],
    ['marks without text are alike', [found(0, ''), found(6, '')], [found(0, '')]],
    ['a second line stays', [drawn(0), { ...found(0), meta: { bboxes: [box(0), box(50)] } }], undefined],
    [
      'a box around a drawn one stays',
      [drawn(0), { ...found(0), meta: { bbox: { ...box(0), width: 90 } } }],
      undefined,
    ],
    ['other pages are other places', [found(0), { ...found(0), pageNumber: 2 }], undefined],
  ])('%s', (_case, matches, kept) => expect(dropDuplicateBoxes(matches)).toEqual(kept ?? matches));
});
