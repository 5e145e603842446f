// Short forms of organisations that the text uses without defining them.

import { BEGINS_WITH_REGION, TRADES_ONLY } from '#main/engine/names/bounds/org-name-start.ts';
import { orgMatch, shortFormOf } from '#main/engine/names/matches.ts';
import { SpanIndex } from '#main/engine/text/span-index.ts';
import { isDictionaryWord, wordsOf } from '#main/entities/dictionary.ts';
import type { PIIMatch, TextSpan } from '#shared/entities/pii-match.ts';
import { findPatternMatches } from '#shared/literal-finder.ts';

const LEGAL_ENDING =
  /(?:有限责任公司|股份有限公司|集团有限公司|有限公司|集团公司|公司|[（(](?:有限|普通|特殊普通)合伙[）)])$/;
const PLACE = /^(?:[\u4e00-\u9fa5]{2,8}?[省市县区州旗])+/;
const LONGEST_START = 6;
const ACRONYM = 4;

/** 小石榴公司 and 筑城配送 for companies whose names the text spells out. */
export function findOtherShortForms(text: string, matches: readonly PIIMatch[]): PIIMatch[] {
  const brands = new Map<string, string[]>();
  for (const name of new Set(
    matches.filter(({ type }) => type === 'org_name').map(({ original }) => original),
  )) {
    for (const core of coresOf(name))
      brands.set(core.slice(0, 2), [...(brands.get(core.slice(0, 2)) ?? []), core]);
  }
  if (brands.size === 0) return [];
  const known = new SpanIndex<PIIMatch>();
  for (const match of matches) known.add(match.position, match);
  const forms = new Map<string, { seen: number; free: TextSpan[] }>();
  for (const [brand, places] of findPatternMatches(text, [...brands.keys()])) {
    for (const { start } of places) {
      const { end, isSure } = brands
        .get(brand)!
        .map((core) => readShortForm(text, start, core))
        .reduce((best, other) => (other.end > best.end ? other : best));
      const form = text.slice(start, end);
      if (end <= start || TRADES_ONLY.test(form.replace(/公司$/, ''))) continue;
      const places = forms.get(form) ?? { seen: isSure ? 1 : 0, free: [] };
      const holder = known.firstContaining({ start, end });
      if (!holder) places.free.push({ start, end });
      if (!holder || holder.original === form) places.seen += 1;
      forms.set(form, places);
    }
  }
  const taken = new SpanIndex();
  const found: PIIMatch[] = [];
  // 石榴公司 is part of 小石榴公司.
  for (const [form, { seen, free }] of [...forms].sort(([a], [b]) => b.length - a.length)) {
    // Four characters may come together by chance once, but 红珊瑚 is a company where the text also has 红珊瑚资本.
    const isBrand = () =>
      form.length > 2 &&
      found.some(({ original }) => original.length > form.length && original.startsWith(form));
    if (seen < 2 && !isBrand()) continue;
    for (const span of free.filter((place) => !taken.overlaps(place))) {
      taken.add(span, span);
      found.push(orgMatch(text, span, 0.88, shortFormOf(form)));
    }
  }
  return found;
}

/** What may be the brand and the trades of a company: its name without its place and legal form. */
function coresOf(name: string): string[] {
  if (!LEGAL_ENDING.test(name) || !/^[\u4e00-\u9fa5（）()]+$/.test(name)) return [];
  const core = name
    .replace(LEGAL_ENDING, '')
    .replace(PLACE, '')
    .replace(/[（(].*?[）)]/g, '');
  const starts = wordsOf(core.slice(0, LONGEST_START + 2)).map(({ index }) => index);
  return starts
    .filter((start) => start <= LONGEST_START && core.length - start >= ACRONYM)
    .map((start) => core.slice(start));
}

interface ShortForm {
  end: number;
  /** One sighting is enough. */
  isSure: boolean;
}

function readShortForm(text: string, start: number, core: string): ShortForm {
  let shared = 2;
  while (shared < core.length && text[start + shared] === core[shared]) shared += 1;
  if (text.startsWith('公司', start + shared)) return { end: start + shared + 2, isSure: true };
  // 墨竹生物 for 墨竹生物科技有限公司, 海南椰风寨 for 海南椰风寨酒店有限公司
  const hasRegion = /^中国|^中华/.test(core) || BEGINS_WITH_REGION.test(core);
  if (shared >= (hasRegion ? ACRONYM + 1 : ACRONYM)) return { end: start + shared, isSure: true };
  // 萤火虫科技 for 萤火虫智能科技有限公司
  const trade = text.slice(start + shared, start + shared + 2);
  if (shared === 3 && TRADES_ONLY.test(trade)) return { end: start + shared + 2, isSure: true };
  const isBrand = shared === 3 && TRADES_ONLY.test(core.slice(shared).replace(/合伙企业$/, ''));
  if (isBrand) return { end: start + shared, isSure: !isDictionaryWord(core.slice(0, shared)) };
  let from = 1;
  const isAcronym = [...text.slice(start + 2, start + ACRONYM)].every(
    (character) => (from = core.indexOf(character, from + 1)) > 0,
  );
  const isWhole = isAcronym && text.length >= start + ACRONYM;
  return { end: isWhole ? start + ACRONYM : start, isSure: false };
}
