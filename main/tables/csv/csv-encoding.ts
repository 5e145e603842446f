import { createHash } from 'node:crypto';
import { TextDecoder } from 'node:util';
import iconv from 'iconv-lite';
import { codedError, codeOf } from '#shared/errors.ts';
import type { CsvEncoding, SourceBytes } from '../table-source.ts';

export const UTF8_MARK = Buffer.of(0xef, 0xbb, 0xbf);
const MARKS: [CsvEncoding, Buffer][] = [
  ['utf8', UTF8_MARK],
  ['utf16le', Buffer.of(0xff, 0xfe)],
  ['utf16be', Buffer.of(0xfe, 0xff)],
];
const STRICT_LABELS = { utf8: 'utf-8', utf16le: 'utf-16le', utf16be: 'utf-16be' };
const SYNTAX = /[\t\r\n,;]/g;
/** The mark is dealt with by its length; one further on is content. */
export const KEEP_MARK = { stripBOM: false };

export interface CsvCoding {
  csvEncoding: CsvEncoding;
  csvBom: number;
}

/** Answers what is wrong where the bytes are no text in any of the encodings. */
export async function detectCsvEncoding(
  source: SourceBytes,
  head: Buffer,
): Promise<CsvCoding | 'brokenEncoding' | 'unknownEncoding'> {
  const marked = MARKS.find(([, mark]) => mark.equals(head.subarray(0, mark.length)));
  const csvEncoding = (marked?.[0] ?? unmarkedUtf16(head) ?? 'utf8') as keyof typeof STRICT_LABELS;
  const csvBom = marked?.[1].length ?? 0;
  if (await decodesStrictly(source.sourceChunks(csvBom), STRICT_LABELS[csvEncoding]))
    return { csvEncoding, csvBom };
  if (marked) return 'brokenEncoding';
  return (await survivesGb18030(source.sourceChunks()))
    ? { csvEncoding: 'gb18030', csvBom }
    : 'unknownEncoding';
}

/** In UTF-16 every delimiter and line break has a zero byte. A text that was damaged has one here and there. */
function unmarkedUtf16(head: Buffer): CsvEncoding | undefined {
  if (!head.includes(0)) return undefined;
  const [little, big, inBytes] = (['utf16le', 'utf16be', 'utf8'] as const).map(
    (encoding) => decodeCsv(head, encoding).match(SYNTAX)?.length ?? 0,
  );
  if (little === big || 2 * Math.max(little, big) < inBytes) return undefined;
  return little > big ? 'utf16le' : 'utf16be';
}

export function decodeCsv(bytes: Buffer, encoding: CsvEncoding, start = 0, end = bytes.length): string {
  if (encoding === 'utf8' || encoding === 'utf16le') return bytes.toString(encoding, start, end);
  return iconv.decode(bytes.subarray(start, end), encoding, KEEP_MARK);
}

export function encodeCsv(text: string, encoding: CsvEncoding): Buffer {
  const bytes = encoding === 'utf8' ? Buffer.from(text) : iconv.encode(text, encoding);
  if (decodeCsv(bytes, encoding) === text) return bytes;
  throw codedError(
    'CSV_ENCODING_UNREPRESENTABLE',
    '替换内容无法用原 CSV 编码保存，请将原件另存为 UTF-8 CSV 后重新审查',
  );
}

async function decodesStrictly(chunks: AsyncIterable<Uint8Array>, label: string): Promise<boolean> {
  const decoder = new TextDecoder(label, { fatal: true });
  try {
    for await (const chunk of chunks) decoder.decode(chunk, { stream: true });
    decoder.decode();
    return true;
  } catch (error) {
    if (codeOf(error) === 'ERR_ENCODING_INVALID_ENCODED_DATA') return false;
    throw error;
  }
}

/** Nearly any bytes decode as GB18030; only those that come back the same were written in it. */
async function survivesGb18030(chunks: AsyncIterable<Uint8Array>): Promise<boolean> {
  const decoder = iconv.getDecoder('gb18030', KEEP_MARK);
  const encoder = iconv.getEncoder('gb18030');
  const before = createHash('sha256');
  const after = createHash('sha256');
  for await (const chunk of chunks) {
    before.update(chunk);
    after.update(encoder.write(decoder.write(Buffer.from(chunk))));
  }
  after.update(encoder.write(decoder.end() ?? '')).update(encoder.end() ?? '');
  return before.digest().equals(after.digest());
}
