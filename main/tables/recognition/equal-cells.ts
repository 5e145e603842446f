// The name model reads each cell beside others. Of 国际业务中心 in a column of departments it sees a firm in one row, half of
// one in the next, and none in most. Equal cells of a column hold the same, and all of them together say what.
import { isEnglishGivenName } from '#main/engine/names/stated/latin-people.ts';
import { spansOverlap } from '#main/engine/text/span-index.ts';
import { isDictionaryWord, wordsOf } from '#main/entities/dictionary.ts';
import { isInCapitals } from '#main/entities/fields/field-values.ts';
import { WELL_KNOWN_ORG_NAMES } from '#main/entities/organisations/org-lists.ts';
import { isPinyinName } from '#main/entities/people/pinyin.ts';
import { isPlausibleShortName, matchSurname } from '#main/entities/people/surnames.ts';
import { hasOrgSuffix } from '#shared/entities/org-suffix.ts';
import type { PIIMatch, TextSpan } from '#shared/entities/pii-match.ts';
import { groupBy } from '#shared/group-by.ts';
import { isWantedByUser } from '#shared/user-rules/forced-finding.ts';
import { isShopName } from './goods-columns.ts';
import { NAME_FIELDS } from './header-fields.ts';
import { isCoined } from './impossible-findings.ts';
import { hasOtherSurname } from './other-surnames.ts';
import { columnOf, type RecognitionChunk, rowOf, spanAround } from './recognition-chunks.ts';
import type { RecognitionSpan } from './recognition-text.ts';
import { tableMatch } from './table-match.ts';

const NAMES = ['name_cn', 'org_name'];
const FEWEST_CELLS = 3;
/** What fewer cells show is a mistake, and what more show holds for all. */
const FEW = 1 / 3;
const MOST = 2 / 3;
/** 常温 in each row of a stock list: so many cells for each different text make a column one of kinds. */
const CELLS_PER_KIND = 6;
const FEWEST_OF_KINDS = 12;
/** 高峰 and 常青 in turn are two people, though each is a word. */
const MOST_IN_TURN = 12;
/** 免费停车 beside the names of so many hotels is no firm's own, where so many cells come on each different text. */
const FEWEST_BESIDE = 4;
const CELLS_PER_LABEL = 2;
const FEWEST_GOODS = 3;
const LONGEST_CELL = 200;
/** So many different texts are held against each other. */
const MAX_TEXTS = 50_000;
const LETTERS = /\p{L}{2}/u;
const HAN = /\p{Script=Han}/u;

/** At its offsets in the text of a cell. */
interface Name extends TextSpan {
  type: string;
  cells: number;
}

interface CellText {
  cells: number;
  /** Some of the people and firms in its rows. */
  beside: Set<string>;
  names: Map<string, Name>;
  /** It is a place as a whole: 海州医院 among addresses. */
  isPlace: boolean;
}

interface Column {
  cells: number;
  texts: Map<string, CellText>;
  /** It names somebody who is called like no word. */
  hasNames: boolean;
  /** It names a firm that is called like no words. */
  hasCoined: boolean;
  /** The texts that go on behind a name. */
  beginnings: Map<string, Set<string>>;
}

export class EqualCells {
  readonly #columns = new Map<string, Column>();
  readonly #learnt = new Set<string>();
  /** Who stands in a column of names: 高峰 beside them is the same person. */
  readonly #named = new Set<string>();
  #texts = 0;

