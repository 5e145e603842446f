/**
 * Accepts records from lists and streams alike, and narrows unknown values to bounded safe
 * integers, ends included, or lowercase 64-digit hex.
 */
export type RecordStream<Item> = AsyncIterable<Item> | Iterable<Item>;

export function isWithin(value: unknown, least: number, most = Number.MAX_SAFE_INTEGER): value is number {
  return Number.isSafeInteger(value) && (value as number) >= least && (value as number) <= most;
}

export function isHex256(value: unknown): value is string {
  return typeof value === 'string' && /^[0-9a-f]{64}$/.test(value);
}
