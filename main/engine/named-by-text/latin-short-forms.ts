// English passages name a company or a person in full once, and call them Sainuo or Annette from then on.
import { findPatternMatches } from '#main/entities/literal-finder.ts';
import { latinNameEnd } from '#main/entities/people/transliterated-names.ts';
import { cutsLatinWord } from '#main/entities/word-matching.ts';
import type { PIIMatch, TextSpan } from '#shared/entities/pii-match.ts';
import { SpanIndex } from '../text/span-index.ts';
import { orgMatch } from './named-organisations.ts';
import { nameMatch } from './named-people.ts';
import { shortFormOf } from './org-short-forms.ts';

const CONFIDENCE = { company: 0.88, person: 0.86 };
const SHORTEST = 4;

// Kessler & Brandt + GmbH, TechBridge + Holdings (BVI) Ltd.
const LEGAL_ENDING =
  /(?:[ ,]+(?:Co\.?|Company|Ltd\.?|Limited|Pte\.?|LLC|LLP|GmbH|AG|Inc\.?|Corporation|Corp\.?|PLC|S\.A\.|B\.V\.|Holdings?|Group|\([A-Za-z ]{2,20}\)))+$/i;
/** Places and trades stand in the names of many companies and tell nobody apart. */
const COMMON =
  /^(?:China|Beijing|Shanghai|Shenzhen|Guangzhou|Hangzhou|Qingdao|Suzhou|Ningbo|Xiamen|Chengdu|Tianjin|Nanjing|Wuhan|Dalian|Shenyang|Harbin|Jinan|Zhengzhou|Changsha|Fuzhou|Kunming|Hefei|Wuxi|Nantong|Dongguan|Foshan|Zhuhai|Wenzhou|Yantai|Hong|Kong|Taiwan|Singapore|Asia|Pacific|Europe|America|National|International|United|General|First|Global|Bank|Capital|Investments?|Trading|Technology|Industrial|North|South|East|West|Great|Golden|Royal|Managing|Director|Party)$/i;

/** Each short form that nothing else in the text can mean: a word that also stands there in small letters is none. */
export function findLatinShortForms(text: string, matches: readonly PIIMatch[]): PIIMatch[] {
  const companies = new Set<string>();
  const people = new Set<string>();
  const taken = new SpanIndex<PIIMatch>();
  for (const match of matches) {
    taken.add(match.position, match);
    if (!/^[A-Z][\w&.,'’()\- ]+$/.test(match.original)) continue;
    if (match.type === 'name_cn') {
      for (const word of ownWords(match.original)) for (const form of inBothCases(word)) people.add(form);
    }
    if (match.type !== 'org_name' || !LEGAL_ENDING.test(match.original)) continue;
    const stem = match.original.replace(LEGAL_ENDING, '');
    for (const name of [stem, ...ownWords(stem).slice(0, 1)]) {
      for (const form of inBothCases(name)) companies.add(form);
    }
  }
  const candidates = [...new Set([...companies, ...people])].filter((form) => form.length >= SHORTEST);
  const inSmall = findPatternMatches(
    text,
    candidates.map((form) => form.toLowerCase()),
  );
  // sainuo-bio.com is no ordinary word.
  const isWord = ({ start, end }: TextSpan) => !/[\w@.-]/.test(text.charAt(start - 1) + text.charAt(end));
  const forms = candidates
    .filter((form) => !inSmall.get(form.toLowerCase())!.some(isWord))
    .sort((a, b) => b.length - a.length);
  const places = findPatternMatches(text, forms);
  return forms.flatMap((form) =>
    places.get(form)!.flatMap((place) => {
      if (cutsLatinWord(text, place) || taken.overlaps(place)) return [];
      const isCompany = companies.has(form);
      const whole = { start: place.start, end: latinNameEnd(text, place) };
      const span = isCompany || taken.overlaps(whole) ? place : whole;
      const match = isCompany
        ? orgMatch(text, span, CONFIDENCE.company, shortFormOf(form))
        : nameMatch(text, span, CONFIDENCE.person, 'given_name');
      taken.add(span, match);
      return [match];
    }),
  );
}

/** A heading or a contract's first lines have them in capitals, the sentences don't. */
function inBothCases(name: string): string[] {
  const capitalised = name.replace(/[A-Za-z]+/g, (word) => word.charAt(0) + word.slice(1).toLowerCase());
  return [name, name.toUpperCase(), ...(name === name.toUpperCase() ? [capitalised] : [])];
}

function ownWords(name: string): string[] {
  return name.split(/[ ,&.]+/).filter((word) => /^[A-Z][A-Za-z]/.test(word) && !COMMON.test(word));
}
