import { expect, test } from 'vitest';
import { foldedText } from '#main/office/reading/folded-text.ts';
import { searchOcrPages } from '#main/service/review/ocr-text-search.ts';
import { entityPseudonymKey } from '#renderer/review/model/entity-keys.ts';
import { mergePseudonymEntries } from '#renderer/review/model/pseudonyms/entry-merge.ts';
import { searchFormOf } from '#renderer/review/pages/search/find-hits.ts';
import { emptySheet, type SheetCell } from '#shared/tables/workbook.ts';
import { findCellTextOccurrences } from './tables/cell-audit.ts';
import { collectExcelSearchMatches } from './tables/cell-search.ts';
import { normalizeRuleMatchText } from './user-rules/rule-match-text.ts';

const NAME = '晨曦小铺';
/** A soft hyphen, marks of direction, joiners and selectors, as web pages and chat programs leave them in names. */
const WRITTEN = '晨\u00ad\u034f曦\u200b\u200e\u202c小\u2060\ufe00\ufeff铺';

const cell = { ref: 'A1', row: 0, col: 0, type: 's', text: WRITTEN, display: WRITTEN, literals: [] };
const book = { sheets: [{ ...emptySheet('1', '表', ''), cells: [cell as unknown as SheetCell] }] };
const bbox = { x: 0, y: 0, width: 40, height: 10 };
const page = { pageNumber: 1, pageWidth: 100, pageHeight: 100, lines: [{ text: WRITTEN, bbox }] };

test.each<[where: string, isSame: boolean]>([
  ['the lists and the question before an export', normalizeRuleMatchText(WRITTEN) === NAME],
  ['the search of pages', searchFormOf(WRITTEN) === NAME],
  ['the search of scans', searchOcrPages([page as never], NAME).length === 1],
  ['the search of tables', collectExcelSearchMatches(book, [], NAME).length === 1],
  ['additions in tables', findCellTextOccurrences(WRITTEN, NAME).length === 1],
  ['the masks of Word files', foldedText(WRITTEN) === NAME],
  ['pseudonyms', entityPseudonymKey({ type: 'org_name', text: WRITTEN }) === `org_name:${NAME}`],
])('what nobody sees makes no other text for %s', (_where, isSame) => {
  expect(isSame).toBe(true);
});

test('a stored pseudonym whose key has such characters still belongs to its text', () => {
  const token = { autoValue: '【某店】', currentValue: '【某店】', locked: false };
  expect([...mergePseudonymEntries([{ key: `org_name:${WRITTEN}`, ...token }]).keys()]).toEqual([
    `org_name:${NAME}`,
  ]);
});
