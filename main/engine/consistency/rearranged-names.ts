// 远山云禾 and 云禾远山青州一期, beside 青州远山云禾: people put the words of an estate or a project in any order and leave some out. One of
// them is its own, which no other text has, so that any two of them that stand together mean it.

import { wordsOf } from '#main/entities/dictionary.ts';
import { findPatternMatches } from '#main/entities/literal-finder.ts';
import { orgPropagationContext } from '#main/entities/organisations/org-surface-tiers.ts';
import { cutsLatinWord } from '#main/entities/word-matching.ts';
import { hasOrgSuffix } from '#shared/entities/org-suffix.ts';
import type { PIIMatch, TextSpan } from '#shared/entities/pii-match.ts';
import { REGION_NAMES } from '#shared/entities/region-names.ts';
import { orgMatch } from '../named-by-text/named-organisations.ts';
import { TRADES_ONLY } from '../named-by-text/org-name-start.ts';
import { shortFormOf } from '../named-by-text/org-short-forms.ts';
import { placesOf } from '../text/span-index.ts';
import { isFunctionWord } from '../validators/name-span.ts';
import { isProgram, TECHNICAL_TERMS } from '../validators/org-noise.ts';
import { NAME_NOISE } from '../validators/person-name.ts';

const WHOLE_NAME = /^[\u4e00-\u9fa5]{6,14}$/;
const FEWEST_PARTS = 3;
const SHORTEST = 4;
const CONFIDENCE = 0.88;

interface NameParts {
  all: readonly string[];
  /** Characters that together make no word of the language: 云禾 */
  own: ReadonlySet<string>;
}

function partsOf(name: string): NameParts | undefined {
  const own = new Set<string>();
  const all: string[] = [];
  let single = '';
  const closeSingle = () => {
    if (single.length > 1) own.add(single);
    if (single) all.push(single);
    single = '';
  };
  for (const { word } of wordsOf(name)) {
    if (word.length === 1 && isFunctionWord(word, 0)) return undefined;
    if (word.length === 1) single += word;
    else {
      closeSingle();
      all.push(word);
    }
  }
  closeSingle();
  const isPart = (part: string) => part.length > 1 && !TRADES_ONLY.test(part);
  const parts = all.filter(isPart);
  const isOfPlace = parts.some((part) => REGION_NAMES.includes(part));
  return isOfPlace && own.size > 0 && parts.length >= FEWEST_PARTS ? { all: parts, own } : undefined;
}

/** Where parts of the name follow each other, its own word among them. */
function runsOf({ all, own }: NameParts, places: ReadonlyMap<string, TextSpan[]>): TextSpan[] {
  const placed = all
    .flatMap((part) => (places.get(part) ?? []).map((span) => ({ ...span, part })))
    .sort((a, b) => a.start - b.start);
  const runs: (TextSpan & { parts: string[] })[] = [];
  for (const { start, end, part } of placed) {
    const last = runs.at(-1);
    if (last?.end === start) {
      last.end = end;
      last.parts.push(part);
    } else runs.push({ start, end, parts: [part] });
  }
  return runs.filter(
    ({ start, end, parts }) =>
      end - start >= SHORTEST && new Set(parts).size > 1 && parts.some((part) => own.has(part)),
  );
}

/** NORVA官网 and NORVA客服: what two firms have in front is the name of one. */
const LATIN_HEAD = /^[A-Z][A-Za-z]{3,11}(?=[\u4e00-\u9fa5]{2})/;

function latinBrands(names: ReadonlySet<string>): string[] {
  const heads = [...names].flatMap((name) => LATIN_HEAD.exec(name)?.[0] ?? []);
  return [...new Set(heads)].filter(
    (head) =>
      heads.indexOf(head) !== heads.lastIndexOf(head) &&
      !isProgram(head) &&
      !TECHNICAL_TERMS.has(head) &&
      !NAME_NOISE.has(head),
  );
}

export function findRearrangedNames(text: string, matches: readonly PIIMatch[]): PIIMatch[] {
  const names = new Set(matches.flatMap(({ type, original }) => (type === 'org_name' ? original : [])));
  const made = [...names].flatMap((name) => {
    const parts = WHOLE_NAME.test(name) && !hasOrgSuffix(name) ? partsOf(name) : undefined;
    return parts ? { name, parts } : [];
  });
  const brands = latinBrands(names);
  if (made.length + brands.length === 0) return [];
  const places = findPatternMatches(text, [
    ...new Set([...made.flatMap(({ parts }) => parts.all), ...brands]),
  ]);
  const taken = placesOf(matches);
  const isMeantHere = orgPropagationContext(text);
  const found: PIIMatch[] = [];
  const add = (span: TextSpan, name: string) => {
    if (taken.overlaps(span) || !isMeantHere(span.start, span.end)) return;
    taken.add(span, span);
    found.push(orgMatch(text, span, CONFIDENCE, shortFormOf(name)));
  };
  for (const { name, parts } of made) for (const span of runsOf(parts, places)) add(span, name);
  for (const brand of brands)
    for (const span of places.get(brand)!) if (!cutsLatinWord(text, span)) add(span, brand);
  return found;
}
