import { MAX_COMPRESSION_RATIO } from '#main/storage/workspace/container-zip.ts';

const MIB = 1024 ** 2;
const GIB = 1024 ** 3;

/** Readers hold stored files to these: lowering one can make a file unreadable. */
export const V3_LIMITS = {
  maxLineBytes: 8 * MIB,
  maxSourceBytes: 8 * GIB,
  maxShellStateBytes: 4 * MIB,
  payloadChunkBytes: MIB,
  maxSegmentItems: 5000,
  maxSegmentBytes: 8 * MIB,
  maxEntries: 400_000,
  maxTotalBytes: 64 * GIB,
  maxDocuments: 10_000,
  // A project comes here because one of its records is too large for the 64 MiB of the second layout.
  maxManifestBytes: 128 * MIB,
  maxBaseStateBytes: 256 * MIB,
  maxDocumentPayloadBytes: 2 * GIB,
  maxCompressionRatio: MAX_COMPRESSION_RATIO,
} as const;
