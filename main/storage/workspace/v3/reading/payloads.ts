/*
 * Reads the payloads of a document, either from one JSON entry or from a row of chunks that each
 * carry a SHA-256 digest. Every chunk passes through the digest check before its bytes are decoded
 * or parsed. Text chunks are joined into a string, while JSON chunks are parsed as one continuous
 * text, since a value may run across their borders.
 */
import { pipeline } from 'node:stream/promises';
import { loadJsonStreams } from '#main/base/late-packages.ts';
import { turnTaker } from '#main/base/long-work.ts';
import { sha256 } from '#main/base/sha256.ts';
import { codeOf } from '#shared/errors.ts';
import { demand, QavV3ArchiveError } from '../layout.ts';
import { V3_LIMITS } from '../primitives/limits.ts';
import type { PayloadChunk, PayloadManifest } from '../primitives/payloads.ts';
import { type EntryAccess, parseJson } from './archive.ts';

/** By which a payload in one entry is handed out. */
export const WINDOW_BYTES = 4 * 1024 ** 2;
const PARSED_AT_ONCE_BYTES = 64 * 1024;
const LABEL = 'QAV V3 分块载荷';

/**
 * A payload in one entry has no chunks, so windows are counted instead: 4,200,002 bytes give 2,
 * and 0 bytes still give 1.
 */
export function describePayload({ encoding = 'json-utf8', chunks, uncompressedBytes }: PayloadManifest) {
  return {
    encoding,
    chunkCount: chunks?.length ?? Math.max(1, Math.ceil(uncompressedBytes / WINDOW_BYTES)),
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
  // Each chunk is decoded by itself, which gives the right text only if no character is split
  // between two chunks.
  for (const chunk of payload.chunks) text += (await readVerifiedPayloadChunk(file, chunk)).toString();
  return text;
}

async function parseChunks(file: EntryAccess, chunks: PayloadChunk[]): Promise<unknown> {
  // The streaming parser is many times slower, and needed only where the text might not fit into a string.
  if (chunks.length === 1) return parseJson(await readVerifiedPayloadChunk(file, chunks[0]), LABEL);
  async function* pieces() {
    const letOthersIn = turnTaker();
    for (const chunk of chunks) {
      const bytes = await readVerifiedPayloadChunk(file, chunk);
      // Small pieces, with a turn for other work after each, keep a long parse from holding the
      // thread throughout.
      for (let start = 0; start < bytes.length; start += PARSED_AT_ONCE_BYTES) {
        yield bytes.subarray(start, start + PARSED_AT_ONCE_BYTES);
        await letOthersIn();
      }
    }
  }
  const { Assembler, parser } = await loadJsonStreams();
  const assembler = new Assembler();
  try {
    // With streamValues off, strings and numbers arrive as whole tokens, not also in parts. The
    // assembler's value is complete only once the pipeline has ended.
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
