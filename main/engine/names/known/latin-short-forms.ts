// English passages name a company or a person in full once, and call them Sainuo or Annette from then on.

import { SpanIndex, spanContains } from '#main/engine/text/span-index.ts';
import { SOFTWARE } from '#main/engine/validators/org-noise.ts';
import { isSureFinding } from '#main/entities/matches/sure-finding.ts';
import { meaningAt } from '#main/entities/people/person-places.ts';
import { latinNameEnd } from '#main/entities/people/transliterated-names.ts';
import { cutsLatinWord, words } from '#main/entities/word-matching.ts';
import type { PIIMatch, TextSpan } from '#shared/entities/pii-match.ts';
import { findPatternMatches } from '#shared/literal-finder.ts';
import { asIntroduced, definedFormOf, isModelMatch, nameMatch, orgMatch, shortFormOf } from '../matches.ts';
import { findDefinedParties, INITIALS } from '../stated/latin-definitions.ts';

const CONFIDENCE = { company: 0.88, person: 0.86 };
const SHORTEST = 4;
/** Amy, where the text calls her nothing else */
const SHORTEST_CALLED = 3;

// Kessler & Brandt + GmbH, TechBridge + Holdings (BVI) Ltd.
export const LEGAL_ENDING =
  /(?:[ ,]+(?:Co\.?|Company|Ltd\.?|Limited|Pte\.?|LLC|LLP|GmbH|AG|Inc\.?|Corporation|Corp\.?|PLC|S\.A\.|B\.V\.|Holdings?|Group|\([A-Za-z ]{2,20}\)))+$/i;
/** Places and trades stand in the names of many companies and tell nobody apart. */
const COMMON =
  /^(?:China|Beijing|Shanghai|Shenzhen|Guangzhou|Hangzhou|Qingdao|Suzhou|Ningbo|Xiamen|Chengdu|Tianjin|Nanjing|Wuhan|Dalian|Shenyang|Harbin|Jinan|Zhengzhou|Changsha|Fuzhou|Kunming|Hefei|Wuxi|Nantong|Dongguan|Foshan|Zhuhai|Wenzhou|Yantai|Hong|Kong|Taiwan|Singapore|Asia|Pacific|Europe|America|National|International|United|General|First|Global|Bank|Capital|Investments?|Trading|Technology|Industrial|North|South|East|West|Great|Golden|Royal|Managing|Director|Party)$/i;

/** Names of some people that texts hold as words, too: May 2023, Mark 一下, Spring 框架 */
const ALSO_WORDS: ReadonlySet<string> = new Set(
  words(`
    may will mark spring summer autumn april june july august rose grace hope faith joy bill frank grant jack art chase crystal amber ruby
    ivy lily daisy iris olive rich pat sue drew max min page chip dean king prince victor sky sunny lucky angel penny pearl ray rob nick
    case price young long stone brown green black white gray gold silver wood field bush rice cook baker carter hunter mason parker taylor
    apple cookie candy cherry coco star moon sun snow rain leaf lotus swift java admin user guest test demo root null name total sum
    van von der den the and for not yes app web key tag ann day bob
  `),
);
/** 与May签订, 由Mark负责, but not 在 Spring 框架里 */
const LEADS_TO_PERSON = /[与和跟向由给被把让找叫@] ?$/;
/** May和Kevin, Baker已付款 */
const BEHIND_PERSON = /^ ?[和与跟、已未曾均也]/;

/** Whether a name that is a word as well means somebody here. Only Chinese words around it can tell, if the text has the word. */
function isPersonHere(text: string, { start, end }: TextSpan, hasWord: boolean): boolean {
  const before = text.slice(Math.max(0, start - 3), start);
  const behind = text.slice(end, end + 2);
  if (/^ ?\d/.test(behind)) return false;
  if (/[A-Za-z],? $/.test(before) || /^ [A-Za-z]/.test(behind)) return !hasWord;
  if (LEADS_TO_PERSON.test(before) || BEHIND_PERSON.test(behind)) return true;
  return meaningAt(text, { start, end: behind.startsWith(' ') ? end + 1 : end }) === 'person';
}

/** you may say: among English words, small letters show a word. In molly 和 Kevin they are only typed in haste. */
function isAmongEnglishWords(text: string, { start, end }: TextSpan): boolean {
  return (
    /[A-Za-z],? $/.test(text.slice(Math.max(0, start - 3), start)) ||
    /^,? [a-z]/.test(text.slice(end, end + 3))
  );
}

/** 和molly讨论, though the text also says molly will come */
const isAmongChineseWords = (text: string, { start, end }: TextSpan): boolean =>
  /\p{Script=Han}/u.test(text.charAt(start - 1)) && /\p{Script=Han}/u.test(text.charAt(end));

const isGuess = (match: PIIMatch): boolean => isModelMatch(match) && !isSureFinding(match);

