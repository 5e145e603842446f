// 莫文澜⏎江河⏎辛桐: a list of names, a column of them or the cells of a table name people one after the other. The model misses those
// who are called like a word, and the others beside them show who is meant.

import { isDictionaryWord, wordsOf } from '#main/entities/dictionary.ts';
import { fieldNamed } from '#main/entities/fields/field-vocabulary.ts';
import { WORDS_FOR_PEOPLE } from '#main/entities/people/non-person-name-words.ts';
import { isPinyinName } from '#main/entities/people/pinyin.ts';
import { matchSurname } from '#main/entities/people/surnames.ts';
import type { PIIMatch, TextSpan } from '#shared/entities/pii-match.ts';
import { REGION_NAMES } from '#shared/entities/region-names.ts';
import { SpanIndex } from '../text/span-index.ts';
import { isEnglishGivenName, isNoLatinName } from './latin-people.ts';
import { isGuessedFirm, mayStandInRow, placesOf } from './listed-people.ts';
import { asIntroduced, nameMatch } from './named-people.ts';
import { ROLES, TITLES } from './person-roles.ts';
import { mayBeginSentence } from './reached-people.ts';

const CONFIDENCE = 0.87;
const HAN = /[\u4e00-\u9fa5]+/g;

interface Places {
  text: string;
  people: ReturnType<typeof placesOf>['people'];
  taken: ReturnType<typeof placesOf>['taken'];
}

/** With a surname, and not a word with one more character: 海口的, 高铁票 */
const hasSurname = (name: string): boolean => {
  const surname = matchSurname(name, 'full');
  const isLongerWord = name.length === 3 && isDictionaryWord(name.slice(0, 2));
  return surname !== undefined && surname !== name && !isLongerWord;
};

/** 关键 in a column of forty people: no list of words counts there, but a heading may stand between them. */
const mayStandAmongMany = (name: string): boolean =>
  !ROLES.includes(name) &&
  !TITLES.includes(name) &&
  !REGION_NAMES.includes(name) &&
  !WORDS_FOR_PEOPLE.has(name) &&
  fieldNamed(name) === undefined;

const NOTE = '(?:[（(][^（）()\\n]{1,6}[）)])?';
const MARK = '[\\s、；;，,/／|+]{1,8}';
const GAP = new RegExp(`^${NOTE}${MARK}(?:[\\u4e00-\\u9fa5]{2,3}${NOTE}${MARK}){1,8}$`);
const LONGEST_GAP = 60;
/** So many people on each side */
const AROUND = 3;
const LONGEST_ITEM = 6;

/** 莫文澜辛桐 汪青禾  李知秋；莫远山: nothing but names between two people */
function* between({ text }: Places, matches: readonly PIIMatch[]): Generator<TextSpan> {
  const inOrder = matches
    .filter((match) => !isGuessedFirm(match))
    .sort((a, b) => a.position.start - b.position.start);
  for (const [at, match] of inOrder.entries()) {
    const next = inOrder[at + 1];
    const start = match.position.end;
    if (match.type !== 'name_cn' || next?.type !== 'name_cn' || next.position.start - start > LONGEST_GAP)
      continue;
    const gap = text.slice(start, next.position.start);
    if (!GAP.test(gap)) continue;
    const names = [...gap.replace(/[（(][^（）()]*[）)]/g, (note) => ' '.repeat(note.length)).matchAll(HAN)];
    const around = inOrder.slice(Math.max(0, at - AROUND + 1), at + AROUND + 1);
    const areMany =
      around.length === 2 * AROUND &&
      around.every(({ type }) => type === 'name_cn') &&
      around.at(-1)!.position.end - around[0].position.start <= 2 * AROUND * LONGEST_ITEM;
    if (areMany && names.length === 1 && hasSurname(names[0][0]) && mayStandAmongMany(names[0][0])) {
      yield { start: start + names[0].index, end: start + names[0].index + names[0][0].length };
      continue;
    }
    const areNames = names.every(
      ([name]) =>
        hasSurname(name) &&
        mayStandInRow(name) &&
        (names.length === 1 || !isDictionaryWord(name)) &&
        // 莫文澜，随行；辛桐，随行
        !(/[，,]/.test(gap) && mayBeginSentence(name)),
    );
    if (!areNames) continue;
    for (const { index, 0: name } of names) yield { start: start + index, end: start + index + name.length };
  }
}

