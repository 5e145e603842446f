// Whoever is masked in one column must not stand beside it again: a team Yunlan of the firm Yunlan, and in turn 高峰 | 常青, 常青 | 高峰.
// Nor on a sheet whose cells have slipped under other headings, or behind the name of an account: "Lin Xiaozhou(小橘子)".
import { spansOverlap } from '#main/engine/text/span-index.ts';
import { isDictionaryWord, wordsOf } from '#main/entities/dictionary.ts';
import { isEnglishLabel, isNoValue } from '#main/entities/fields/field-values.ts';
import { isPlausibleShortName } from '#main/entities/people/surnames.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { REGIONS } from '#shared/entities/region-names.ts';
import { COUNTIES_LIKE_NAMES } from './counties.ts';
import { NAME_FIELDS, NOTHING } from './header-fields.ts';
import { isCoined } from './impossible-findings.ts';
import { type RecognitionChunk, rowOf, spanAround } from './recognition-chunks.ts';
import type { RecognitionSpan } from './recognition-text.ts';
import { tableMatch } from './table-match.ts';

const NAME_TYPES = ['name_cn', 'org_name'];
/** A longer text is a remark, and AI no name. */
const NAME = /^(?=.*(?:\p{Script=Han}{2}|\p{L}{3})).{2,8}$/u;
const HAN = /\p{Script=Han}/u;
const ONLY_HAN = /^\p{Script=Han}+$/u;
/** The 小橘子 of "Lin Xiaozhou(小橘子)" */
const IN_BRACKETS = /[^\s（(]\s*[（(]([^（）()]{2,30})[）)]\s*$/;
/** The Nina of 林晓舟（Nina）; but 林晓舟（Java） and 林晓舟（Intern） tell what he does. */
const FIRST_NAME =
  /^(?!(?:Java|Android|Python|Web|Test|Sales|Design|Product|Market|Intern|Lead|Manage|Boss|Owner|Remote|Backup|Senior|Junior|Driver|Team|Group|Absent|Paid|Resign|Part|Full|New|Left)[a-z]*$)[A-Z][a-z]{2,11}$/;
const LETTERS = /\p{L}{2}/u;
const LONGEST = 40;
const SHORTEST_LATIN = 4;

/** Lin  Xiaozhou and ☀lin xiaozhou are the same. */
const keyOf = (text: string): string =>
  ONLY_HAN.test(text)
    ? text
    : text
        .normalize('NFKC')
        .replace(/[^\p{L}\p{N}]/gu, '')
        .toLowerCase();

const isLongEnough = (text: string): boolean => HAN.test(text) || keyOf(text).length >= SHORTEST_LATIN;

/** 喻林舟 and 新砺岚, which no other text has by chance; but neither 高峰 nor 海州 nor 单店 */
function isOnlyName(type: string, text: string): boolean {
  if (!HAN.test(text) || REGIONS.has(text.replace(/[省市区县]$/, '')) || COUNTIES_LIKE_NAMES.has(text))
    return false;
  if (type === 'name_cn') return isPlausibleShortName(text) && !isDictionaryWord(text);
  return text.length > 2 && wordsOf(text).every(({ word }) => word.length === 1);
}

const EMPLOYER = /^\p{Script=Han}{2,8}$/u;
/** 苕禾广润, but not 水电费用 */
const isLongCoined = (name: string): boolean =>
  name.length > 3 && isCoined(wordsOf(name).map(({ word }) => word));

export class SameNames {
  /** People who fill a cell, in the run so far. */
  readonly #people = new Set<string>();
  /** Clients and suppliers: 星空 is a word as well, and the whole cell of another list means the firm. */
  readonly #firms = new Set<string>();
  /** What fills a cell under a heading of names, with its type. */
  readonly #listed = new Map<string, string>();
  /** Firms by which people are told apart: Lin Xiaozhou（三禾） */
  readonly #employers = new Set<string>();
  /** Firms that fill a cell, whatever stands over it. */
  readonly #coined = new Set<string>();

  /** Cells that `findings` leave readable, though what they hold is masked as a whole cell elsewhere. */
  missedIn({ spans }: RecognitionChunk, findings: readonly PIIMatch[]): PIIMatch[] {
    const found = new Set(findings.map(({ position }) => spanAround(spans, position)));
    const inRows = new Map<string, PIIMatch>();
    for (const match of findings) {
      const span = spanAround(spans, match.position);
      const name = match.original.trim();
      if (match.type === 'org_name' && EMPLOYER.test(name) && !REGIONS.has(name) && !span?.isGoods) {
        this.#employers.add(name);
        if (span?.value.trim() === name && isLongCoined(name)) this.#coined.add(name);
      }
      if (!span?.isUnderHeader || !NAME_TYPES.includes(match.type) || name !== span.value.trim()) continue;
      if (NAME.test(name)) inRows.set(`${rowOf(span.cellRef)}:${name}`, match);
      if (match.type === 'name_cn' && isPlausibleShortName(name)) this.#people.add(name);
      if (match.type === 'org_name' && span.field === '机构名称' && NAME.test(name)) this.#firms.add(name);
      if (NAME_FIELDS.includes(span.field) && isLongEnough(name)) this.#listed.set(keyOf(name), match.type);
    }
    return spans.flatMap((span): PIIMatch[] => {
      if (span.target !== 'value' || !span.isUnderHeader) return [];
      if (found.has(span)) return this.#inBrackets(span, findings);
      const original = span.value.trim();
      const type =
        inRows.get(`${rowOf(span.cellRef)}:${original}`)?.type ??
        (!span.field && this.#people.has(original) ? 'name_cn' : undefined) ??
        (!span.field && this.#firms.has(original) ? 'org_name' : undefined) ??
        (!span.isGoods && this.#coined.has(original) ? 'org_name' : undefined) ??
        this.#typeElsewhere(span, original);
      if (!type) return [];
      const start = span.start + span.value.indexOf(original);
      const position = { start, end: start + original.length };
      return [tableMatch(type, original, position)];
    });
  }

  #typeElsewhere({ field }: RecognitionSpan, text: string): string | undefined {
    const mayName = !field || field === NOTHING || NAME_FIELDS.includes(field);
    if (!mayName || text.length > LONGEST || !LETTERS.test(text)) return undefined;
    const type = this.#listed.get(keyOf(text));
    if (!type || isNoValue(text)) return undefined;
    if (type === 'name_cn' && !HAN.test(text) && (!field || field === '姓名')) return type;
    return (field === NOTHING || NAME_FIELDS.includes(field)) && isOnlyName(type, text) ? type : undefined;
  }

  /** Behind a name that was found */
  #inBrackets({ field, value, start }: RecognitionSpan, findings: readonly PIIMatch[]): PIIMatch[] {
    const inBrackets = NAME_FIELDS.includes(field) ? IN_BRACKETS.exec(value)?.[1] : undefined;
    const original = inBrackets?.trim() ?? '';
    const isFirstName = field === '姓名' && FIRST_NAME.test(original) && !isEnglishLabel(original);
    const listed = original && !isNoValue(original) ? this.#listed.get(keyOf(original)) : undefined;
    const employer = this.#employers.has(original) ? 'org_name' : undefined;
    const type = listed ?? employer ?? (isFirstName ? 'name_cn' : undefined);
    if (!type) return [];
    const from = start + value.lastIndexOf(original);
    const position = { start: from, end: from + original.length };
    const isFree = !findings.some((match) => spansOverlap(match.position, position));
    return isFree ? [tableMatch(type, original, position)] : [];
  }
}
