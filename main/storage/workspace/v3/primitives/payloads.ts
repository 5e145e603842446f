// One large field as a row of chunks.

import { encodeJsonPieces, textPieces } from './json-pieces.ts';
import { V3_LIMITS } from './limits.ts';
import { joinAndWipe } from './lines.ts';
import { demand } from './segment-error.ts';
import { checkSpoolKey, type PlannedBytes, type Spool, spoolEntry } from './spool.ts';

/** "\ud840" without its second half */
const HALF_A_CHARACTER = /\p{Surrogate}/u;

export type PayloadEncoding = 'json-utf8' | 'utf8-string';

export interface PayloadChunk {
  entry: string;
  uncompressedBytes: number;
  sha256: string;
  /** Of a text only: the chunk's place in UTF-16 code units. */
  logicalStart?: number;
  /**
   * Exclusive, and equal to the next chunk's logicalStart.
   */
  logicalEnd?: number;
}

export interface ChunkedPayload {
  encoding: PayloadEncoding;
  uncompressedBytes: number;
  chunks: PayloadChunk[];
  entry?: undefined;
}

/** One JSON entry. Still read, never made. */
export interface SingleEntryPayload {
  entry: string;
  uncompressedBytes: number;
  encoding?: undefined;
  chunks?: undefined;
}

export type PayloadManifest = ChunkedPayload | SingleEntryPayload;

export interface SpooledPayload {
  manifest: ChunkedPayload;
  entries: PlannedBytes[];
}

interface PayloadPiece {
  bytes: Buffer;
  /** Of a text, whose pieces are never split. */
  codeUnits?: number;
}

/**
 * Numbers begin at 1: prefix 'p' and number 1 give p/chunk-000001.bin.
 */
export function chunkEntry(entryPrefix: string, number: number): string {
  return `${entryPrefix}/chunk-${String(number).padStart(6, '0')}.bin`;
}

/**
 * Stores the value as plain UTF-8 when asked to and when the text survives it, and as JSON
 * otherwise. The manifest's encoding tells a reader which of the two was chosen, so asText is a
 * wish and not a promise.
 */
export function spoolPayload(
  value: unknown,
  spool: Spool,
  entryPrefix: string,
  label: string,
  asText: boolean,
): Promise<SpooledPayload> {
  // UTF-8 can't hold half a character, and the changed text would no longer match its findings; JSON can.
  const isText = asText && typeof value === 'string' && !HALF_A_CHARACTER.test(value);
  // A generator, so that the next piece is made after the last one has found its chunk, and a
  // large value never stands in memory a second time as a whole.
  function* pieces(): Generator<PayloadPiece> {
    if (isText)
      for (const text of textPieces(value)) yield { bytes: Buffer.from(text), codeUnits: text.length };
    else for (const bytes of encodeJsonPieces(value)) yield { bytes };
  }
  return chunkPayload(pieces(), spool, entryPrefix, label, isText ? 'utf8-string' : 'json-utf8');
}

/** Wipes the pieces. */
async function chunkPayload(
  pieces: Iterable<PayloadPiece>,
  spool: Spool,
  entryPrefix: string,
  label: string,
  encoding: PayloadEncoding,
): Promise<SpooledPayload> {
  // Tested before the first piece is made, so a bad key costs no encoding work.
  checkSpoolKey(spool.key);
  const manifest: ChunkedPayload = { encoding, uncompressedBytes: 0, chunks: [] };
  const entries: PlannedBytes[] = [];
  const isText = encoding === 'utf8-string';
  const pending: Buffer[] = [];
  let room = V3_LIMITS.payloadChunkBytes;
  let logicalEnd = 0;

  async function closeChunk(): Promise<void> {
    const number = entries.length + 1;
    // Nothing is pending just when the whole payload is empty, since other calls come after a
    // push.
    const filePrefix = `payload-${pending.length === 0 ? 'empty' : String(number).padStart(8, '0')}`;
    const planned = await spoolEntry(
      spool,
      filePrefix,
      chunkEntry(entryPrefix, number),
      joinAndWipe(pending.splice(0)),
    );
    const { entry, uncompressedBytes, sha256 } = planned;
    // Starts where the previous chunk ended, so the ranges of a text adjoin without gap or
    // overlap.
    const logicalStart = manifest.chunks.at(-1)?.logicalEnd ?? 0;
    entries.push(planned);
    manifest.chunks.push({ entry, uncompressedBytes, sha256, ...(isText && { logicalStart, logicalEnd }) });
    manifest.uncompressedBytes += uncompressedBytes;
    demand(
      manifest.uncompressedBytes <= V3_LIMITS.maxDocumentPayloadBytes,
      'QAV_V3_LIMIT_EXCEEDED',
      `${label} 超过单文档载荷安全上限`,
    );
    room = V3_LIMITS.payloadChunkBytes;
  }

  for (const { bytes, codeUnits = 0 } of pieces) {
    // A text piece that does not fit opens a new chunk, as cutting it could split a character and
    // would leave codeUnits without a place. A piece has at most 16,384 units, or 49,152 bytes, so
    // it fits any empty chunk.
    if (isText && pending.length > 0 && bytes.length > room) await closeChunk();
    logicalEnd += codeUnits;
    for (let start = 0; start < bytes.length; ) {
      // JSON may be cut at any byte, because its chunks have no logical range. The parts are views
      // of one piece, and wiping a closed chunk's part leaves the rest of the piece intact.
      const part = isText ? bytes : bytes.subarray(start, start + room);
      pending.push(part);
      start += part.length;
      room -= part.length;
      if (room <= 0) await closeChunk();
    }
  }
  // An empty text yields no pieces, yet still gets one chunk of 0 bytes with the range 0 to 0.
  if (pending.length > 0 || entries.length === 0) await closeChunk();
  return { manifest, entries };
}