/** Each short form that nothing else can mean at its place: what also stands in small letters is mostly a word. */
export function findLatinShortForms(text: string, matches: readonly PIIMatch[]): PIIMatch[] {
  const companies = new Set<string>();
  const people = new Set<string>();
  /** What the text itself calls a company: that it has the word in small letters too says nothing against it. */
  const defined = new Map<string, string>();
  const parties = new Map(findDefinedParties(text).map(({ end, shortForms }) => [end, shortForms]));
  const taken = new SpanIndex<PIIMatch>();
  for (const match of matches) {
    const { type, original, position } = match;
    taken.add(position, match);
    // Of Java Puzzlers, which the model only guesses, no other form is looked for.
    if (isGuess(match)) continue;
    const shortForms = type === 'org_name' ? (parties.get(position.end) ?? []) : [];
    // A sentence that begins with It speaks of no firm called IT.
    for (const form of shortForms.flatMap((form) => (INITIALS.test(form) ? form : inBothCases(form))))
      defined.set(form, original);
    if (type === 'name_cn' && CALLED.test(original) && !SOFTWARE.has(capitalised(original))) {
      for (const form of inBothCases(capitalised(original))) people.add(form);
    }
    if (!/^[A-Z][\w&.,'’()\- ]+$/.test(original)) continue;
    if (type === 'name_cn' && !CALLED.test(original)) {
      for (const word of ownWords(original).filter(({ length }) => length >= SHORTEST))
        for (const form of inBothCases(word)) people.add(form);
    }
    if (type !== 'org_name' || !LEGAL_ENDING.test(original)) continue;
    const stem = original.replace(LEGAL_ENDING, '');
    for (const name of [stem, ...ownWords(stem).slice(0, 1)].filter(({ length }) => length >= SHORTEST)) {
      for (const form of inBothCases(name)) companies.add(form);
    }
  }
  for (const form of defined.keys()) companies.add(form);
  const candidates = [...new Set([...companies, ...people])];
  const inSmall = findPatternMatches(
    text,
    candidates.map((form) => form.toLowerCase()),
  );
  const isNameAlone = (form: string) => !companies.has(form) && !ALSO_WORDS.has(form.toLowerCase());
  // sainuo-bio.com is no ordinary word.
  const standsAlone = ({ start, end }: TextSpan) =>
    !/[\w@.-]/.test(text.charAt(start - 1) + text.charAt(end));
  const smallPlaces = (form: string) => inSmall.get(form.toLowerCase())!.filter(standsAlone);
  const asWords = new Set(
    candidates.filter((form) =>
      smallPlaces(form).some((place) => !isNameAlone(form) || isAmongEnglishWords(text, place)),
    ),
  );
  const forms = candidates
    .filter((form) => defined.has(form) || !companies.has(form) || !asWords.has(form))
    .sort((a, b) => b.length - a.length);
  const places = findPatternMatches(text, forms);
  const found = forms.flatMap((form) =>
    places.get(form)!.flatMap((place) => {
      // What the model only guesses there may be dropped, and the name with it.
      const isInPlace = (other: PIIMatch) =>
        !defined.has(form) || !isGuess(other) || !spanContains(place, other.position);
      if (cutsLatinWord(text, place) || taken.firstOverlapping(place, isInPlace)) return [];
      const isCompany = companies.has(form);
      const hasWord = asWords.has(form);
      const mayBeWord = !isCompany && (hasWord || !isNameAlone(form));
      if (mayBeWord && !isPersonHere(text, place, hasWord)) return [];
      const whole = { start: place.start, end: latinNameEnd(text, place) };
      const span = isCompany || taken.overlaps(whole) ? place : whole;
      const match = isCompany
        ? orgMatch(
            text,
            span,
            CONFIDENCE.company,
            defined.has(form) ? definedFormOf(defined.get(form)!) : shortFormOf(form),
          )
        : nameMatch(text, span, CONFIDENCE.person, 'given_name');
      taken.add(span, match);
      return [match];
    }),
  );
  const typedInHaste = forms.filter(isNameAlone).flatMap((form) =>
    smallPlaces(form).flatMap((place) => {
      if (taken.overlaps(place) || (asWords.has(form) && !isAmongChineseWords(text, place))) return [];
      const match = asIntroduced(nameMatch(text, place, CONFIDENCE.person, 'given_name'));
      taken.add(place, match);
      return [match];
    }),
  );
  return [...found, ...typedInHaste];
}

/** Molly, kevin */
const CALLED = new RegExp(`^[A-Za-z][a-z]{${SHORTEST_CALLED - 1},20}$`);

const capitalised = (name: string) => name.charAt(0).toUpperCase() + name.slice(1);

/** A heading or a contract's first lines have them in capitals, the sentences don't. */
export function inBothCases(name: string): string[] {
  const inWords = name.replace(/[A-Za-z]+/g, (word) => word.charAt(0) + word.slice(1).toLowerCase());
  return [name, name.toUpperCase(), ...(name === name.toUpperCase() ? [inWords] : [])];
}

export function ownWords(name: string): string[] {
  return name.split(/[ ,&.]+/).filter((word) => /^[A-Z][A-Za-z]/.test(word) && !COMMON.test(word));
}
