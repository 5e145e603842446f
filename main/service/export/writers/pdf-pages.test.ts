/*
 * Tests how a PDF's text and its matches shrink together when pages are deleted. Three pages of
 * six characters each, joined by line breaks, form a document with one unit for each page. Most
 * tests delete a page and slice the new text at the moved positions, which shows whether these
 * still point at the right characters.
 */
import { describe, expect, it } from 'vitest';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import type { PageBox } from '#shared/geometry/boxes.ts';
import type { CanonicalDocumentSidecar } from '#shared/pdf/canonical-sidecar.ts';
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
    // Without page two, page three starts at 7 instead of 14, so its name moves from 18 to 11. The
    // match on page two has no page left and drops out.
    const remaining = withoutDeletedPages(document, matches, [2]);
    expect(remaining.document.text).toBe('第一页 张三\n第三页 王五');
    expect(remaining.document.units[1]).toMatchObject({ order: 1, context: { prevUnitId: 'u0' } });
    const texts = remaining.matches.map(({ position }) =>
      remaining.document.text.slice(position.start, position.end),
    );
    expect(texts).toEqual(['张三', '王五']);
  });

  it('hides a corrected name where the wrong one stands', () => {
    // The corrected spelling stands nowhere in the text, so the place can come only from the moved
    // position.
    const corrected = { ...match('王五', {}, 3), original: '王武' };
    const { document: rest, matches } = withoutDeletedPages(document, [corrected], [1]);
    expect(rest.text.slice(matches[0].position.start, matches[0].position.end)).toBe('王五');
  });

  it('keeps the part of a finding that stands on a page that stays', () => {
    const boxes = [box(0, 1), box(5, 2)];
    // It runs from 4 to 10, over the end of page one. Page two starts at 7, so 0 to 3 is left of
    // it in the new text, with the box of that page alone.
    const wrapped = match('张三\n第二页', { bboxes: boxes }, 1);
    const { document: rest, matches } = withoutDeletedPages(document, [wrapped], [1]);
    expect(rest.text.slice(matches[0].position.start, matches[0].position.end)).toBe('第二页');
    expect(matches[0]).toMatchObject({ pageNumber: 2, meta: { bboxes: [boxes[1]] } });
  });

  it('leaves readable what the user left so on the other pages', () => {
    const wrapped = match('张三\n第二页');
    // It touches no unit and has no page number, so it passes through as it is. The wrapped one
    // instead gets the characters that are left of it as its new `original`.
    const nowhere = { ...match('赵六'), position: { start: 0, end: 0 } };
    const kept = [match('张三'), wrapped, match('王五'), nowhere];
    const { document: rest, keptMatches } = withoutDeletedPages(document, [], [1], kept);
    const places = keptMatches.map(({ original, position: { start, end } }) => [
      original,
      rest.text.slice(start, end),
    ]);
    expect(places).toEqual([
      ['第二页', '第二页'],
      ['王五', '王五'],
      ['赵六', ''],
    ]);
  });

  // The first case fails before a match is looked at. In the second, the name isn't in TEXT, so
  // its span starts at -1 and no page number helps out.
  it.each([
    ['every page', [], [1, 2, 3], '至少保留一页'],
    ['a match from nowhere', [match('赵六')], [2], '缺少可靠页码映射'],
  ])('is refused when %s would go', (_case, matches, deleted, text) => {
    expect(() => withoutDeletedPages(document, matches, deleted)).toThrow(text);
  });
});

function box(x: number, pageNumber?: number): PageBox {
  return { x, y: 0, width: 10, height: 10, pageNumber };
}