  /** What stands in equal cells becomes alike, as far as the chunks until here show. */
  settled(chunk: RecognitionChunk, findings: readonly PIIMatch[]): PIIMatch[] {
    const bySpan = groupBy(findings, ({ position }) => spanAround(chunk.spans, position));
    const asked = new Set(chunk.spans.filter(isText));
    const first = `${chunk.sheetId}:${chunk.spans[0]?.cellRef}:${chunk.spans[0]?.target}`;
    // The run comes by twice.
    if (!this.#learnt.has(first)) {
      this.#learnt.add(first);
      const ofRows = new Map<string, string>();
      for (const { field, isUnderHeader, cellRef, value } of asked)
        if (isUnderHeader && NAME_FIELDS.includes(field)) ofRows.set(rowOf(cellRef), value);
      for (const span of asked)
        this.#learn(chunk, span, bySpan.get(span) ?? [], ofRows.get(rowOf(span.cellRef)));
    }
    return [...new Set([...bySpan.keys(), ...asked])].flatMap((span) => {
      const own = bySpan.get(span) ?? [];
      if (!span || !asked.has(span)) return own;
      const column = this.#columns.get(columnKey(chunk, span));
      const equal = column?.texts.get(span.value);
      if (!column || !equal || equal.names.size === 0) return own;
      const names = span.isGoods ? own.filter((match) => !isBrand(column, span, match)) : own;
      if (equal.cells < FEWEST_CELLS) return names;
      if (this.#named.has(span.value.trim())) return asInMost(span, names, equal);
      return isKind(column, span) || isOutcome(span, equal) || isLabelOfMany(column, span, equal)
        ? names.filter((match) => !isName(match))
        : asInMost(span, names, equal);
    });
  }

  #learn(
    chunk: RecognitionChunk,
    span: RecognitionSpan,
    findings: readonly PIIMatch[],
    beside: string | undefined,
  ): void {
    const key = columnKey(chunk, span);
    const column = this.#columns.get(key) ?? {
      cells: 0,
      texts: new Map(),
      hasNames: false,
      hasCoined: false,
      beginnings: new Map(),
    };
    this.#columns.set(key, column);
    column.cells += 1;
    let equal = column.texts.get(span.value);
    if (!equal) {
      if (this.#texts >= MAX_TEXTS) return;
      this.#texts += 1;
      equal = { cells: 0, beside: new Set(), names: new Map(), isPlace: false };
      column.texts.set(span.value, equal);
    }
    equal.cells += 1;
    if (beside && equal.beside.size < FEWEST_BESIDE) equal.beside.add(beside);
    equal.isPlace ||= findings.some(
      ({ type, original }) => type === 'address' && original.trim() === span.value.trim(),
    );
    for (const { type, original, position } of findings.filter(isName)) {
      if (NAME_FIELDS.includes(span.field)) this.#named.add(original);
      column.hasNames ||= !isWord(original);
      column.hasCoined ||= isCoined(wordsOf(original).map(({ word }) => word));
      const [start, end] = [position.start - span.start, position.end - span.start];
      const place = `${type}:${start}:${end}`;
      const name = equal.names.get(place) ?? { type, start, end, cells: 0 };
      name.cells += 1;
      equal.names.set(place, name);
      if (!span.isGoods || start > 0 || end >= span.value.trimEnd().length) continue;
      const beginning = makeIn(original) ?? original;
      const longer = column.beginnings.get(beginning) ?? new Set();
      if (longer.size < FEWEST_GOODS) longer.add(span.value);
      column.beginnings.set(beginning, longer);
    }
  }
}

/** The dictionary takes any Latin letters for a word. */
const isWord = (text: string): boolean => HAN.test(text) && isDictionaryWord(text);

const isText = ({ target, value }: RecognitionSpan): boolean =>
  target === 'value' && value.length <= LONGEST_CELL && LETTERS.test(value);

const isName = (match: PIIMatch): boolean => NAMES.includes(match.type) && !isWantedByUser(match);

const columnKey = ({ sheetId }: RecognitionChunk, { cellRef, field }: RecognitionSpan): string =>
  `${sheetId}:${columnOf(cellRef)}:${field}`;

const areInTurn = (texts: Column['texts']): boolean =>
  texts.size > 1 &&
  texts.size <= MOST_IN_TURN &&
  [...texts.keys()].every((text) => isPlausibleShortName(text.trim()));

/** Whether it is one of the few words of a column that names nobody. */
function isKind({ cells, texts, hasNames }: Column, { field, value }: RecognitionSpan): boolean {
  return (
    !hasNames &&
    !NAME_FIELDS.includes(field) &&
    cells >= Math.max(FEWEST_OF_KINDS, CELLS_PER_KIND * texts.size) &&
    isWord(value.trim()) &&
    !areInTurn(texts)
  );
}

/** 初选, 路演; 晏修 may be somebody. */
const OUTCOME = /^.[选评审检聘签训演仓]$/u;
/** Whether it says of many people what has become of them. 王选 may be who looks after them all. */
const isOutcome = ({ field, value }: RecognitionSpan, { beside }: CellText): boolean =>
  !NAME_FIELDS.includes(field) &&
  beside.size >= FEWEST_BESIDE &&
  OUTCOME.test(value.trim()) &&
  matchSurname(value.trim()) === undefined &&
  !hasOtherSurname(value.trim());

/** 阳光教育, 光明乳业 */
const NAMES_TRADE = /(?:教育|科技|贸易|商贸|实业|[\p{Script=Han}]业)$/u;

