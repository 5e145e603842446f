/*
 * Turns the bytes of a CSV file into rows of cells for a sink, and records in the book how the
 * file was written. The steps build on each other: the encoding is needed to read a `sep=` line,
 * that line moves the start of the data, and the delimiter must be settled before rows are handed
 * on. The source may be read several times, from the start or from behind the declaration, so it
 * has to give its chunks anew for each call. Faults get their wording and kind by whether the book
 * is streamed.
 */
import { buffer } from 'node:stream/consumers';
import { codedError, codeOf } from '#shared/errors.ts';
import { excelAddress } from '#shared/tables/cell-address.ts';
import { MAX_SHEET_COLUMNS, MAX_SHEET_ROWS } from '#shared/tables/table-limits.ts';
import { type CsvDelimiter, emptySheet, type TableBook } from '#shared/tables/workbook.ts';
import { isOneOf } from '#shared/unknown-values.ts';
import { CSV_DELIMITERS } from '#shared/workspace/drafts.ts';
import {
  inMebibytes,
  memoryLimit,
  TABLE_STREAM_LIMITS,
  tableFormatError,
  tableLimit,
} from '../table-limits.ts';
import { isStreamed, type RowSink, type SourceBytes, type StoredRow } from '../table-source.ts';
import { likelyDelimiters } from './csv-delimiter.ts';
import { type CsvCoding, decodeCsv, detectCsvEncoding, encodeCsv } from './csv-encoding.ts';
import { type CsvField, parseCsvRows } from './csv-parser.ts';

const HEAD_BYTES = 65_536;
/** sep=; on a line of its own */
const DECLARATION = /^sep=([,;\t])(?:\r\n|\r|\n)/i;

const MEMORY_TEXTS = {
  brokenEncoding: 'CSV 编码无效，请重新保存为 UTF-8 CSV 后导入',
  unknownEncoding: '无法可靠识别 CSV 编码，请重新保存为 UTF-8 CSV 后导入',
  notText: 'CSV 包含非文本内容或编码不受支持，请保存为 UTF-8 CSV 后导入',
  delimiter: 'CSV 分隔符无效',
  unclosedQuote: 'CSV 引号未闭合，请检查文件格式后重新导入',
  textAfterQuote: 'CSV 引号后的分隔符无效，请检查文件格式',
  strayQuote: 'CSV 字段中的双引号需要成对转义，请检查文件格式',
  tooManyColumns: `CSV 超过 ${MAX_SHEET_COLUMNS} 列，请拆分后导入`,
  rowTooLong: `CSV 单行超过 ${inMebibytes(TABLE_STREAM_LIMITS.rowBytes)}，请拆分后导入`,
};
/**
 * The spread comes first, so that the entries below it replace the shared texts and the rest stay
 * as they are.
 */
const STREAMED_TEXTS: typeof MEMORY_TEXTS = {
  ...MEMORY_TEXTS,
  brokenEncoding: 'CSV UTF-8 编码无效',
  notText: 'CSV 包含非文本内容或编码不受支持',
  unclosedQuote: 'CSV 引号未闭合，请检查格式',
  textAfterQuote: 'CSV 引号后的分隔符无效',
  strayQuote: 'CSV 字段中的双引号需要成对转义',
};

type Fault = keyof typeof MEMORY_TEXTS;

/**
 * The code matters beyond the message: by it `detectCsvDelimiter` knows that a delimiter doesn't
 * fit.
 */
export function csvFormatError(text: string): Error {
  return codedError('CSV_FORMAT_INVALID', text);
}

