// Each takes any value and answers it only when it is of the one harmless form.
import { isFiniteNumber, isOneOf } from '#shared/unknown-values.ts';

const MOST_CHOICES = 12;
const HIGHEST_COUNT = 1_000_000_000;

export const UUID = /^[0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12}$/i;
/** "v20.20.2", "1.4.0-beta.2" */
const VERSION = /^v?\d{1,5}(?:\.\d{1,8}){0,5}(?:[-+][A-Za-z0-9.]{1,32})?$/;

export function choice<Word>(value: unknown, words: readonly Word[]): Word | undefined {
  return isOneOf(value, words) ? value : undefined;
}

/**
 * Repeats go before the cut, so they use up none of the twelve places. A value that isn't an array
 * gives an empty list.
 */
export function choices<Word>(value: unknown, words: readonly Word[]): Word[] {
  const known = Array.isArray(value) ? value.filter((member) => isOneOf(member, words)) : [];
  return [...new Set(known)].slice(0, MOST_CHOICES);
}

/**
 * The sign is tested before rounding: -0.4 gives undefined, not zero, while 2.5 gives 3.
 */
export function count(value: unknown): number | undefined {
  return isFiniteNumber(value) && value >= 0 ? Math.min(Math.round(value), HIGHEST_COUNT) : undefined;
}

export function flag(value: unknown): boolean | undefined {
  return typeof value === 'boolean' ? value : undefined;
}

/**
 * `form` must be anchored at both ends, or text around the match gets through, and must not have
 * the g flag, which makes `test` remember its last position.
 */
export function textOfForm(value: unknown, form: RegExp): string | undefined {
  return typeof value === 'string' && form.test(value) ? value : undefined;
}

export function versionText(value: unknown): string {
  return textOfForm(value, VERSION) ?? 'unknown';
}