const LINE =
  /^[ \t\u3000]*(?:[（(]?\d{1,3}[）).、．]?[ \t\u3000]*)?(?<name>[\u4e00-\u9fa5]{2,4})[ \t\u3000]*\r?$/dgm;
const FEWEST_IN_COLUMN = 4;
const MANY = { length: 8, part: 6 };

/** Names on lines of their own */
function* inColumns({ text, people }: Places): Generator<TextSpan> {
  const columns: TextSpan[][] = [];
  let lineEnd = 0;
  for (const { index, 0: line, indices } of text.matchAll(LINE)) {
    const [start, end] = indices!.groups!.name!;
    if (columns.length > 0 && /^\r?\n(?:[ \t]*\r?\n)?$/.test(text.slice(lineEnd, index)))
      columns.at(-1)!.push({ start, end });
    else columns.push([{ start, end }]);
    lineEnd = index + line.length;
  }
  for (const column of columns) {
    const others = column.filter((span) => !people.overlaps(span));
    if (column.length < FEWEST_IN_COLUMN || others.length * 3 > column.length) continue;
    const areMany = column.length >= MANY.length && others.length * MANY.part <= column.length;
    for (const span of others) {
      const name = text.slice(span.start, span.end);
      // The first may be the heading.
      if (span === column[0] || !hasSurname(name) || mayBeginSentence(name)) continue;
      if (areMany ? mayStandAmongMany(name) : mayStandInRow(name)) yield span;
    }
  }
}

const FEWEST_ALIKE = 3;

/** 青禾大学⏎莫文澜⏎海州学院⏎沈林省: the employer of each stands before him. */
const EMPLOYER = /^[\u4e00-\u9fa5（）()]{2,30}(?:公司|大学|学院|医院|研究[院所]|事务所|银行)$/;

/** 青禾大学⏎莫文澜⏎教授⏎青禾大学⏎江河: where the same cell stands before people at all its other places */
function* behindSameLine({ text, people }: Places): Generator<TextSpan> {
  const behind = new Map<string, TextSpan[]>();
  let before = '';
  for (const { index, 0: line } of text.matchAll(/[^\r\n]+/g)) {
    const content = line.trim();
    if (content === '') continue;
    if (/^[\u4e00-\u9fa5]{2,4}$/.test(content)) {
      const start = index + line.indexOf(content);
      for (const key of EMPLOYER.test(before) ? [before, 'employer'] : [before]) {
        const spans = behind.get(key) ?? [];
        spans.push({ start, end: start + content.length });
        behind.set(key, spans);
      }
    }
    // 土木学院：, 软件学院：
    before = /[：:]$/.test(content) ? content.slice(-3) : content.replace(/\d/g, '0');
  }
  for (const spans of behind.values()) {
    const others = spans.filter((span) => !people.overlaps(span));
    const known = spans.length - others.length;
    if (known < FEWEST_ALIKE || others.length * 3 > known) continue;
    for (const span of others) {
      const name = text.slice(span.start, span.end);
      if (hasSurname(name) && !mayBeginSentence(name) && mayStandInRow(name)) yield span;
    }
  }
}

/** 李知秋等, 沈青禾组 */
const NO_LONG_NAME =
  /[^\u4e00-\u9fa5]|[等称说男女代组队班共各均也都]$|(?:签[收字名章认]|[收付][货款到讫]|到[场庭]|在场|出庭|参[加与]|核对|验收|经办|确认)$/;

/** 莫艺澜晨, which is no sentence: among people somebody, too */
export function isLongName(name: string): boolean {
  const rest = name.slice(2);
  return (
    name.length === 4 &&
    matchSurname(name, 'full')?.length === 1 &&
    !NO_LONG_NAME.test(name) &&
    wordsOf(name).filter(({ word }) => word.length === 1).length > 1 &&
    !isDictionaryWord(rest) &&
    ![...ROLES, ...TITLES].includes(rest)
  );
}

/** Where the text has them; `part` begins there at `from`. */
const spansIn = (part: string, names: RegExp, from: number): TextSpan[] =>
  [...part.matchAll(names)].map(({ index, 0: name }) => ({
    start: from + index,
    end: from + index + name.length,
  }));

