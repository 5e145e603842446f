import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { clamp } from '#shared/numbers.ts';
import { isPlausibleAddress } from '../validators/address-span.ts';

const ID_CARD_FIELDS = /公民身份号码|居民身份证|身份证号码|签发机关|有效期限|出生/;
/** `address_label` is missing on purpose: a label in front of it says that it is an address. */
const UNLABELLED_ADDRESS_TYPES: ReadonlySet<string> = new Set([
  'address',
  'address_inline',
  'address_region',
  'address_street',
]);
const PHONE_TYPES: ReadonlySet<string> = new Set(['phone', 'mobile']);
const MOBILE_NUMBER = /1[3-9]\d{9}/;

/** Readers look for the page boxes on the match or in its meta: both get them. */
export function finalizeOutputMatches(matches: PIIMatch[]): PIIMatch[] {
  if (!Array.isArray(matches) || matches.length === 0) return matches;
  return matches.map((match) => {
    const bboxes = [match.bboxes, match.meta?.bboxes].find((boxes) => boxes?.length);
    const bbox = match.bbox ?? match.meta?.bbox ?? bboxes?.[0];
    if (!bbox) return match;
    const boxes = { bbox, ...(bboxes && { bboxes }) };
    return { ...match, ...boxes, meta: { ...match.meta, ...boxes } };
  });
}

/**
 * Text read from an identity card runs its fields together, and they end up in address matches. With a whole address
 * among them it stays.
 */
export function dropAddressMatchesWithIdFieldKeywords(matches: PIIMatch[]): PIIMatch[] {
  if (!Array.isArray(matches) || matches.length === 0) return matches;
  const kept = matches.filter(
    ({ type, original }) =>
      !UNLABELLED_ADDRESS_TYPES.has(type) || !ID_CARD_FIELDS.test(original) || isPlausibleAddress(original),
  );
  return kept.length === matches.length ? matches : kept;
}

export function trimPhoneMatchesToNumber(matches: PIIMatch[]): PIIMatch[] {
  if (!Array.isArray(matches) || matches.length === 0) return matches;
  return matches.map((match) => {
    const number = PHONE_TYPES.has(match.type) ? MOBILE_NUMBER.exec(match.original) : null;
    if (!number || match.original.trim() === number[0]) return match;
    const start = (match.position?.start ?? 0) + number.index;
    return { ...match, original: number[0], position: { start, end: start + number[0].length } };
  });
}

/** `offsetMap` gives, for each character of the normalised text, its place in the raw text. */
export function mapNormalizedMatchesToRawText(
  matches: PIIMatch[],
  rawText: string,
  normalizedText: string,
  offsetMap: readonly number[] | undefined,
  coordinateSpace?: string,
): PIIMatch[] {
  if (!Array.isArray(matches) || matches.length === 0 || !Array.isArray(offsetMap)) return matches;
  if (!normalizedText || normalizedText === rawText) return matches;
  const withinMap = (value: number, least: number) => clamp(value, least, offsetMap.length - 1);
  return matches.map((match) => {
    const start = withinMap(Math.floor(match.position?.start ?? 0), 0);
    const end = Math.max(Math.floor(match.position?.end ?? start), start);
    const rawStart = offsetMap[start];
    const rawEnd = offsetMap[withinMap(end - 1, start)] + 1;
    if (!Number.isFinite(rawStart) || !Number.isFinite(rawEnd) || rawEnd < rawStart) return match;
    const span = { start: rawStart, end: rawEnd };
    return {
      ...match,
      original: rawText.slice(rawStart, rawEnd) || match.original,
      position: span,
      meta: {
        ...match.meta,
        sourceTextSpace: 'normalized_ocr',
        ...(coordinateSpace && { coordinateSpace }),
        normalizedOriginal: match.original || normalizedText.slice(start, end),
        normalizedSpan: { start: match.position?.start ?? start, end: match.position?.end ?? end },
        canonicalSpan: span,
      },
    };
  });
}
