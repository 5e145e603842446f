import { pipeline } from 'node:stream/promises';
import { Assembler } from 'stream-json/assembler.js';
import { parser } from 'stream-json/parser.js';
import { turnTaker } from '#main/base/long-work.ts';
import { sha256 } from '#main/base/sha256.ts';
import { ZipError } from '#main/base/zip/zip-error.ts';
import { codeOf } from '#shared/errors.ts';
import { textOf } from '#shared/unknown-values.ts';
import { assertCount, demand, QavV3ArchiveError } from '../layout.ts';
import { V3_LIMITS } from '../primitives/limits.ts';
import type {
  LegacyPayload,
  PayloadChunk,
  PayloadEncoding,
  PayloadManifest,
} from '../primitives/payloads.ts';
import { type EntryAccess, parseJson } from './archive.ts';

const LEGACY_WINDOW_BYTES = 4 * 1024 ** 2;
const PARSED_AT_ONCE_BYTES = 64 * 1024;
const LABEL = 'QAV V3 分块载荷';

export interface TextRange {
  text: string;
  start: number;
  end: number;
  total: number;
}

export interface PayloadWindow {
  index: number;
  chunkCount: number;
  encoding: PayloadEncoding;
  data: Buffer;
}

export function describePayload({ encoding = 'json-utf8', chunks, uncompressedBytes }: PayloadManifest) {
  return {
    encoding,
    chunkCount: chunks?.length ?? Math.max(1, Math.ceil(uncompressedBytes / LEGACY_WINDOW_BYTES)),
    uncompressedBytes,
  };
}

export async function readVerifiedPayloadChunk(file: EntryAccess, chunk: PayloadChunk): Promise<Buffer> {
  const bytes = await file.readEntry(chunk.entry, V3_LIMITS.maxSegmentBytes);
  demand(
    sha256(bytes) === chunk.sha256,
    'QAV_V3_PAYLOAD_HASH_MISMATCH',
    `载荷分块完整性校验失败：${chunk.entry}`,
  );
  return bytes;
}

export async function readPayload(file: EntryAccess, payload: PayloadManifest): Promise<unknown> {
  if (!payload.chunks) return file.readJsonEntry(payload.entry, payload.uncompressedBytes);
  if (payload.encoding === 'json-utf8') return parseChunks(file, payload.chunks);
  let text = '';
  for (const chunk of payload.chunks) text += (await readVerifiedPayloadChunk(file, chunk)).toString();
  return text;
}

/** In UTF-16 code units, cut off at the end of the text. */
export async function readTextRange(
  file: EntryAccess,
  payload: PayloadManifest | undefined,
  start: number,
  end: number,
): Promise<TextRange> {
  assertCount(start, 'QAV_V3_RANGE_INVALID', '文本读取起点');
  assertCount(end, 'QAV_V3_RANGE_INVALID', '文本读取终点');
  demand(end >= start, 'QAV_V3_RANGE_INVALID', '文本读取范围无效');
  const within = (total: number) => ({ start: Math.min(start, total), end: Math.min(end, total), total });
  if (payload?.encoding !== 'utf8-string') {
    const whole = textOf(payload && (await readPayload(file, payload)));
    return { text: whole.slice(start, end), ...within(whole.length) };
  }
  let text = '';
  for (const chunk of payload.chunks) {
    const { logicalStart = 0, logicalEnd = 0 } = chunk;
    const [from, to] = [Math.max(start, logicalStart), Math.min(end, logicalEnd)];
    if (from < to)
      text += (await readVerifiedPayloadChunk(file, chunk))
        .toString()
        .slice(from - logicalStart, to - logicalStart);
  }
  return { text, ...within(payload.chunks.at(-1)?.logicalEnd ?? 0) };
}

export async function readPayloadWindow(
  file: EntryAccess,
  payload: PayloadManifest | undefined,
  index: number,
): Promise<PayloadWindow> {
  assertCount(index, 'QAV_V3_RANGE_INVALID', '载荷分块索引');
  demand(payload, 'QAV_V3_PAYLOAD_MISSING', '文档载荷不存在');
  const { encoding, chunkCount } = describePayload(payload);
  demand(index < chunkCount, 'QAV_V3_RANGE_INVALID', '载荷分块索引越界');
  const data = await (payload.chunks
    ? readVerifiedPayloadChunk(file, payload.chunks[index])
    : readLegacyWindow(file, payload, index));
  return { index, chunkCount, encoding, data };
}

async function readLegacyWindow(file: EntryAccess, { entry }: LegacyPayload, index: number): Promise<Buffer> {
  const [start, end] = [index * LEGACY_WINDOW_BYTES, (index + 1) * LEGACY_WINDOW_BYTES];
  const parts: Buffer[] = [];
  let offset = 0;
  try {
    for await (const block of await file.openEntryStream(entry)) {
      if (offset + block.length > start)
        parts.push(block.subarray(Math.max(0, start - offset), end - offset));
      offset += block.length;
      if (offset >= end) break;
    }
  } catch (cause) {
    throw cause instanceof ZipError
      ? new QavV3ArchiveError('QAV_V3_PAYLOAD_INVALID', '文档载荷分块不完整', { cause })
      : cause;
  }
  return Buffer.concat(parts);
}

async function parseChunks(file: EntryAccess, chunks: PayloadChunk[]): Promise<unknown> {
  // The streaming parser is many times slower, and needed only where the text might not fit into a string.
  if (chunks.length === 1) return parseJson(await readVerifiedPayloadChunk(file, chunks[0]), LABEL);
  async function* pieces() {
    const letOthersIn = turnTaker();
    for (const chunk of chunks) {
      const bytes = await readVerifiedPayloadChunk(file, chunk);
      for (let start = 0; start < bytes.length; start += PARSED_AT_ONCE_BYTES) {
        yield bytes.subarray(start, start + PARSED_AT_ONCE_BYTES);
        await letOthersIn();
      }
    }
  }
  const assembler = new Assembler();
  try {
    await pipeline(pieces(), parser.asStream({ streamValues: false }), async (tokens) => {
      for await (const token of tokens) assembler.consume(token);
    });
  } catch (cause) {
    // The faults of reading have a code, those of the parser have none.
    throw codeOf(cause)
      ? cause
      : new QavV3ArchiveError('QAV_V3_JSON_INVALID', `${LABEL} JSON 损坏`, { cause });
  }
  return assembler.current;
}
