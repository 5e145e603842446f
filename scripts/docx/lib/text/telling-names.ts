// Styles, bookmarks and linked files are called after what they are for, 付款条款, or after somebody: perhaps an earlier client,
// whom no finding covers.
import { shortFormsOfFirm } from '#main/engine/names/known/firm-short-names.ts';
import { wordsOf } from '#main/entities/dictionary.ts';
import { matchSurname } from '#main/entities/people/surnames.ts';
import { mayNameSomebody } from '#main/tables/xlsx/sheet-names.ts';
import type { DocxMaskEntity } from '#shared/docx/masking-run.ts';
import { createLookup, findHits, type LiteralLookup } from '../literals/literal-lookup.ts';
import { searchText, sortEntities } from '../literals/masking-entities.ts';

export type TellingTest = (name: string) => boolean;

/** The dictionary cuts them to pieces, or takes their first character for a surname. */
const USUAL_WORDS = /[甲乙丙丁戊双各我对他]方|[发收来行]文|[主抄报]送|密级|[盖公印]章|[总单]价|文档/g;
/** 德恒, but not 账号 or 表内: two characters in a row that belong to no longer word. */
const UNKNOWN_WORD =
  /[^\s\d表内外上下第条款项章节页件份和与及的一二三四五六七八九十]{2}(?<![号名方款费单价额税期人员书证表位商收付章])/;
/** Of a contract or a person: 13812, 138-1234-5678, and the end of 2023沪01民初123号 or 锦绣路8号; but not 第3号. */
const NUMBER = /\d{5}|(?<!\d)\d{3}[-. ]\d{4}|(?!第)\p{Script=Han}\d+[号弄栋幢室]/u;
const USUAL_LATIN =
  /^(?:article|char|section|clause|chapter|part|party|buyer|seller|contract|agreement|annex|appendix|attachment|exhibit|schedule|table|figure|payment|price|amount|total|date|signature|title|name|address|number|no|document|page|text|start|end|list|item|terms?|definitions?|content|summary|notice|report|invoice)*[a-z]?$/i;

/** Whether a name tells of one of the entities, or of anybody else. */
export function tellingTest(entities: readonly DocxMaskEntity[]): TellingTest {
  let lookup: LiteralLookup | undefined;
  return (name) => {
    lookup ??= createLookup(sortEntities(entities.flatMap(formsOf)));
    const text = name.normalize('NFKC');
    return findHits(lookup, text).length > 0 || !isUsual(text);
  };
}

/** A style is seldom called after the full name of a firm. */
function formsOf(entity: DocxMaskEntity): DocxMaskEntity[] {
  const name = searchText(entity);
  const forms = entity.type === 'org_name' ? shortFormsOfFirm(name) : [];
  if (entity.type === 'name_cn') forms.push(name.slice(matchSurname(name, 'full')?.length ?? 0));
  return [name, ...forms].filter((text) => [...text].length >= 2).map((text) => ({ text }));
}

function isUsual(text: string): boolean {
  const rest = text.replace(USUAL_WORDS, ' ');
  const [chinese, others] = [/\p{Script=Han}+/gu, /[^\P{L}\p{Script=Han}]+/gu].map(
    (letters) => rest.match(letters) ?? [],
  );
  return (
    !NUMBER.test(text) &&
    !mayNameSomebody(rest) &&
    !chinese.some((run) => UNKNOWN_WORD.test(looseCharacters(run))) &&
    others.every((run) => USUAL_LATIN.test(run))
  );
}

const looseCharacters = (text: string): string =>
  wordsOf(text)
    .map(({ word }) => (word.length > 1 ? ' ' : word))
    .join('');
