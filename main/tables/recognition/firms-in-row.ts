// Under 公司 stands 青禾, and beside it "在青禾工作是怎样的体验". Or it has the address www.kelvora.cn, and makes the "Kelvora T1".
// Elsewhere such a word may be any, but in this row it is the firm's name.
import { spanContains, spansOverlap } from '#main/engine/text/span-index.ts';
import { isDictionaryWord, wordsOf } from '#main/entities/dictionary.ts';
import { WELL_KNOWN_ORG_NAMES } from '#main/entities/organisations/org-lists.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { REGIONS } from '#shared/entities/region-names.ts';
import { groupBy } from '#shared/group-by.ts';
import { type RecognitionChunk, rowOf, spanAround } from './recognition-chunks.ts';
import type { RecognitionSpan } from './recognition-text.ts';
import { tableMatch } from './table-match.ts';

const REACH = 4;
const SHORT_NAME = /^\p{Script=Han}{2,6}$/u;
/** kelvora of https://www.kelvora.com.cn/about and of info@kelvora.tech */
const DOMAIN = /(?:^|\/\/|@|\.)([a-z][a-z\d-]{3,30})\.(?:com|cn|net|org|tech|ai|io|co|cc|top|hk|tw)\b/i;
/** kelvora-ai, kelvorarobotics */
const FIELD_BEHIND =
  /-?(?:robot(?:ic)?s?|tech(?:nology)?|ai|group|global|china|inc|corp|official|intl|labs?|bio|med|pharma|energy|auto|soft|cloud|data|games?|shop|store|cn|hk)$/i;
const LATIN_WORD = /(?<![A-Za-z\d])[A-Z][A-Za-z]{3,30}(?![A-Za-z])/g;
/** 湖畔3041 beside 17-湖畔3041, of which the engine finds the first half */
const NUMBERED_SHOP = /^\p{Script=Han}{2,6}\d{2,5}$/u;
/** An address in more rows is that of a mail service or a market. */
const MOST_ROWS = 2;

const NUMERALS = '零一二三四五六七八九';
/** 3公里 for the firm 三公里, 2平米 for 两平米 */
function withDigit(name: string): string[] {
  const digit = name.startsWith('两') ? 2 : NUMERALS.indexOf(name.charAt(0));
  return digit > 0 && name.length > 2 ? [name, digit + name.slice(1)] : [name];
}

const isWhole = ({ original }: PIIMatch, { value }: RecognitionSpan) => original.trim() === value.trim();

const isNameOnly = (text: string) =>
  SHORT_NAME.test(text) &&
  (WELL_KNOWN_ORG_NAMES.has(text) || !isDictionaryWord(text)) &&
  !REGIONS.has(text.replace(/[省市区县]$/, ''));

/** 皇冠双面胶 and 皇冠7972G beside the supplier 皇冠, which is a word as well; but not 光明正大 beside 光明 */
const beginsWithMaker = (text: string, name: string): boolean =>
  SHORT_NAME.test(name) &&
  isDictionaryWord(name) &&
  text.length > name.length &&
  text.startsWith(name) &&
  wordsOf(text.slice(0, name.length + REACH))[0].word === name;

/** 橙汁（日日） and 橙汁【日日】 beside the supplier 日日 */
const inBrackets = (text: string, name: string): { text: string; at: number }[] =>
  ['（）', '()', '【】', '[]'].flatMap(([open, close]) => {
    const at = text.indexOf(open + name + close);
    return at < 0 ? [] : [{ text: name, at: at + 1 }];
  });

/** What `findings` leave readable. */
export function firmsNamedInRow({ spans }: RecognitionChunk, findings: readonly PIIMatch[]): PIIMatch[] {
  const names = new Map<string, Set<string>>();
  const rowsOfDomain = new Map<string, Set<string>>();
  const makers = new Map<string, Set<string>>();
  const add = (to: Map<string, Set<string>>, key: string, value: string) =>
    to.set(key, (to.get(key) ?? new Set<string>()).add(value));
  for (const match of findings) {
    const span = spanAround(spans, match.position);
    if (span?.target !== 'value' || !span.isUnderHeader) continue;
    const row = rowOf(span.cellRef);
    const domain = ['website_url', 'email'].includes(match.type) && DOMAIN.exec(match.original)?.[1];
    if (domain) add(rowsOfDomain, domain.toLowerCase(), row);
    else if (match.type === 'org_name' && isWhole(match, span) && NUMBERED_SHOP.test(match.original.trim()))
      add(names, row, match.original.trim());
    else if (match.type === 'org_name' && isWhole(match, span) && isNameOnly(match.original.trim()))
      for (const name of withDigit(match.original.trim())) add(names, row, name);
    else if (match.type === 'org_name' && isWhole(match, span) && span.field === '机构名称')
      add(makers, row, match.original.trim());
  }
  for (const [domain, rows] of rowsOfDomain)
    if (rows.size <= MOST_ROWS) for (const row of rows) add(names, row, domain);
  if (names.size === 0 && makers.size === 0) return [];
  const bySpan = groupBy(findings, ({ position }) => spanAround(spans, position));
  return spans.flatMap((span) => {
    const row = rowOf(span.cellRef);
    const [inRow, ofMakers] = [names.get(row), makers.get(row)];
    if (span.target !== 'value' || !(inRow || ofMakers)) return [];
    const places = placesOf([...(inRow ?? [])], span.value);
    const maker = [...(ofMakers ?? [])].find((name) => beginsWithMaker(span.value, name));
    if (maker) places.push({ text: maker, at: 0 });
    for (const name of ofMakers ?? []) places.push(...inBrackets(span.value, name));
    const taken = bySpan.get(span) ?? [];
    return places.flatMap(({ text: original, at }): PIIMatch[] => {
      const position = { start: span.start + at, end: span.start + at + original.length };
      const isFree = !taken.some(
        (match) =>
          spansOverlap(match.position, position) &&
          !(
            NUMBERED_SHOP.test(original) &&
            match.original !== original &&
            spanContains(position, match.position)
          ),
      );
      // What the row shows to be a firm is none of its products.
      const meta = { occurrenceCompletion: true };
      return isFree ? [tableMatch('org_name', original, position, meta)] : [];
    });
  });
}

function placesOf(names: readonly string[], value: string): { text: string; at: number }[] {
  const domains = names.filter((name) => /^[a-z]/.test(name));
  const isDomain = (word: string) =>
    domains.some((domain) => [domain, domain.replace(FIELD_BEHIND, '')].includes(word.toLowerCase()));
  const latin = domains.length > 0 ? [...value.matchAll(LATIN_WORD)].filter(([word]) => isDomain(word)) : [];
  const places = latin.map(({ 0: text, index }) => ({ text, at: index }));
  for (const text of names) {
    if (domains.includes(text)) continue;
    for (let at = value.indexOf(text); at >= 0; at = value.indexOf(text, at + text.length))
      places.push({ text, at });
  }
  return places;
}
