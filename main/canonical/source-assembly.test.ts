/*
 * Checks the assembled text as a whole and ties it to the ranges noted for the units. A table of
 * small body layouts covers order and separators within a page, and a two-page mix of roles covers
 * what follows the body. The last case goes through normalizeSourceDocument under its default
 * policy, to show that dropped units leave neither a separator nor a gap in the offsets.
 */
import { expect, it } from 'vitest';
import { assemblePdfLayoutAware, type LayoutUnit, normalizeSourceDocument } from './source-assembly.ts';

type Piece = [text: string, x: number, y: number, width?: number];

/**
 * Pieces are 30 wide unless told otherwise, so one at x 10 ends at 40, just where its neighbour in
 * the first cases begins.
 */
function body(...pieces: Piece[]): LayoutUnit[] {
  return pieces.map(([text, x, y, width = 30], index) => ({
    unitId: `u${index}`,
    role: 'body',
    text,
    pageId: 1,
    rect: { x, y, width, height: 12 },
  }));
}

// The first three cases list their pieces in the wrong order, so that plain input order can't
// pass.
it.each<[string, Piece[], string]>([
  [
    'keeps the pieces of one line together',
    [
      ['乙', 40, 100],
      ['甲', 10, 101],
    ],
    '甲乙',
  ],
  [
    'reads pieces at slightly different heights from left to right',
    [
      ['乙', 40, 100],
      ['甲', 10, 102.5],
    ],
    '甲乙',
  ],
  [
    'breaks between lines',
    [
      ['下', 10, 130],
      ['上', 10, 100],
    ],
    '上\n下',
  ],
  [
    'separates the cells of a table row',
    [
      ['甲', 10, 9],
      ['乙', 100, 9],
      ['丙', 200, 9],
    ],
    '甲 乙 丙',
  ],
  [
    'also two numbers',
    [
      ['1,000', 10, 9],
      ['2,000', 100, 9],
    ],
    '1,000 2,000',
  ],
  [
    'but not the digits of a voucher',
    [
      ['1', 10, 9],
      ['2', 100, 9],
      ['丙', 200, 9],
    ],
    '12 丙',
  ],
])('%s', (_rule, pieces, expected) => {
  expect(assemblePdfLayoutAware(body(...pieces)).text).toBe(expected);
});

it('puts secondary texts after the body of their page', () => {
  const unit = (
    unitId: string,
    role: LayoutUnit['role'],
    pageId: number,
    textGroup?: number,
  ): LayoutUnit => ({
    unitId,
    role,
    text: unitId,
    pageId,
    textGroup,
  });
  // The units come shuffled by page and role; only the order within a role has to survive.
  const { text, placements } = assemblePdfLayoutAware([
    unit('第二页水印', 'watermark', 2),
    unit('其他', 'hidden_ocr', 1),
    unit('批注', 'annotation', 1),
    unit('存疑', 'uncertain_ocr', 1),
    unit('水', 'watermark', 1, 7),
    unit('印', 'watermark', 1, 7),
    unit('另印', 'watermark', 1, 8),
    unit('正文', 'body', 1),
    unit('次行', 'body', 1),
  ]);
  expect(text).toBe('正文\n次行\n\n水印\n\n另印\n\n存疑\n\n批注\n\n其他\n第二页水印');
  // Each unit's id is its text, so a range that is off by one shows at once.
  for (const { unitId, start, end } of placements) expect(text.slice(start, end)).toBe(unitId);
});

it('leaves out units that hold white space only', () => {
  const units = ['a', ' \u200b', 'b'].map((text, index) => ({
    unitId: `u${index}`,
    role: 'body' as const,
    rawText: text,
    normalizedText: text,
    offsetMap: { identity: true as const },
    anchors: [{}],
  }));
  const provenance = {
    file: { name: 'a.md', hash: '0'.repeat(8) },
    producer: { adapterId: 'md', adapterVersion: '1' },
  };
  const document = normalizeSourceDocument({ version: '1.0.0', format: 'md', units, provenance });
  expect(document.globalText).toBe('a\nb');
  // The text a takes 0 to 1 and the line break 1 to 2, which puts b at 2.
  expect(document.units.map((unit) => unit.globalStart)).toEqual([0, 2]);
});
