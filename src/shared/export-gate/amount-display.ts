// How amounts look that are exported as stars, ranges or rough figures.

import { isObject, isOneOf, trimmedTextOf } from '../unknown-values.ts';

/** Named in the preview of a profile and in the answer of an export. */
export const AMOUNT_POLICY_VERSION = 'a2-v1';

export const STAR_CHARS = ['*', '#', '●', '■'] as const;
export const RANGE_SEPARATORS = ['～', '~', '至', '—', '-'] as const;

export interface AmountDisplayOptions {
  starChar: (typeof STAR_CHARS)[number];
  starLength: number;
  rangeSeparator: (typeof RANGE_SEPARATORS)[number];
  rangeMarker: string;
  approxPrefix: string;
  significantDigits: 1 | 2;
  thousandsGroup: boolean;
}

export const AMOUNT_DISPLAY_DEFAULTS: Readonly<AmountDisplayOptions> = {
  starChar: '*',
  starLength: 8,
  rangeSeparator: '～',
  rangeMarker: '（区间）',
  approxPrefix: '约',
  significantDigits: 1,
  thousandsGroup: true,
};

function oneOf<T>(value: unknown, allowed: readonly T[], fallback: T): T {
  return isOneOf(value, allowed) ? value : fallback;
}

function integerWithin(value: unknown, lowest: number, highest: number, fallback: number): number {
  const isAllowed = Number.isInteger(value) && (value as number) >= lowest && (value as number) <= highest;
  return isAllowed ? (value as number) : fallback;
}

function shortText(value: unknown, longest: number, fallback: string): string {
  const text = trimmedTextOf(value);
  return text && [...text].length <= longest ? text : fallback;
}

/** What a stored profile or a request says, with a default for everything that isn't allowed. */
export function normalizeAmountDisplayOptions(value: unknown): AmountDisplayOptions {
  const given = isObject(value) ? value : {};
  const defaults = AMOUNT_DISPLAY_DEFAULTS;
  return {
    starChar: oneOf(given.starChar, STAR_CHARS, defaults.starChar),
    starLength: integerWithin(given.starLength, 4, 16, defaults.starLength),
    rangeSeparator: oneOf(given.rangeSeparator, RANGE_SEPARATORS, defaults.rangeSeparator),
    rangeMarker: shortText(given.rangeMarker, 8, defaults.rangeMarker),
    approxPrefix: shortText(given.approxPrefix, 4, defaults.approxPrefix),
    significantDigits: oneOf(given.significantDigits, [1, 2] as const, defaults.significantDigits),
    thousandsGroup: oneOf(given.thousandsGroup, [true, false], defaults.thousandsGroup),
  };
}
