// The checks that validators of stored records are made of. They throw plain errors, to which callers give a code.

import { type Fields, isFiniteNumber, isRecord } from './unknown-values.ts';

/**
 * Any falsy value fails, so a number or text that may be 0 or empty needs a comparison here. After
 * the call the compiler takes the condition as proven.
 */
export function demand(condition: unknown, message: string): asserts condition {
  if (!condition) throw new Error(message);
}

/**
 * An empty string passes; a missing key reads as undefined and throws.
 */
export function demandText(record: Fields, key: string): string {
  const value = record[key];
  demand(typeof value === 'string', `${key} must be a string`);
  return value;
}

export function demandNumber(record: Fields, key: string): number {
  const value = record[key];
  demand(isFiniteNumber(value), `${key} must be a finite number`);
  return value;
}

/**
 * The texts come back in the order of the keys, and the first bad one throws.
 */
export function demandTexts(record: Fields, ...keys: string[]): string[] {
  return keys.map((key) => demandText(record, key));
}

export function demandNumbers(record: Fields, ...keys: string[]): number[] {
  return keys.map((key) => demandNumber(record, key));
}

/**
 * Only the four numbers are checked, not their signs or whether the box lies within a page.
 */
export function demandBox(
  box: unknown,
): asserts box is Fields & Record<'x' | 'y' | 'width' | 'height', number> {
  demand(isRecord(box), 'bbox must be an object');
  demandNumbers(box, 'x', 'y', 'width', 'height');
}

export function demandPageBox(box: unknown): void {
  demandBox(box);
  demandNumber(box, 'pageNumber');
}

/** `Array.isArray` would make the elements `any`. */
export function isList(value: unknown): value is unknown[] {
  return Array.isArray(value);
}

export function isText(value: unknown): value is string {
  return typeof value === 'string';
}

export function isBoolean(value: unknown): value is boolean {
  return typeof value === 'boolean';
}

/**
 * `Number.isInteger` converts nothing, so "7" fails before the casts are reached. Both bounds are
 * included.
 */
export function isIntegerIn(value: unknown, least: number, most = Number.POSITIVE_INFINITY): value is number {
  return Number.isInteger(value) && (value as number) >= least && (value as number) <= most;
}

/**
 * An empty list passes, whatever the item test is.
 */
export function isListOf<Item>(value: unknown, isItem: (item: unknown) => item is Item): value is Item[] {
  return isList(value) && value.every(isItem);
}

/**
 * Only undefined counts as absent; null goes to the test.
 */
export function isAbsentOr(value: unknown, test: (value: unknown) => boolean): boolean {
  return value === undefined || test(value);
}

/**
 * Null passes only if it is listed, and objects match by identity.
 */
export function isAbsentOrOneOf(value: unknown, allowed: readonly unknown[]): boolean {
  return value === undefined || allowed.includes(value);
}
