import { expect, test } from 'vitest';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { excelAddress } from '#shared/tables/cell-address.ts';
import { emptySheet } from '#shared/tables/workbook.ts';
import { detectExcelEntities } from './detect-table.ts';

/** Finds the one name that these tests have. */
const nameModel = async (text: string) => ({
  matches: Array.from(text.matchAll(/欧阳\s+明慧/g), ({ 0: original, index: start }): PIIMatch => {
    const position = { start, end: start + original.length };
    return { type: 'name_cn', original, masked: '', position, confidence: 0.99, meta: {} };
  }),
});

async function findIn(heading: string, text: string) {
  const plain = { type: 's', styleId: 0, hasCachedResult: true, css: {}, literals: [] };
  const texts = [heading, text, text].flatMap((value, row) => [`${row}号`, value]);
  const cells = texts.map((value, index) => {
    const [row, col] = [Math.floor(index / 2), index % 2];
    return { ...plain, ref: excelAddress(row, col), row, col, text: value, display: value };
  });
  const sheets = [{ ...emptySheet('1', 'Sheet1', ''), cells }];
  const book = { sourceFingerprint: 'f', sheets, warnings: [], cellCount: cells.length };
  return detectExcelEntities(book, ['phone', 'name_cn'], nameModel);
}

test.each([
  ['联系_x000D_\n电话', '86712345', '86712345'],
  ['电话', '="86712345"', '86712345'],
  ['电话', "'86712345", '86712345'],
  ['电话', '86712345_x000D_\n', '86712345'],
  ['姓名', '欧阳_x000D_\n明慧', '欧阳_x000D_\n明慧'],
])(
  'below %j, %j is read as its program shows it and marked as it is written',
  async (heading, text, found) => {
    const start = text.indexOf(found);
    const mark = expect.objectContaining({ text: found, start, end: start + found.length });
    expect(await findIn(heading, text)).toEqual([mark, mark]);
  },
);
