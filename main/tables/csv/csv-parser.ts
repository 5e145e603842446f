// Fields are found in the bytes, so that each knows its exact place in the file. That is sound in all four encodings:
// no quote, delimiter or control character is ever a part of another character.
import { MAX_SHEET_COLUMNS } from '#shared/tables/cell-address.ts';
import { TABLE_STREAM_LIMITS } from '../table-limits.ts';
import type { CsvEncoding } from '../table-source.ts';
import { decodeCsv } from './csv-encoding.ts';

const [TAB, LF, CR, SPACE, QUOTE] = [9, 10, 13, 32, 34];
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
  fail(fault: CsvFault): never;
}

/** The rows that each chunk completes. A text without any has one row with one empty field. */
export async function* parseCsvRows(
  chunks: AsyncIterable<Uint8Array>,
  syntax: CsvSyntax,
): AsyncGenerator<CsvField[][]> {
  let rest: Buffer = Buffer.alloc(0);
  let offset = syntax.start;
  const take = (isLast: boolean): CsvField[][] => {
    const { rows, length } = wholeRows(rest, offset, isLast, syntax);
    rest = rest.subarray(length);
    offset += length;
    if (rest.length > TABLE_STREAM_LIMITS.rowBytes) syntax.fail('rowTooLong');
    return rows;
  };
  for await (const chunk of chunks) {
    rest = Buffer.concat([rest, chunk]);
    yield take(false);
  }
  yield take(true);
  if (offset === syntax.start) yield [[{ value: '', start: offset, end: offset, quoted: false }]];
}

function wholeRows(bytes: Buffer, offset: number, isLast: boolean, syntax: CsvSyntax) {
  const { encoding, fail } = syntax;
  const delimiter = syntax.delimiter.charCodeAt(0);
  const width = encoding.startsWith('utf16') ? 2 : 1;
  const unitAt = (place: number): number => {
    if (place + width > bytes.length) return END;
    const unit =
      width === 1
        ? bytes[place]
        : encoding === 'utf16le'
          ? bytes.readUInt16LE(place)
          : bytes.readUInt16BE(place);
    if (unit < SPACE && unit !== TAB && unit !== LF && unit !== CR) fail('notText');
    return unit;
  };
  const endsField = (unit: number) => unit === delimiter || unit === CR || unit === LF || unit === END;
  const plainEnd = (start: number): number => {
    for (let place = start; ; place += width) {
      const unit = unitAt(place);
      if (endsField(unit)) return place;
      if (unit === QUOTE) fail('strayQuote');
    }
  };
  const quotedEnd = (start: number): number => {
    for (let place = start + width; ; place += width) {
      const unit = unitAt(place);
      if (unit === END) return isLast ? fail('unclosedQuote') : place;
      if (unit !== QUOTE) continue;
      place += width;
      if (unitAt(place) !== QUOTE) return endsField(unitAt(place)) ? place : fail('textAfterQuote');
    }
  };

  const rows: CsvField[][] = [];
  let row: CsvField[] = [];
  let length = 0;
  for (let start = 0; length < bytes.length; ) {
    const quoted = unitAt(start) === QUOTE;
    const end = quoted ? quotedEnd(start) : plainEnd(start);
    const after = unitAt(end);
    // The next chunk may continue the field, or bring the LF of a CR.
    if (!isLast && (after === END || (after === CR && unitAt(end + width) === END))) break;
    const value = quoted
      ? decodeCsv(bytes, encoding, start + width, end - width).replaceAll('""', '"')
      : decodeCsv(bytes, encoding, start, end);
    if (row.push({ value, start: offset + start, end: offset + end, quoted }) > MAX_SHEET_COLUMNS)
      fail('tooManyColumns');
    start = end + (after === CR && unitAt(end + width) === LF ? 2 * width : width);
    if (after === delimiter) continue;
    rows.push(row);
    row = [];
    length = Math.min(start, bytes.length);
  }
  return { rows, length };
}
