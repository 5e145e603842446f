/*
 * Checks how a pseudonym table is turned into what a restorer needs: one text per token, and
 * queues where the places of a token differ. Each test hands a small literal table to
 * buildRestoreMapping and compares parts of the mappingData it returns. The tests share no
 * changing state, so their order is free.
 */
import { expect, test } from 'vitest';
import { buildRestoreMapping } from './restore-mapping.ts';

const [SHORT, FULL] = ['甲公司', '甲科技有限公司'];

test('a token is queued only where it stood for different texts', () => {
  const occurrences = [
    ...[SHORT, FULL, SHORT].map((original) => ({ token: 'A', original })),
    ...['张三', '张 三'].map((original) => ({ token: 'B', original })),
    ...['李四', ''].map((original) => ({ token: 'C', original })),
  ];
  const { mappingData } = buildRestoreMapping({ mappings: { A: SHORT }, occurrences });
  // The table maps A to SHORT, yet the longer text from its places wins. Both spellings of B
  // compact to 张三, so B needs no queue.
  expect(mappingData.mappings).toEqual({ A: FULL, B: '张三', C: '李四' });
  expect(mappingData.occurrenceQueues).toEqual({ A: [SHORT, FULL, SHORT] });
  // One empty original costs C its whole queue, hence a count of 2 and not 1.
  expect(mappingData._meta).toMatchObject({
    restoreStrategy: 'entity-per-occurrence-v4',
    restoreFallbacks: [{ token: 'C', reason: 'occurrence-original-missing', mappingCount: 2 }],
  });
});

// 贰仟 元 has two numerals before 元 and counts as a sum; 万 元 has one and is closed up like a name.
test.each([
  ['Gregor Halloran', 'Gregor Halloran'],
  ['英国 12 Baker  Street, London', '英国 12 Baker Street, London'],
  ['人 民 币 1.4 元', '人民币 1.4 元'],
  ['人民币 贰仟 元整', '人民币 贰仟 元整'],
  ['万 元', '万元'],
  ['189 7710 2836', '189 7710 2836'],
  ['1897710\n2836', '18977102836'],
  ['13812345678\n0571-88001234', '13812345678 0571-88001234'],
  ['2025-11-03 08:58', '2025-11-03 08:58'],
])(
  'only sums, figures, foreign words and whole phone numbers keep the blanks between them: %j',
  (original, restored) => {
    // The mapping is compact, so the blanks expected back can come only from the occurrence.
    const mappings = { A: original.replaceAll(' ', '') };
    const { mappingData } = buildRestoreMapping({ mappings, occurrences: [{ token: 'A', original }] });
    expect([mappingData.mappings, mappingData.occurrenceQueues]).toEqual([{ A: restored }, {}]);
  },
);

test('an old table with nonsense beside its mappings still restores', () => {
  const table = {
    mappings: { A: '甲' },
    entityMap: { A: { canonical: '乙' }, B: null },
    details: 3,
    occurrenceQueues: {},
  };
  const { mappingData } = buildRestoreMapping(table as never);
  expect(mappingData).toMatchObject({ mappings: { A: '乙' }, _meta: { restoreStrategy: 'token-canonical' } });
  expect(mappingData).not.toHaveProperty('occurrenceQueues');
});

test('a cell gets its text back as it was typed', () => {
  const written = '放 3 楼\n189 7710 2836';
  const occurrences = [{ token: 'A', original: written, sourceFile: 's1:B2:value' }];
  const { mappingData } = buildRestoreMapping({ mappings: {}, occurrences });
  // The general form loses the line break, so even this single place differs from it and is
  // queued.
  expect(mappingData.excelCellQueues).toEqual({ 's1:B2': { A: [written] } });
  expect(mappingData.cellMappings).toEqual({ A: written });
});

test('a workbook is queued cell by cell', () => {
  const at = (token: string, original: string, sourceFile: string, start = 0) => ({
    token,
    original,
    sourceFile,
    position: { start, end: start + 1 },
  });
  const occurrences = [
    at('A', FULL, 's1:b2:value', 9),
    at('A', SHORT, 's1:B2:formula', 1),
    at('A', FULL, 's1:C3:value'),
    at('B', '张三', 's1:C3:value'),
    at('B', '张三丰', '名单.xlsx'),
  ];
  const { mappingData } = buildRestoreMapping({ mappings: {}, occurrences });
  // Cell b2 is upper-cased and sorted by start, so SHORT at 1 precedes FULL at 9. C3 holds just
  // the chosen FULL and gets no queue.
  expect(mappingData.excelCellQueues).toEqual({ 's1:B2': { A: [SHORT, FULL] } });
  expect(mappingData.occurrenceQueues).toEqual({});
  expect(mappingData._meta).toMatchObject({
    excelRestoreStrategy: 'excel-cell-per-occurrence-v5',
    restoreFallbacks: [{ token: 'B', reason: 'excel-cell-anchor-missing', mappingCount: 2 }],
  });
});