const LIST_LINE = /^[ \t|]*[\u4e00-\u9fa5]{2,4}(?:[ ]?[、，,；;][ ]?[\u4e00-\u9fa5]{2,4}){2,60}[ \t|]*\r?$/gm;

/** 莫文澜 , 辛桐 , 江河: a line or a cell that holds nothing but names */
function* inListLines({ text, people }: Places): Generator<TextSpan> {
  for (const { index: from, 0: line } of text.matchAll(LIST_LINE)) {
    const spans = spansIn(line, HAN, from);
    const others = spans.filter((span) => !people.overlaps(span));
    if (others.length * 3 > spans.length) continue;
    for (const span of others) {
      const name = text.slice(span.start, span.end);
      if (isLongName(name) || (hasSurname(name) && !mayBeginSentence(name) && mayStandInRow(name)))
        yield span;
    }
  }
}

const LABELLED_LIST =
  /(?:成员|人员|名单|作者|队员|[老教]师|导师|学生|人|参与者)[ ]?[：:][ \t\u3000]{0,4}(?<list>[^\n]{4,200})/dg;

/** 作品成员：莫文澜 辛桐 江河: everybody else in the list is found. */
function* inLabelledLists({ text, people }: Places): Generator<TextSpan> {
  for (const { groups, indices } of text.matchAll(LABELLED_LIST)) {
    const from = indices!.groups!.list![0];
    const spans = spansIn(groups!.list!, /[^\s、；;，,]+/g, from);
    const others = spans.filter((span) => !people.overlaps(span));
    if (others.length !== 1 || spans.length < 2) continue;
    const name = text.slice(others[0].start, others[0].end);
    const isShortName = /^[\u4e00-\u9fa5]{2,3}$/.test(name) && hasSurname(name) && mayStandInRow(name);
    if (isShortName || isLongName(name)) yield others[0];
  }
}

const BULLET = /^[ \t]*[-*•][ \t]+(?<name>[\u4e00-\u9fa5]{2,4})[ \t]*\r?$/dgm;

/** - 青禾⏎看板已发布⏎- 沐林: whose work a report tells of. Where others go without their surname, he may, too. */
function* inBullets({ text, people }: Places): Generator<TextSpan> {
  const spans = [...text.matchAll(BULLET)].map(({ indices }) => {
    const [start, end] = indices!.groups!.name!;
    return { start, end };
  });
  const others = spans.filter((span) => !people.overlaps(span));
  if (spans.length < FEWEST_IN_COLUMN || others.length * 3 > spans.length) return;
  const areCalledByGivenName = spans.some(
    (span) => people.overlaps(span) && matchSurname(text.slice(span.start, span.end), 'full') === undefined,
  );
  for (const span of others) {
    const name = text.slice(span.start, span.end);
    const isGivenName = areCalledByGivenName && name.length === 2 && !isDictionaryWord(name);
    if ((hasSurname(name) || isGivenName) && !mayBeginSentence(name) && mayStandInRow(name)) yield span;
  }
}

const HAN_BEFORE = /[\u4e00-\u9fa5]/;
const FORM_LINE =
  /^[ \t\u3000]*[^：:\n]{2,10}[：:][ \t\u3000]*(?<name>[\u4e00-\u9fa5]{2,3})[ \t\u3000]*\r?$/dgm;
const FEWEST_IN_FORM = 2;
const REACH_OF_FORM = 120;
const LINES_AROUND = 8;

/** 需求评估：莫文澜⏎三维建模：江河: who does what, one line each */
function* inForms({ text, people }: Places): Generator<TextSpan> {
  const lines = [...text.matchAll(FORM_LINE)].map(({ indices }) => {
    const [start, end] = indices!.groups!.name!;
    return { start, end, isPerson: people.overlaps({ start, end }) };
  });
  for (const [at, { start, end, isPerson }] of lines.entries()) {
    const name = text.slice(start, end);
    if (isPerson || !hasSurname(name) || mayBeginSentence(name) || !mayStandInRow(name)) continue;
    const near = lines
      .slice(Math.max(0, at - LINES_AROUND), at + LINES_AROUND + 1)
      .filter((line) => line.start !== start && Math.abs(line.start - start) <= REACH_OF_FORM);
    const known = near.filter((line) => line.isPerson).length;
    const least = isDictionaryWord(name) ? FEWEST_IN_FORM : 1;
    if (known >= least && known * 2 > near.length) yield { start, end };
  }
}

