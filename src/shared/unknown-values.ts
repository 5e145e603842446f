/** Tests for values that nobody vouches for: parsed files, requests, whatever was thrown. */

export type Fields = Record<string, unknown>;

/** Anything whose properties can be read, lists included. */
export function isObject(value: unknown): value is Fields {
  return typeof value === 'object' && value !== null;
}

export function isRecord(value: unknown): value is Fields {
  return isObject(value) && !Array.isArray(value);
}

/** No fields for what isn't a record. */
export function fieldsOf(value: unknown): Fields {
  return isRecord(value) ? value : {};
}

/** The records in a list that nobody has checked. */
export function recordsOf<Item>(list: readonly Item[] | null | undefined): Item[] {
  return Array.isArray(list) ? (list.filter(isRecord) as Item[]) : [];
}

export function isOneOf<Allowed>(value: unknown, allowed: readonly Allowed[]): value is Allowed {
  return allowed.includes(value as Allowed);
}

/** Empty for whatever is no text. */
export function textOf(value: unknown): string {
  return typeof value === 'string' ? value : '';
}

export function trimmedTextOf(value: unknown): string {
  return textOf(value).trim();
}

export function isFiniteNumber(value: unknown): value is number {
  return Number.isFinite(value);
}

/** Zero for whatever is no finite number. */
export function numberOf(value: unknown): number {
  return isFiniteNumber(value) ? value : 0;
}

/** The finite numbers of a list, of a typed array, or of the one that an object carries as `value`. */
export function toNumberArray(value: unknown): number[] {
  if (Array.isArray(value)) return value.map(Number).filter(Number.isFinite);
  if (ArrayBuffer.isView(value) && !(value instanceof DataView)) {
    return Array.from(value as unknown as ArrayLike<number | bigint>, Number).filter(Number.isFinite);
  }
  if (isObject(value) && 'value' in value) return toNumberArray(value.value);
  return [];
}
