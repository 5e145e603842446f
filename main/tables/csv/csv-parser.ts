// Fields are found in the bytes, so that each knows its exact place in the file. That is sound in all five encodings:
// no quote, delimiter or control character is ever a part of another character. Banks, payment services and old
// accounting programs write quotes as they like, and spreadsheet programs open that: so does this.
import { MAX_SHEET_COLUMNS } from '#shared/tables/table-limits.ts';
import { TABLE_STREAM_LIMITS } from '../table-limits.ts';
import type { CsvEncoding } from '../table-source.ts';
import { decodeCsv } from './csv-encoding.ts';

const [LF, CR, END_OF_TEXT, QUOTE] = [10, 13, 26, 34];
const END = -1;

export interface CsvField {
  value: string;
  /** In bytes of the file, quotes included. */
  start: number;
  end: number;
  quoted: boolean;
}

type CsvFault =
  'notText' | 'unclosedQuote' | 'textAfterQuote' | 'strayQuote' | 'tooManyColumns' | 'rowTooLong';

export interface CsvSyntax {
  encoding: CsvEncoding;
  delimiter: string;
  /** Where in the file the first chunk stands. */
  start: number;
  /** Whether quotes must stand as the standard has them: how a wrong delimiter is known. */
  isStrict?: boolean;
  /** `line` counts from 1. */
  fail(fault: CsvFault, line: number): never;
}

/** The rows that each chunk completes. A text without any has one row with one empty field. */
export async function* parseCsvRows(
  chunks: AsyncIterable<Uint8Array>,
  syntax: CsvSyntax,
): AsyncGenerator<CsvField[][]> {
  let rest: Buffer = Buffer.alloc(0);
  let offset = syntax.start;
  let line = 1;
  const take = (isLast: boolean): CsvField[][] => {
    const { rows, length, lineBreaks } = wholeRows(rest, { offset, line, isLast }, syntax);
    rest = rest.subarray(length);
    offset += length;
    line += lineBreaks;
    if (rest.length > TABLE_STREAM_LIMITS.rowBytes) syntax.fail('rowTooLong', line);
    return rows;
  };
  for await (const chunk of chunks) {
    rest = Buffer.concat([rest, chunk]);
    yield take(false);
  }
  yield take(true);
  if (offset === syntax.start) yield [[{ value: '', start: offset, end: offset, quoted: false }]];
}

interface Stretch {
  offset: number;
  line: number;
  isLast: boolean;
}

function wholeRows(stretch: Buffer, { offset, line, isLast }: Stretch, syntax: CsvSyntax) {
  const { encoding, isStrict } = syntax;
  let lineBreaks = 0;
  let breaksInRow = 0;
  const fail = (fault: CsvFault): never => syntax.fail(fault, line + lineBreaks + breaksInRow);
  const delimiter = syntax.delimiter.charCodeAt(0);
  const width = encoding.startsWith('utf16') ? 2 : 1;
  // Old programs close a file with it.
  const bytes = isLast && stretch.at(-1) === END_OF_TEXT ? stretch.subarray(0, -width) : stretch;
  const unitAt = (place: number): number => {
    if (place + width > bytes.length) return END;
    const unit =
      width === 1
        ? bytes[place]
        : encoding === 'utf16le'
          ? bytes.readUInt16LE(place)
          : bytes.readUInt16BE(place);
    if (unit === 0) fail('notText');
    return unit;
  };
  const endsField = (unit: number) => unit === delimiter || unit === CR || unit === LF || unit === END;
  const plainEnd = (start: number): number => {
    for (let place = start; ; place += width) {
      const unit = unitAt(place);
      if (endsField(unit)) return place;
      if (unit === QUOTE && isStrict) fail('strayQuote');
    }
  };
  const quotedEnd = (start: number): number => {
    for (let place = start + width; ; place += width) {
      const unit = unitAt(place);
      if (unit === END) return isLast ? fail('unclosedQuote') : place;
      if (unit !== QUOTE) continue;
      place += width;
      if (unitAt(place) !== QUOTE) return place;
    }
  };
  const textOf = (start: number, end: number) => decodeCsv(bytes, encoding, start, end);

  const rows: CsvField[][] = [];
  let row: CsvField[] = [];
  let length = 0;
  for (let start = 0; length < bytes.length; ) {
    const quoted = unitAt(start) === QUOTE;
    const closed = quoted ? quotedEnd(start) : start;
    // "01-05"<tab>, and "张三" 先生,
    const end = plainEnd(closed);
    if (quoted && end > closed && isStrict) fail('textAfterQuote');
    const after = unitAt(end);
    // The next chunk may continue the field, or bring the LF of a CR.
    if (!isLast && (after === END || (after === CR && unitAt(end + width) === END))) break;
    const value = quoted
      ? textOf(start + width, closed - width).replaceAll('""', '"') + textOf(closed, end)
      : textOf(start, end);
    if (quoted) breaksInRow += value.split('\n').length - 1;
    if (row.push({ value, start: offset + start, end: offset + end, quoted }) > MAX_SHEET_COLUMNS)
      fail('tooManyColumns');
    start = end + (after === CR && unitAt(end + width) === LF ? 2 * width : width);
    if (after === delimiter) continue;
    rows.push(row);
    row = [];
    lineBreaks += breaksInRow + 1;
    breaksInRow = 0;
    length = Math.min(start, bytes.length);
  }
  return { rows, length, lineBreaks };
}