/** 2江河1985-03-02 and 3 江河 男: a numbered list of people, between whose columns a PDF may lose the gaps */
const NUMBERED_LINE =
  /^[ \t]*\d{1,3}[ \t]*(?<name>[\u4e00-\u9fa5]{2,3})[ \t]*(?=(?:19|20)\d\d[-./年]\d|[男女](?:[ \t\d]|$))/dgm;

function* inNumberedLines({ text, people }: Places): Generator<TextSpan> {
  const spans = [...text.matchAll(NUMBERED_LINE)].map(({ indices }) => {
    const [start, end] = indices!.groups!.name!;
    return { start, end };
  });
  const others = spans.filter((span) => !people.overlaps(span));
  const known = spans.length - others.length;
  if (known < FEWEST_ALIKE || others.length > known) return;
  for (const span of others) {
    const name = text.slice(span.start, span.end);
    if (hasSurname(name) && mayStandInRow(name)) yield span;
  }
}

const LAST_ITEM = /^(?<mark>[ ]?[、；;][ ]?)(?<name>[\u4e00-\u9fa5]{2,3})(?=\s|[。（(]|$)/d;
const FIRST_ITEM = /(?<![\u4e00-\u9fa5])(?<name>[\u4e00-\u9fa5]{2,3})[ ]?[、；;][ ]?$/d;

/** 莫文澜；辛桐；江河⏎ */
function* atEnds({ text }: Places, matches: readonly PIIMatch[]): Generator<TextSpan> {
  const listed = matches
    .filter(({ type }) => type === 'name_cn')
    .sort((a, b) => a.position.start - b.position.start);
  for (const [at, { position }] of listed.entries()) {
    const isLinked = (a: PIIMatch | undefined, b: PIIMatch | undefined) =>
      a && b && /^[ ]?[、；;][ ]?$/.test(text.slice(a.position.end, b.position.start));
    const last =
      isLinked(listed[at - 1], listed[at]) && LAST_ITEM.exec(text.slice(position.end, position.end + 8));
    const from = Math.max(0, position.start - 8);
    const first = isLinked(listed[at], listed[at + 1]) && FIRST_ITEM.exec(text.slice(from, position.start));
    const spans = [last && { at: position.end, found: last }, first && { at: from, found: first }];
    for (const item of spans) {
      if (!item) continue;
      const [start, end] = item.found.indices!.groups!.name!;
      const name = item.found.groups!.name!;
      if (hasSurname(name) && mayStandInRow(name)) yield { start: item.at + start, end: item.at + end };
    }
  }
}

const RUN_BEHIND = /^[\u4e00-\u9fa5]{2,3}(?![\u4e00-\u9fa5])/;
const RUN_BEFORE = /(?<![\u4e00-\u9fa5])[\u4e00-\u9fa5]{2,3}$/;
const BESIDE = /^[\s、，,；;]{1,4}$/;

/** 曾用名莫文澜 */
const mayBeGlued = (name: string): boolean =>
  hasSurname(name) && !mayBeginSentence(name) && mayStandInRow(name) && mayStandAmongMany(name);

/** 莫文澜 辛桐江河: recognition has lost the blank before or behind a name in a list. */
function* gluedToOthers({ text }: Places, matches: readonly PIIMatch[]): Generator<TextSpan> {
  const people = matches
    .filter(({ type }) => type === 'name_cn')
    .sort((a, b) => a.position.start - b.position.start);
  for (const [at, { position }] of people.entries()) {
    const { start, end } = position;
    const behind = RUN_BEHIND.exec(text.slice(end, end + 4))?.[0].length ?? 0;
    const before = RUN_BEFORE.exec(text.slice(Math.max(0, start - 4), start))?.[0].length ?? 0;
    const span =
      behind && !HAN_BEFORE.test(text.charAt(start - 1))
        ? { start: end, end: end + behind }
        : { start: start - before, end: start };
    const isAlone = behind ? before === 0 : before > 0 && !HAN_BEFORE.test(text.charAt(end));
    const run = { start: Math.min(start, span.start), end: Math.max(end, span.end) };
    const isBeside =
      (people[at - 1] && BESIDE.test(text.slice(people[at - 1].position.end, run.start))) ||
      (people[at + 1] && BESIDE.test(text.slice(run.end, people[at + 1].position.start)));
    const name = text.slice(span.start, span.end);
    if (isAlone && isBeside && mayBeGlued(name)) yield span;
  }
}

const LATIN_NAME =
  "[A-Z][a-z]{1,15}(?:[-'][A-Za-z][a-z]*)?(?: [A-Z]\\.)?(?: [A-Z][a-z]{1,15}(?:-[A-Za-z][a-z]*)?){1,2}";
const LATIN_LIST = new RegExp(
  `(?<![A-Za-z])${LATIN_NAME}\\*?(?:(?:, ?(?:and )?|、| and )${LATIN_NAME}\\*?){2,60}(?![A-Za-z])`,
  'g',
);
const LATIN_NAMES = new RegExp(LATIN_NAME, 'g');
const FEWEST_IN_LATIN_LIST = 2;

/** Lin Qinghe, Kevin Baker, Zhao Yunzhou and Ravi Patel: the authors of a paper, of whom the model knows some */
function* inLatinLists({ text, people }: Places): Generator<TextSpan> {
  for (const { index: from, 0: list } of text.matchAll(LATIN_LIST)) {
    const spans = spansIn(list, LATIN_NAMES, from);
    const others = spans.filter((span) => !people.overlaps(span));
    const known = spans.length - others.length;
    if (known < FEWEST_IN_LATIN_LIST || known * 3 < spans.length) continue;
    const spelled = others.filter(({ start, end }) =>
      isPinyinName(text.slice(start, end).replaceAll('-', '')),
    );
    // Machine Learning may stand among them in a list of somebody's work.
    const areMost = known * 2 >= spans.length || (known + spelled.length) * 3 >= spans.length * 2;
    yield* areMost ? others : spelled;
  }
}

const BOTH_NAMES = /^[ \t]*(?<chinese>[\u4e00-\u9fa5]{2,4}) {1,3}(?<latin>[A-Z][a-z]{2,11})[ \t]*\r?$/dgm;
const FEWEST_WITH_BOTH = 2;

/** 莫文澜 Kelly⏎辛桐 Angel: everybody with the name that he uses abroad, which may be a word */
function* withForeignNames({ text, people }: Places): Generator<TextSpan> {
  const pairs = [...text.matchAll(BOTH_NAMES)].map(({ indices }) =>
    [indices!.groups!.chinese!, indices!.groups!.latin!].map(([start, end]) => ({ start, end })),
  );
  const nameOf = ({ start, end }: TextSpan) => text.slice(start, end);
  // 莫文澜 Manager and 辛桐 Python say something else.
  const clear = pairs.filter(
    ([chinese, latin]) => people.overlaps(chinese) && isEnglishGivenName(nameOf(latin)),
  );
  if (clear.length < FEWEST_WITH_BOTH || 3 * clear.length < pairs.length) return;
  for (const [chinese, latin] of pairs) {
    if (!people.overlaps(chinese) && !hasSurname(nameOf(chinese))) continue;
    if (!isNoLatinName(nameOf(latin))) yield* [chinese, latin];
  }
}

export function findPeopleAmongPeople(
  text: string,
  matches: readonly PIIMatch[],
  isSpoken: (span: TextSpan) => boolean,
): PIIMatch[] {
  if (!matches.some(({ type }) => type === 'name_cn')) return [];
  const places = { text, ...placesOf(matches) };
  const found = new SpanIndex<PIIMatch>();
  const added: PIIMatch[] = [];
  for (const rule of [
    between,
    inColumns,
    behindSameLine,
    inListLines,
    inLabelledLists,
    inForms,
    inBullets,
    inNumberedLines,
    atEnds,
    gluedToOthers,
    inLatinLists,
    withForeignNames,
  ])
    for (const span of rule(places, [...matches, ...added])) {
      const isKnown = [places.people, places.taken, found].some((index) => index.overlaps(span));
      if (isKnown || isSpoken(span)) continue;
      const match = asIntroduced(nameMatch(text, span, CONFIDENCE, 'nickname'));
      found.add(span, match);
      added.push(match);
    }
  return added;
}
