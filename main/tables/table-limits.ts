import { codedError } from '#shared/errors.ts';

const MIB = 1024 ** 2;

export const TABLE_STREAM_LIMITS = {
  sourceBytes: 4096 * MIB,
  expandedBytes: 16_384 * MIB,
  cells: 20_000_000,
  blockCells: 400,
  blockBytes: MIB / 2,
  rowBytes: 8 * MIB,
  resultCells: 50_000,
  matches: 200_000,
  metadataBytes: 16 * MIB,
} as const;

export const TABLE_CANCELLED_TEXT = '已取消本次操作';

export function tableLimit(text: string): never {
  throw codedError('TABLE_STREAM_LIMIT', text);
}

export function tableFormatError(text: string, cause?: unknown): Error {
  return codedError('TABLE_STREAM_FORMAT', text, { cause });
}
