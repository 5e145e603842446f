/*
 * Replaces shortened person and organisation names by longer ones found elsewhere, and masks the
 * result by type. Both passes collect the distinct full names, longest first, and widen a match
 * just where the text holds the longer name at that very place. Widening renews text, mask,
 * position and meta together. Two matches can then cover the same span, so each pass ends by
 * keeping the first per span and type.
 */
import { maskAddressByRegion } from '../../src/shared/entities/masked-text.ts';
import type { PIIMatch } from '../../src/shared/entities/pii-match.ts';
import { maskOrgNameStarContext } from '../entities/org-mask.ts';
import { findContainers } from './literal-occurrences.ts';
import { maskNameAfterFirst } from './text-windows.ts';

const MIN_FULL_NAME = 3;
const MIN_FULL_ORG = 6;
const MAX_STARS = 8;

/** 张三 becomes 张三丰 where the text says so and the longer name was found elsewhere. */
export function extendTruncatedNames(matches: PIIMatch[], text: string): PIIMatch[] {
  if (!text || matches.length === 0) return matches;
  const names = distinctLongestFirst(matches, 'name_cn', MIN_FULL_NAME);
  if (names.length === 0) return matches;
  // Keyed by the first two characters, so that a match is compared with few names. Each list keeps
  // the longest name first, and the longest that fits wins.
  const namesByBeginning = new Map<string, string[]>();
  for (const name of names) {
    const beginning = name.slice(0, 2);
    namesByBeginning.set(beginning, [...(namesByBeginning.get(beginning) ?? []), name]);
  }
  return firstPerSpan(
    matches.map((match) => {
      const { type, original, position } = match;
      if (type !== 'name_cn' || original.length < 2) return match;
      const full = namesByBeginning
        .get(original.slice(0, 2))
        ?.find(
          (name) =>
            name.length > original.length &&
            name.startsWith(original) &&
            text.startsWith(name, position.start),
        );
      if (!full) return match;
      return extended(match, full, position.start, {
        source: 'name-extended-to-full',
        truncatedFrom: original,
      });
    }),
  );
}

/** 甲乙科技有限公司 becomes 北京甲乙科技有限公司 where the text holds the longer name around it. */
export function consolidateOrgVariants(matches: PIIMatch[], text: string): PIIMatch[] {
  if (!text || matches.length < 2) return matches;
  const names = distinctLongestFirst(matches, 'org_name', MIN_FULL_ORG);
  if (names.length === 0) return matches;
  const variants = matches.filter(({ type }) => type === 'org_name').map(({ original }) => original);
  const containers = findContainers(variants, names);
  return firstPerSpan(
    matches.map((match) => {
      const { type, original, position } = match;
      if (type !== 'org_name') return match;
      for (const { text: full, index } of containers.get(original) ?? []) {
        // The index is taken as the offset of the short name in the long one: 甲乙科技有限公司 at 10, with
        // index 2 in 北京甲乙科技有限公司, gives a start of 8.
        const start = position.start - index;
        // startsWith treats a negative position as 0, so without the first test a name at the
        // beginning of the text could be accepted with a negative start.
        if (start < 0 || !text.startsWith(full, start)) continue;
        return extended(match, full, start, { source: 'org-consolidated-to-full', variantFrom: original });
      }
      return match;
    }),
  );
}

/** The mask that the main chain gives a text of this type. */
export function maskMainChainEntity(type: string, text: string): string {
  switch (type) {
    case 'org_name':
      return maskOrgNameStarContext(text);
    case 'address':
    case 'address_label':
    case 'address_inline':
      return maskAddressByRegion(text);
    case 'name_cn':
      return maskNameAfterFirst(text);
    case 'email':
      return maskEmail(text);
    case 'website_url':
      return '****';
    case 'phone':
    case 'mobile':
    case 'landline':
      // Stars a digit that has four more digits directly behind it: 12345678 becomes ****5678.
      return text.replace(/\d(?=\d{4})/g, '*');
    default:
      // One star at least, even for an empty text, and eight at most, so the mask does not tell
      // the length of a longer text.
      return '*'.repeat(Math.min(Math.max(text.length, 1), MAX_STARS));
  }
}

function maskEmail(text: string): string {
  const at = text.lastIndexOf('@');
  // Keeps up to two characters before the last @, so ab@ and abcd@ both begin with ab***@.
  return at < 0 ? text : `${text.slice(0, Math.min(at, 2))}***${text.slice(at)}`;
}

function distinctLongestFirst(matches: readonly PIIMatch[], type: string, minLength: number): string[] {
  const texts = matches
    .filter((match) => match.type === type && match.original.length >= minLength)
    .map(({ original }) => original);
  return [...new Set(texts)].sort((a, b) => b.length - a.length);
}

/**
 * The new meta fields are laid over the old ones, so an earlier source is replaced while unrelated
 * fields remain.
 */
function extended(match: PIIMatch, text: string, start: number, meta: PIIMatch['meta']): PIIMatch {
  return {
    ...match,
    original: text,
    masked: maskMainChainEntity(match.type, text),
    position: { start, end: start + text.length },
    meta: { ...match.meta, ...meta },
  };
}

function firstPerSpan(matches: PIIMatch[]): PIIMatch[] {
  const seen = new Set<string>();
  return matches.filter(({ type, position }) => {
    // The type is part of the key, so matches of different types may share a span.
    const key = `${position.start}-${position.end}-${type}`;
    return !seen.has(key) && seen.add(key);
  });
}
