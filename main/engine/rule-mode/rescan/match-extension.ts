import { findContainers } from '#main/engine/text/literal-occurrences.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';

const MIN_FULL_NAME = 3;
const MIN_FULL_ORG = 6;

/** 张三 becomes 张三丰 where the text says so and the longer name was found elsewhere. */
export function extendTruncatedNames(matches: PIIMatch[], text: string): PIIMatch[] {
  if (!text || matches.length === 0) return matches;
  const names = distinctLongestFirst(matches, 'name_cn', MIN_FULL_NAME);
  if (names.length === 0) return matches;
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
        const start = position.start - index;
        if (start < 0 || !text.startsWith(full, start)) continue;
        return extended(match, full, start, { source: 'org-consolidated-to-full', variantFrom: original });
      }
      return match;
    }),
  );
}

function distinctLongestFirst(matches: readonly PIIMatch[], type: string, minLength: number): string[] {
  const texts = matches
    .filter((match) => match.type === type && match.original.length >= minLength)
    .map(({ original }) => original);
  return [...new Set(texts)].sort((a, b) => b.length - a.length);
}

function extended(match: PIIMatch, text: string, start: number, meta: PIIMatch['meta']): PIIMatch {
  return {
    ...match,
    original: text,
    position: { start, end: start + text.length },
    meta: { ...match.meta, ...meta },
  };
}

function firstPerSpan(matches: PIIMatch[]): PIIMatch[] {
  const seen = new Set<string>();
  return matches.filter(({ type, position }) => {
    const key = `${position.start}-${position.end}-${type}`;
    return !seen.has(key) && seen.add(key);
  });
}