/** Whether words that say something stand beside many names, in a column that holds nobody's own. */
function isLabelOfMany(
  { cells, texts, hasCoined }: Column,
  { field, value }: RecognitionSpan,
  { beside }: CellText,
): boolean {
  const text = value.trim();
  return (
    !hasCoined &&
    !NAME_FIELDS.includes(field) &&
    beside.size >= FEWEST_BESIDE &&
    cells >= CELLS_PER_LABEL * texts.size &&
    HAN.test(text) &&
    !hasOrgSuffix(text) &&
    !isShopName(text) &&
    !WELL_KNOWN_ORG_NAMES.has(text) &&
    !isPlausibleShortName(text) &&
    !NAMES_TRADE.test(text) &&
    wordsOf(text).every(({ word }) => word.length > 1)
  );
}

/** Broken Falcon整车, but not Kelly Zhou手机壳 */
const LATIN_WORDS = /^[A-Z][a-z]+(?: [A-Z][A-Za-z]*)*/;
function makeIn(text: string): string | undefined {
  const [words] = LATIN_WORDS.exec(text) ?? [];
  const [first] = words?.split(' ') ?? [];
  return words && !isEnglishGivenName(first) && !isPinyinName(words) ? first : undefined;
}

/** ORLAVIN of ORLAVIN水笔 and ORLAVIN橡皮 has made them; but 慕云白 of 慕云白误工费 and 慕云白护理费 has lost them. */
function isBrand({ beginnings }: Column, { value, start }: RecognitionSpan, match: PIIMatch): boolean {
  if (match.type !== 'name_cn' || !isName(match)) return false;
  const isFew = (beginning: string) => (beginnings.get(beginning)?.size ?? 0) < FEWEST_GOODS;
  if (isInCapitals(match.original)) return !isFew(match.original);
  const make = makeIn(value);
  return make !== undefined && !isFew(make) && !HAN.test(value.slice(0, match.position.end - start));
}

const lengthOf = ({ start, end }: TextSpan) => end - start;

/** Names that share characters are cuts of one. */
function groupsOfCuts(names: Iterable<Name>): Name[][] {
  const groups: Name[][] = [];
  let end = -1;
  for (const name of [...names].sort((a, b) => a.start - b.start)) {
    if (name.start < end) groups[groups.length - 1].push(name);
    else groups.push([name]);
    end = Math.max(end, name.end);
  }
  return groups;
}

function asInMost(span: RecognitionSpan, findings: readonly PIIMatch[], equal: CellText): PIIMatch[] {
  let own = [...findings];
  for (const cuts of groupsOfCuts(equal.names.values())) {
    const cells = Math.min(
      equal.cells,
      cuts.reduce((sum, cut) => sum + cut.cells, 0),
    );
    const best = cuts.reduce((a, b) => (b.cells > a.cells ? b : a));
    const agree = 2 * best.cells >= cells;
    const isCut = (match: PIIMatch) => {
      const place = { start: match.position.start - span.start, end: match.position.end - span.start };
      return isName(match) && cuts.some((cut) => spansOverlap(cut, place));
    };
    if (cells < FEW * equal.cells || (!agree && cells < MOST * equal.cells)) {
      if (!NAME_FIELDS.includes(span.field) && cuts.every((cut) => mayBeMistaken(span.value, cut))) {
        const others = own.filter((match) => !isCut(match));
        own = equal.isPlace && others.length < own.length ? [...others, asPlace(span)] : others;
      }
      continue;
    }
    const isPerson = cuts.every((cut) => cut.type === 'name_cn' && !mayBeMistaken(span.value, cut));
    if (cells < (isPerson ? FEW : MOST) * equal.cells) continue;
    // Half a name would stay readable.
    const { start, end } = cuts.reduce((a, b) => (lengthOf(b) > lengthOf(a) ? b : a));
    const { type } = best;
    const position = { start: span.start + start, end: span.start + end };
    // What later chunks have shown may reach further.
    const isThere = (match: PIIMatch) =>
      isName(match) &&
      match.position.start <= position.start &&
      position.end <= match.position.end &&
      (match.type === type || lengthOf(match.position) > lengthOf(position));
    if (own.some(isThere)) continue;
    const original = span.value.slice(start, end);
    own = own.filter((match) => !isCut(match));
    own.push(tableMatch(type, original, position));
  }
  return own;
}

const asPlace = ({ value, start, end }: RecognitionSpan): PIIMatch =>
  tableMatch('address', value, { start, end });

/** On doubt, a whole cell is the name of a firm that the model mostly overlooks, and a likely name somebody's. */
function mayBeMistaken(text: string, { type, start, end }: Name): boolean {
  const name = text.slice(start, end);
  if (type === 'name_cn') return HAN.test(name) && (isDictionaryWord(name) || !isPlausibleShortName(name));
  return name !== text.trim() || (HAN.test(name) && wordsOf(name).every(({ word }) => word.length > 1));
}
