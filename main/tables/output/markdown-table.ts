/*
 * Turns sheets into Markdown tables, one heading and one table per sheet, and reads such text back
 * into cells. Both writers, the one for a whole book and the one for streamed chunks, go through
 * the same table builder, which holds one row at a time and fills gaps with empty rows. Masks are
 * applied while rows are written. Reading relies on the escaping done here, since no cell text can
 * then hold a bare pipe or line break.
 */
import { decodeHTML } from 'entities/decode';
import { codedError } from '#shared/errors.ts';
import { excelColumn } from '#shared/tables/cell-address.ts';
import type { TableEntity } from '#shared/tables/table-entities.ts';
import { inTenThousands } from '#shared/tables/table-limits.ts';
import { validateTableEntities } from '#shared/tables/validate-entities.ts';
import { type SheetCell, type TableBook, type TableSheet, TEXT_SHEET } from '#shared/tables/workbook.ts';
import { lacksSavedResult } from '../formulas/formula-plan.ts';
import { TABLE_MEMORY_LIMITS, TABLE_STREAM_LIMITS, tableLimit } from '../table-limits.ts';
import { isStreamed, type TableSource } from '../table-source.ts';
import { TableMasks } from './table-masks.ts';

/** Beside the signs of formatting, those that make an address a link: https://, www., a@b.cn */
const SPECIAL = /\r\n|[&<|\r\n\\*_`~$[@]|:(?=\/\/)|(?<=www)\./gi;
/** "## 甲 ##" is the heading "甲". */
const HEADING_END = /#(?=#*\s*$)/g;
/** "| 12 | 甲 | 乙 |" */
const ROW = /^\| (\d+) \| (.*) \|$/gm;
/**
 * Every other special character becomes a numeric reference, so * is written as &#42;. A \r\n is
 * matched as a pair and gives one <br>, not two.
 */
const NAMED: Record<string, string> = {
  '&': '&amp;',
  '<': '&lt;',
  '\r\n': '<br>',
  '\r': '<br>',
  '\n': '<br>',
};

export interface MarkdownSheet extends Pick<TableSheet, 'id' | 'name'> {
  cells: Pick<SheetCell, 'row' | 'col' | 'ref' | 'text'>[];
}

/** Of a book that holds all its cells. */
export function tableMarkdown(book: TableBook, entities: readonly TableEntity[] = []): string {
  validateTableEntities(book, entities);
  const masks = new TableMasks(entities);
  // The reader applies the same filter, because it pairs tables with sheets by position.
  const inFile = book.sheets.filter(({ id }) => id !== TEXT_SHEET.id);
  const names = masks.sheetNames({ ...book, sheets: inFile });
  const sheets = inFile.map((sheet, index) => {
    const table = markdownTable(book, { ...sheet, name: names[index] }, masks);
    return [table.head, ...table.rowsOf(sheet.cells), ...table.rest()].join('');
  });
  return `${sheets.join('\n\n')}\n`;
}

export async function* tableMarkdownChunks(
  source: TableSource,
  masks: TableMasks,
  signal?: AbortSignal,
): AsyncGenerator<string> {
  const names = masks.sheetNames(source.book);
  for (const [index, sheet] of source.book.sheets.entries()) {
    const table = markdownTable(source.book, { ...sheet, name: names[index] }, masks);
    yield (index > 0 ? '\n\n' : '') + table.head;
    for await (const { cells } of source.iterate(sheet.id, signal)) yield* table.rowsOf(cells);
    yield* table.rest();
  }
  yield '\n';
}

/**
 * The parts share `row` and `texts`, so take `head` first, then `rowsOf` for each batch in turn,
 * and `rest` once at the end.
 */
function markdownTable(book: TableBook, sheet: TableSheet, masks: TableMasks) {
  const area = sheet.rows * sheet.cols;
  if (!isStreamed({ book }) && area > TABLE_MEMORY_LIMITS.markdownArea) {
    throw new Error('工作表有效矩形过大，无法导出 Markdown；请在副本中整理离散的远端单元格');
  }
  const { markdownArea } = TABLE_STREAM_LIMITS;
  if (area > markdownArea) tableLimit(`Markdown 有效矩形超过 ${inTenThousands(markdownArea)}格，请分表导出`);
  const letters = Array.from({ length: sheet.cols }, (_, col) => excelColumn(col));
  let row = 0;
  let texts: string[] = [];

  function* rowsBefore(end: number): Generator<string> {
    // Only the first row written here can hold collected texts. With `row` at 0 and a next cell at
    // row 3, it writes rows 1 to 3 as numbered in the file, the last two empty but for covering
    // texts.
    for (; row < end; row++) {
      const cells = letters.map((_, col) =>
        escapeText(masks.coverText(sheet.id, row, col) ?? texts[col] ?? ''),
      );
      yield `\n| ${row + 1} | ${cells.join(' | ')} |`;
      texts = [];
    }
  }
  return {
    head: `## ${escapeText(sheet.name.replace(/[\r\n]/g, ' ')).replace(HEADING_END, '&#35;')}\n\n| 行 | ${letters.join(' | ')} |\n| --- |${' --- |'.repeat(sheet.cols)}`,
    *rowsOf(cells: readonly SheetCell[]): Generator<string> {
      for (const cell of cells) {
        if (lacksSavedResult(cell)) {
          const text = `${sheet.name}!${cell.ref} 缺少可输出的计算结果`;
          throw codedError('EXCEL_VALUE_CACHE_MISSING', text);
        }
        // Cells must arrive in ascending row order: one from an earlier row would land in the row
        // being collected.
        if (cell.row > row) yield* rowsBefore(cell.row);
        texts[cell.col] = masks.maskedText(sheet.id, cell) ?? cell.display;
      }
    },
    // Writes the last collected row, which no later cell has pushed out, and the empty rows up to
    // the sheet's end.
    rest: () => rowsBefore(sheet.rows),
  };
}

/** The cells of a file that `tableMarkdownChunks` has written. */
export function readTableMarkdown(markdown: string, { sheets }: Pick<TableBook, 'sheets'>): MarkdownSheet[] {
  const inFile = sheets.filter(({ id }) => id !== TEXT_SHEET.id);
  // Rows start with a pipe, so only a heading can match here.
  const tables = markdown.split(/^## /m).slice(1);
  return tables.map((table, index) => {
    const rows = [...table.matchAll(ROW)].flatMap(([, row, cells]) =>
      cells.split(' | ').map((text, col) => ({
        ...{ row: Number(row) - 1, col, ref: excelColumn(col) + row },
        text: decodeHTML(text),
      })),
    );
    return { id: inFile[index].id, name: decodeHTML(table.slice(0, table.indexOf('\n'))), cells: rows };
  });
}

function escapeText(text: string): string {
  return text.replace(SPECIAL, (found) => NAMED[found] ?? `&#${found.charCodeAt(0)};`);
}
