import { TextDecoder } from 'node:util';
import { loadIconv } from '#main/base/late-packages.ts';
import { codedError, codeOf } from '#shared/errors.ts';
import type { CsvEncoding, SourceBytes } from '../table-source.ts';

export const UTF8_MARK = Buffer.of(0xef, 0xbb, 0xbf);
const MARKS: [CsvEncoding, Buffer][] = [
  ['utf8', UTF8_MARK],
  ['utf16le', Buffer.of(0xff, 0xfe)],
  ['utf16be', Buffer.of(0xfe, 0xff)],
];
const STRICT_LABELS = { utf8: 'utf-8', utf16le: 'utf-16le', utf16be: 'utf-16be' };
const [LINE_FEED, CARRIAGE_RETURN] = [10, 13];
const SYNTAX = /[\t\r\n,;]/g;
/** The mark is dealt with by its length; one further on is content. */
export const KEEP_MARK = { stripBOM: false };

export interface CsvCoding {
  csvEncoding: CsvEncoding;
  csvBom: number;
}

/** The bytes are no text in any of the encodings; `line` is the first that isn't. */
interface NoText {
  fault: 'brokenEncoding' | 'unknownEncoding';
  line?: number;
}

export async function detectCsvEncoding(source: SourceBytes, head: Buffer): Promise<CsvCoding | NoText> {
  const marked = MARKS.find(([, mark]) => mark.equals(head.subarray(0, mark.length)));
  const csvEncoding = (marked?.[0] ?? unmarkedUtf16(head) ?? 'utf8') as keyof typeof STRICT_LABELS;
  const csvBom = marked?.[1].length ?? 0;
  if (await decodesStrictly(source.sourceChunks(csvBom), STRICT_LABELS[csvEncoding]))
    return { csvEncoding, csvBom };
  if (marked) return { fault: 'brokenEncoding' };
  const chinese = await likelyChineseEncoding(source.sourceChunks());
  const line = await firstDamagedLine(source.sourceChunks(), chinese);
  if (!line) return { csvEncoding: chinese, csvBom };
  // Of a damaged file in UTF-8 hardly a line is whole in another encoding.
  const lineInUtf8 = await firstDamagedLine(source.sourceChunks(), 'utf8');
  return { fault: 'unknownEncoding', line: Math.max(line, lineInUtf8) };
}

/**
 * Nearly any bytes decode in either encoding, and names in the wrong one are no names any more. Everyday characters
 * have places of their own in both. Where Big5 has some more of them, GB18030 has Greek, Russian and Japanese letters.
 */
async function likelyChineseEncoding(chunks: AsyncIterable<Uint8Array>): Promise<'gb18030' | 'big5hkscs'> {
  let simplified = 0;
  let traditional = 0;
  let letters = 0;
  let lead = 0;
  for await (const chunk of chunks) {
    for (const byte of chunk) {
      if (lead === 0) {
        lead = byte > 0x80 ? byte : 0;
        continue;
      }
      if (lead >= 0xb0 && lead <= 0xf7 && byte >= 0xa1) simplified += 1;
      if (lead >= 0xa4 && lead <= 0xc6 && byte >= 0x40) {
        if (lead <= 0xa9 && byte >= 0xa1) letters += 1;
        else traditional += 1;
      }
      lead = 0;
    }
  }
  // Of two or three names in Big5, all may stand where GB18030 has its letters.
  const isTraditional = traditional > simplified || (traditional === simplified && letters > 0);
  return isTraditional ? 'big5hkscs' : 'gb18030';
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
  return loadIconv().decode(bytes.subarray(start, end), encoding, KEEP_MARK);
}

export function encodeCsv(text: string, encoding: CsvEncoding): Buffer {
  const bytes = encoding === 'utf8' ? Buffer.from(text) : loadIconv().encode(text, encoding);
  if (decodeCsv(bytes, encoding) === text) return bytes;
  // What can be done differs between an export and a restore; both say it by the code.
  throw codedError('CSV_ENCODING_UNREPRESENTABLE', '替换内容中有原 CSV 编码写不出的字');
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

/** Only bytes that come back the same were written in the encoding. 0 when all do. */
async function firstDamagedLine(chunks: AsyncIterable<Uint8Array>, encoding: CsvEncoding): Promise<number> {
  const isDamaged = (bytes: Buffer) =>
    !loadIconv()
      .encode(loadIconv().decode(bytes, encoding, KEEP_MARK), encoding)
      .equals(bytes);
  let rest = Buffer.alloc(0);
  let lines = 0;
  for await (const chunk of chunks) {
    const bytes = Buffer.concat([rest, chunk]);
    // A line break is never a part of another character.
    const whole = bytes.subarray(
      0,
      Math.max(bytes.lastIndexOf(LINE_FEED), bytes.lastIndexOf(CARRIAGE_RETURN)) + 1,
    );
    if (isDamaged(whole)) return lines + damagedLineIn(whole, isDamaged);
    lines += whole.reduce((count, byte) => count + Number(byte === LINE_FEED), 0);
    rest = bytes.subarray(whole.length);
  }
  return isDamaged(rest) ? lines + 1 : 0;
}

function damagedLineIn(bytes: Buffer, isDamaged: (line: Buffer) => boolean): number {
  for (let line = 1, start = 0; start < bytes.length; line++) {
    const end = bytes.indexOf(LINE_FEED, start) + 1 || bytes.length;
    if (isDamaged(bytes.subarray(start, end))) return line;
    start = end;
  }
  return 1;
}
