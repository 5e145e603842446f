/*
 * Checks that a match found in a table cell is traced back to its characters in the scanned text
 * and to boxes on the page. cellOf turns layout tokens into a cell and the token map that the
 * locating functions take. joinTokens supplies the offsets that spans in the text need; boxes can
 * do without them. The expected numbers follow from the helper's sizes: an ideograph is 10 wide, a
 * letter 5, and a token 10 high.
 */
import { describe, expect, it } from 'vitest';
import { joinTokens, layoutToken } from '#tests/helpers/documents/layout-tokens.ts';
import type { LayoutToken } from '../layout/layout-tokens.ts';
import {
  classifyTextAnchorStatus,
  findTextSpanNear,
  type LocatableCell,
  locateCellMatchBoxes,
  locateCellMatchSpan,
} from './cell-match-location.ts';

/**
 * The cell's box of 500 by 500 holds the tokens used here, so clipping changes nothing unless a
 * test passes a smaller bbox in fields.
 */
function cellOf(tokens: readonly LayoutToken[], fields: Partial<LocatableCell> = {}) {
  const cell: LocatableCell = {
    text: tokens.map(({ text }) => text).join(''),
    tokenIds: tokens.map(({ id }) => id),
    bbox: { x: 0, y: 0, width: 500, height: 500 },
    ...fields,
  };
  return { cell, tokenById: new Map(tokens.map((token) => [token.id, token])) };
}

const LINES = [layoutToken('甲某科技', 50, 100), layoutToken('有限公司', 50, 115)];

describe('the place in the scanned text', () => {
  it('leads through the tokens of the cell, even where the text runs over two of them', () => {
    // 有限公司 also stands at 0, outside the cell. Joined by line breaks the tokens start at 0, 5 and
    // 10, so the cell's own one is 10 to 14.
    const { tokens, fullText } = joinTokens([layoutToken('有限公司', 300, 100), ...LINES]);
    const { cell, tokenById } = cellOf(tokens.slice(1));
    const span = locateCellMatchSpan(cell, '科技有限公司', tokenById, fullText);
    expect(fullText.slice(span.start, span.end)).toBe('科技\n有限公司');
    expect(classifyTextAnchorStatus(fullText, '科技有限公司', span)).toBe('normalized');
    expect(locateCellMatchSpan(cell, '有限公司', tokenById, fullText)).toEqual({ start: 10, end: 14 });
  });

  it('keeps to the given one of several occurrences', () => {
    const { tokens, fullText } = joinTokens([layoutToken('甲某、乙某、甲某', 50, 100)]);
    const { cell, tokenById } = cellOf(tokens);
    expect(locateCellMatchSpan(cell, '甲某', tokenById, fullText, 6)).toEqual({ start: 6, end: 8 });
    expect(locateCellMatchBoxes(cell, '甲某', tokenById, 6)[0].x).toBeCloseTo(110);
  });

  it('is searched near the cell when the offsets are slightly off, and not far from it', () => {
    const [token] = joinTokens([layoutToken('甲某公司', 50, 100)]).tokens;
    // The token claims 700, while the text has the name at 0, 694 and 738. The slice at 700
    // doesn't match, so the search covers 188 to 1216 and takes 694, which is 6 away instead of
    // 38.
    const { cell, tokenById } = cellOf([{ ...token!, globalTextStart: 700, globalTextEnd: 704 }]);
    const text = `甲某公司${'x'.repeat(690)}甲某公司${'x'.repeat(40)}甲某公司`;
    expect(locateCellMatchSpan(cell, '甲某公司', tokenById, text)).toEqual({ start: 694, end: 698 });
    expect(locateCellMatchSpan(cell, '甲某公司', tokenById, text.slice(0, 600))).toEqual({
      start: 0,
      end: 0,
    });
    expect(findTextSpanNear('ababa', 'aba', 0, 5, 2)).toEqual({ start: 2, end: 5 });
  });

  it('is unknown without offsets', () => {
    // These tokens didn't go through joinTokens, so there is no offset to start from, and the
    // empty span can't confirm a text.
    const { cell, tokenById } = cellOf(LINES);
    const span = locateCellMatchSpan(cell, '甲某科技', tokenById, '甲某科技有限公司');
    expect(span).toEqual({ start: 0, end: 0 });
    expect(classifyTextAnchorStatus('甲某科技有限公司', '甲某科技', span)).toBe('bbox-only');
  });

  it.each([
    ['甲某(深圳)公司', '甲某(深圳)公司', 'exact'],
    ['甲某（深圳）公司', '甲某(深圳)公司', 'normalized'],
    ['甲某 (深圳)\n公司', '甲某(深圳)公司', 'normalized'],
    ['甲某(深圳)企业', '甲某(深圳)公司', 'bbox-only'],
  ])('compares "%s" with "%s" as %s', (fullText, text, status) => {
    expect(classifyTextAnchorStatus(fullText, text, { start: 0, end: fullText.length })).toBe(status);
  });
});