/** Fills in the book, all but its cells and their count. */
export async function readCsv(
  source: SourceBytes,
  book: TableBook,
  { delimiter: chosen, onRows }: { delimiter?: string; onRows: RowSink },
): Promise<CsvCoding> {
  // The written-out type lets TypeScript treat a call as the end of the path, so `coding` and
  // `delimiter` are narrowed after the checks below.
  const fail: (fault: Fault, line?: number) => never = isStreamed({ book }) ? failStreamed : failInMemory;
  const head = await buffer(source.sourceChunks(0, Math.min(HEAD_BYTES, source.size)));
  // The head serves for the first guess; the decoding check runs through the whole source, so a
  // damaged byte far behind the head is found before any row is handed on.
  const coding = await detectCsvEncoding(source, head);
  if ('fault' in coding) fail(coding.fault, coding.line);
  const { csvEncoding: encoding, csvBom } = coding;
  // Decoding keeps a byte order mark, and behind one the declaration would not be at the start of
  // the text; hence the offset.
  const headText = decodeCsv(head, encoding, csvBom);
  const [declaration = '', declared] = DECLARATION.exec(headText) ?? [];
  // Counted in bytes, not characters: `sep=;` with CR LF is 7 characters, so in UTF-16 with its
  // mark the data starts at 2 + 14 = 16. Without a declaration nothing is added.
  const start = csvBom + encodeCsv(declaration, encoding).length;
  const rowsWith = (delimiter: string, isStrict = false) =>
    parseCsvRows(source.sourceChunks(start), { encoding, delimiter, start, isStrict, fail });

  // A choice by the caller outranks the declaration, and either saves the trial reads of the
  // detection.
  const delimiter =
    chosen ??
    declared ??
    (await detectCsvDelimiter(headText, head.length === source.size, (one) => rowsWith(one, true)));
  if (!isOneOf(delimiter, CSV_DELIMITERS)) fail('delimiter');
  const sheet = emptySheet('csv', 'CSV', 'source.csv');
  book.sourceFormat = 'csv';
  book.csvDelimiter = delimiter;
  book.sheets.push(sheet);

  let count = 0;
  for await (const found of rowsWith(delimiter)) {
    // A chunk may end before any row is complete.
    if (found.length === 0) continue;
    const rows = found.map((fields) => storedRow(fields, count++));
    // Checked before the sink is called, so it never gets a batch that goes past the limit.
    if (count > MAX_SHEET_ROWS) tableLimit(`CSV 超过 ${MAX_SHEET_ROWS} 行，请拆分为多份表格`);
    sheet.rows = count;
    for (const fields of found) sheet.cols = Math.max(sheet.cols, fields.length);
    onRows(sheet, rows);
  }
  return coding;
}

const placeOf = (line?: number) => (line ? `（第 ${line} 行）` : '');

function failInMemory(fault: Fault, line?: number): never {
  if (fault === 'tooManyColumns') memoryLimit();
  throw csvFormatError(MEMORY_TEXTS[fault] + placeOf(line));
}

/**
 * Here a row that is too long is a limit as well, whereas in memory it is a format error with its
 * line.
 */
function failStreamed(fault: Fault, line?: number): never {
  if (fault === 'tooManyColumns' || fault === 'rowTooLong') tableLimit(STREAMED_TEXTS[fault]);
  throw tableFormatError(STREAMED_TEXTS[fault] + placeOf(line));
}

/** Among delimiters that look equally likely, one with which the quotes make no sense is out. */
async function detectCsvDelimiter(
  head: string,
  isWhole: boolean,
  rowsWith: (delimiter: string) => AsyncIterable<unknown>,
): Promise<CsvDelimiter> {
  const { close, best } = likelyDelimiters(head, isWhole);
  // Without any delimiter in the head `close` is empty and `best` is the first of the list, so a
  // file with one column needs no trial.
  if (close.length <= 1) return best;
  const candidates: CsvDelimiter[] = [];
  for (const delimiter of close) {
    try {
      // The rows are thrown away; a strict pass through the whole file only shows whether the
      // parser fails.
      for await (const _rows of rowsWith(delimiter));
      candidates.push(delimiter);
    } catch (error) {
      // Other errors, such as a failed read, say nothing about the delimiter and must not rule it
      // out.
      if (!isOneOf(codeOf(error), ['CSV_FORMAT_INVALID', 'TABLE_STREAM_FORMAT', 'TABLE_STREAM_LIMIT']))
        throw error;
    }
  }
  // If all fail the strict pass, the best guess still stands, because the real read is lenient
  // about quotes.
  if (candidates.length <= 1) return candidates[0] ?? best;
  throw codedError('CSV_DELIMITER_REQUIRED', 'CSV 的列分隔符存在歧义，请确认后继续', { candidates });
}

/**
 * Needs at least one field, which the parser gives even for an empty line. The weight is the row's
 * length in bytes without its line break: 5 for `a,"b"`.
 */
function storedRow(fields: CsvField[], row: number): StoredRow {
  return {
    cells: fields.map(({ value, start, end, quoted }, col) => ({
      ref: excelAddress(row, col),
      row,
      col,
      text: value,
      display: value,
      type: 'str',
      styleId: 0,
      hasCachedResult: true,
      css: {},
      literals: [],
      sourceStart: start,
      sourceEnd: end,
      quoted,
    })),
    weight: fields[fields.length - 1].end - fields[0].start,
  };
}
