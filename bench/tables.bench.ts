// Tables of ledgers run over thousands of rows: reading them must cost in step with their rows.
import { detectTableCellEntities } from '#main/canonical/document-tables/cells/cell-entities.ts';
import {
  detectDocxNonAmountNumericCells,
  dropAmountsInsideExclusions,
} from '#main/canonical/document-tables/word/amount-exclusions.ts';
import { buildTableCellUnits } from '#main/canonical/document-tables/word/cell-units.ts';
import { extractDocxTableCells, type TableCell } from '#main/canonical/document-tables/word/docx-tables.ts';
import { filterMatchesAgainstTableMatches } from '#main/canonical/document-tables/word/table-and-text-matches.ts';
import { resolveOverlappingNameMatches } from '#main/engine/names/dropped/overlapping-names.ts';
import { applyAddressLabelAnchors } from '#main/engine/names/stated/address-anchors.ts';
import { setNerService } from '#main/engine/ner/ner-service.ts';
import { makeDocx, table } from '#tests/helpers/documents/docx-fixtures.ts';
import { newNameSearch } from '#tests/helpers/documents/tables.ts';
import { reportGrowth } from './report.ts';

/** Row numbers of one length make the rows of both sizes alike. */
const FIRST_ROW = 1000;
/** Ten, and what it costs that the long table no longer fits into the caches of the processor. */
const GROWTH = { size: 5000, unit: 'rows', aim: 11 };

// Reading names is the model's affair: here it finds one in each row at once.
setNerService({
  init: async () => true,
  isReady: () => true,
  waitForReady: async () => true,
  predictFull: async () => [],
  async predict(text) {
    const start = text.indexOf('张');
    return {
      entities: start < 0 ? [] : [{ start, end: start + 2, type: 'name_cn', score: 0.9 }],
      version: 'bench',
    };
  },
});

const HEADER = ['序号', '姓名', '联系电话', '地址', '付款金额', '备注'];

function ledgerRow(row: number): string[] {
  const name = `张${String.fromCharCode(0x4e00 + (row % 4000))}`;
  const phone = `138${String(row * 7919)
    .padStart(8, '0')
    .slice(-8)}`;
  return [
    `${row}`,
    name,
    phone,
    `深圳市南山区某某路${row}号`,
    `${row % 900},${100 + (row % 900)}.00`,
    '已付',
  ];
}

/** No number and no name of a kind: every row looks like a header. */
const wordsRow = (row: number): string[] => [`${row}`, '钢筋', `规格${row}`, '合格', '库房', '甲'];

/** A form that repeats itself, so that a column holds as many labels as rows. */
const formRow = (row: number): string[] => ['联系电话', ledgerRow(row)[2], '金额', ledgerRow(row)[4]];

interface Tables {
  docx: Uint8Array;
  cells: TableCell[];
  body: string;
}

function tablesOf(rowOf: (row: number) => string[], header: string[][], rows: number): Tables {
  const texts = [...header, ...Array.from({ length: rows }, (_, row) => rowOf(FIRST_ROW + row))];
  const docx = makeDocx({ body: ['付款明细，单位：元', table(...texts)] });
  const body = ['付款明细，单位：元', ...texts.map((row) => row.join('\t'))].join('\n');
  return { docx, cells: extractDocxTableCells(docx), body };
}

async function readAll({ cells: stored, body }: Tables): Promise<unknown> {
  // What is known of a list of cells is kept with the list.
  const cells = [...stored];
  const matches = await detectTableCellEntities(cells, body, 'docx', newNameSearch());
  const exclusions = detectDocxNonAmountNumericCells(cells, body);
  const kept = filterMatchesAgainstTableMatches(dropAmountsInsideExclusions(matches, exclusions), matches);
  return [applyAddressLabelAnchors(resolveOverlappingNameMatches(kept), body), buildTableCellUnits(cells)];
}

await reportGrowth('the cells of a Word file', GROWTH, (rows) => {
  const { docx } = tablesOf(ledgerRow, [HEADER], rows);
  return () => extractDocxTableCells(docx);
});

for (const [name, rowOf, header] of [
  ['detection in a ledger', ledgerRow, [HEADER]],
  ['detection in a table of words', wordsRow, []],
  ['detection in a repeated form', formRow, []],
] as const) {
  await reportGrowth(name, GROWTH, (rows) => {
    const tables = tablesOf(rowOf, [...header], rows);
    return () => readAll(tables);
  });
}