describe('the boxes on the page', () => {
  it('are one for each line, and one for neighbours on a line', () => {
    const { cell, tokenById } = cellOf(LINES);
    expect(locateCellMatchBoxes(cell, '科技有限公司', tokenById)).toEqual([
      { x: 70, y: 100, width: 20, height: 10 },
      { x: 50, y: 115, width: 40, height: 10 },
    ]);
    // A gap of 3 and a shift of 1 still make one line: the joined box runs from 50 to 93 and from
    // 100 to 111.
    const row = cellOf([layoutToken('甲某', 50, 100), layoutToken('科技', 73, 101)]);
    expect(locateCellMatchBoxes(row.cell, '甲某科技', row.tokenById)).toEqual([
      { x: 50, y: 100, width: 43, height: 11 },
    ]);
  });

  it('are those of the recognised characters where OCR gave them, else estimated by width', () => {
    const estimated = layoutToken('AB张三', 50, 100);
    const charBoxes = Array.from('AB张三', (char, index) => ({
      char,
      bbox: [
        [50 + index * 9, 101],
        [58 + index * 9, 109],
      ] as [number, number][],
    }));
    const boxOf = (token: LayoutToken) => {
      const { cell, tokenById } = cellOf([token]);
      return locateCellMatchBoxes(cell, '张三', tokenById);
    };
    expect(boxOf(estimated)).toEqual([{ x: 60, y: 100, width: 20, height: 10 }]);
    // 张 begins at 50 + 2 * 9 = 68 and 三 ends at 58 + 3 * 9 = 85, hence a width of 17.
    expect(boxOf({ ...estimated, charBoxes })).toEqual([{ x: 68, y: 101, width: 17, height: 8 }]);
    expect(boxOf({ ...estimated, charBoxes: charBoxes.slice(0, 2) })).toEqual(boxOf(estimated));
  });

  it('never leave the cell', () => {
    // This cell ends at x 70 and y 110, so the first line is cut from 40 to 20 wide and the
    // second, at y 115, lies outside.
    const { cell, tokenById } = cellOf(LINES, { bbox: { x: 40, y: 90, width: 30, height: 20 } });
    expect(locateCellMatchBoxes(cell, '甲某科技', tokenById)).toEqual([
      { x: 50, y: 100, width: 20, height: 10 },
    ]);
    expect(locateCellMatchBoxes(cell, '有限公司', tokenById)).toEqual([]);
  });

  it('are the whole cell only for its whole text, when the tokens are unknown', () => {
    const { cell } = cellOf(LINES);
    // An empty map leaves no token to measure. The cell's own box fits its whole text but would be
    // too much for a part of it.
    expect(locateCellMatchBoxes(cell, '甲某科技有限公司', new Map())).toEqual([cell.bbox]);
    expect(locateCellMatchBoxes(cell, '甲某科技', new Map())).toEqual([]);
  });
});
