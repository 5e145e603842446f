// 林QH under 分组 and linqh or lqh under 负责 are the 林青禾 of a list in the same workbook. Where nobody stands in full, the whole
// column tells: names of this form come together, while S白 and 金AU stand among other things.

import { isPinyinPlace } from '#main/entities/people/pinyin.ts';
import {
  initialsOf,
  initialsOfName,
  isSpelledName,
  shortLogIns,
  spellingsOf,
} from '#main/entities/people/pinyin-initials.ts';
import { isPlausibleShortName, matchSurname } from '#main/entities/people/surnames.ts';
import type { PIIMatch, TextSpan } from '#shared/entities/pii-match.ts';
import { TEXT_SHEET } from '#shared/tables/workbook.ts';
import { columnOf, type RecognitionChunk, spanAround } from './recognition-chunks.ts';
import type { RecognitionSpan } from './recognition-text.ts';
import { tableMatch } from './table-match.ts';

/** 林QH in 由林QH负责 */
const IN_TEXT = /(\p{Script=Han})[A-Z]{2,3}(?![A-Za-z\d])/gu;
/** 林QH, QH林, linqh, lqh, lin.qh */
const SHORT_FORM =
  /^(?:\p{Script=Han}{1,2}[A-Z]{1,3}|[A-Z]{1,3}\p{Script=Han}{1,2}|[a-z]{2,20}(?:[._][a-z]{1,12})?\d{0,4}|[A-Z]{2,4})$/u;
/** Lin Qinghe, Qinghe Lin */
const SPELLED_NAME = /^[A-Z][a-z]{1,11} [A-Z][a-z]{1,11}$/;
/** 城市, 目的地, 起运港: changsha and Wen Zhou are spelled like people. */
const OF_PLACES = /(?:[市地港站省国区]|国家)$/;
const LETTERS = /[A-Z]+/i;
const MERE_LETTERS = /^[A-Z]{2,4}$/i;
const LONGEST = 24;
/** 黄XL and 白M are sizes. */
const SIZE = /^(?:X{0,4}[SL]|M|F)$/;
/** 和lqh一起, （lqh）, lqh付的, in a comment */
const BESIDE_CELLS =
  /(?<=[和跟给与找问请替帮陪还欠]\s?|[（(@])[A-Z]{2,3}(?![A-Za-z\d])|(?<![A-Za-z\d])[A-Z]{2,3}(?=\s?[付买出借垫欠请拿收说改])/gi;
const AUTHOR = /^[a-z]{3,20}\d{0,4}(?=[:：]\s)/;
/** Of more people than these anybody's initials are among them. */
const MOST_PEOPLE = 300;

const SAMPLE = 500;
const FEWEST_KNOWN = 2;
const FEWEST_FORMS = 3;
const FEWEST_LOG_INS = 4;
const SHORTEST_LOG_IN = 5;
const SHARE = 0.8;

type Kind = 'withSurname' | 'logIn' | 'letters';

/** The cells below one heading, or without one */
interface Column {
  cells: Set<string>;
  people: number;
  isOfPlaces: boolean;
  forms: Record<Kind, Set<string>>;
  known: Record<Kind, Set<string>>;
}

const none = (): Record<Kind, Set<string>> => ({
  withSurname: new Set(),
  logIn: new Set(),
  letters: new Set(),
});

/** 林QH of QH林 */
function withSurnameFirst(text: string): string {
  const letters = LETTERS.exec(text)?.[0] ?? '';
  return text.replace(letters, '') + letters;
}

function kindOf(text: string): Kind | undefined {
  if (SPELLED_NAME.test(text) && isSpelledName(text)) return 'logIn';
  if (text.length > LONGEST || !SHORT_FORM.test(text)) return undefined;
  if (/\p{Script=Han}/u.test(text)) {
    const surname = text.replace(LETTERS, '');
    const isName = matchSurname(surname, 'full') === surname && !SIZE.test(LETTERS.exec(text)?.[0] ?? '');
    return isName ? 'withSurname' : undefined;
  }
  if (MERE_LETTERS.test(text)) return 'letters';
  return logInsOf(text).length > 0 && !isPinyinPlace(text) ? 'logIn' : undefined;
}

/** linqh of linqh, lin.qh and qh.lin */
function logInsOf(text: string): string[] {
  const parts = text.split(/[._]/);
  return [parts, parts.toReversed()].slice(0, parts.length).flatMap((order) => shortLogIns(order.join('')));
}

export class InitialsOfPeople {
  readonly #learnt = new Set<string>();
  /** 林QH, linqh, lqh */
  readonly #forms = new Set<string>();
  readonly #columns = new Map<string, Column>();

  learn(findings: readonly PIIMatch[]): void {
    for (const { type, original } of findings) {
      if (type !== 'name_cn' || this.#learnt.has(original) || !isPlausibleShortName(original)) continue;
      this.#learnt.add(original);
      const surname = matchSurname(original, 'full') ?? original[0];
      const given = initialsOf(original.slice(surname.length));
      this.#forms.add(surname + given.toUpperCase());
      // 欧阳青禾 is 欧YQH as well.
      if (surname.length > 1) this.#forms.add(original[0] + initialsOf(original.slice(1)).toUpperCase());
      const spellings = spellingsOf(surname);
      for (const spelling of spellings) this.#forms.add(spelling + given);
      if (this.#learnt.size > MOST_PEOPLE) continue;
      for (const letters of spellings.length > 0 ? spellings : [initialsOfName(surname)])
        this.#forms.add((surname.length > 1 ? letters : letters[0]) + given);
    }
  }

  /** What `findings` leave readable. */
  missedIn(chunk: RecognitionChunk, findings: readonly PIIMatch[]): PIIMatch[] {
    const { sheetId, text, spans } = chunk;
    const places: TextSpan[] = [];
    if (this.#learnt.size > 0) places.push(...this.#knownIn(text));
    if (sheetId === TEXT_SHEET.id) {
      places.push(...spans.flatMap(authorOf));
      for (const { 0: letters, index } of text.matchAll(BESIDE_CELLS))
        if (this.#isKnown(letters, 'letters')) places.push({ start: index, end: index + letters.length });
    }
    places.push(...this.#inColumns(chunk, findings));
    return places.flatMap((position): PIIMatch[] => {
      const isFound = findings.some(
        (match) => match.position.start <= position.start && position.end <= match.position.end,
      );
      if (isFound || !spanAround(spans, position)) return [];
      const original = text.slice(position.start, position.end);
      return [tableMatch('name_cn', original, position)];
    });
  }

  *#knownIn(text: string): Generator<TextSpan> {
    for (const { 0: found, index } of text.matchAll(IN_TEXT)) {
      const end = index + found.length;
      const start = [index - 1, index].find((from) => this.#forms.has(text.slice(from, end)));
      if (start !== undefined) yield { start, end };
    }
  }

  #isKnown(text: string, kind: Kind): boolean {
    if (kind === 'withSurname') return this.#forms.has(withSurnameFirst(text));
    if (kind === 'logIn') return logInsOf(text).some((logIn) => this.#forms.has(logIn));
    return this.#forms.has(text.toLowerCase()) && this.#learnt.size <= MOST_PEOPLE;
  }

  #inColumns({ sheetId, spans }: RecognitionChunk, findings: readonly PIIMatch[]): TextSpan[] {
    const people = new Set(
      findings.flatMap(({ type, position }) =>
        type === 'name_cn' ? (spanAround(spans, position) ?? []) : [],
      ),
    );
    const inForms: { position: TextSpan; text: string; kind: Kind; column: Column }[] = [];
    for (const span of spans) {
      const { target, isHeading, cellRef, value, start, heading = '' } = span;
      if (target !== 'value' || isHeading) continue;
      const text = value.trim();
      const kind = kindOf(text);
      if (!kind && this.#columns.size === 0) continue;
      const key = `${sheetId}:${columnOf(cellRef)}:${heading}`;
      let column = this.#columns.get(key);
      if (!column && !kind) continue;
      column ??= {
        cells: new Set(),
        people: 0,
        isOfPlaces: OF_PLACES.test(heading.trim()),
        forms: none(),
        known: none(),
      };
      this.#columns.set(key, column);
      if (kind) {
        const from = start + value.indexOf(text);
        inForms.push({ position: { start: from, end: from + text.length }, text, kind, column });
        if (this.#isKnown(text, kind)) column.known[kind].add(text);
      }
      if (column.cells.size >= SAMPLE || column.cells.has(cellRef)) continue;
      column.cells.add(cellRef);
      if (kind) column.forms[kind].add(text);
      if (kind || people.has(span)) column.people += 1;
    }
    return inForms.flatMap(({ position, text, kind, column }) =>
      (column.known[kind].has(text) && tellsAlone(text, kind)) || holds(column, kind) ? position : [],
    );
  }
}

/** Programs begin a comment with who has written it. */
function authorOf({ value, start }: RecognitionSpan): TextSpan[] {
  const author = AUTHOR.exec(value)?.[0] ?? '';
  return shortLogIns(author).length > 0 ? [{ start, end: start + author.length }] : [];
}

/** 林Q may be a colour or a class, lqh a unit, and male the 马丽 of a list. */
const tellsAlone = (text: string, kind: Kind): boolean =>
  (kind === 'logIn' && text.length >= SHORTEST_LOG_IN) ||
  (kind === 'withSurname' && (LETTERS.exec(text)?.[0].length ?? 0) > 1);

function holds({ cells, people, isOfPlaces, forms, known }: Column, kind: Kind): boolean {
  const areAlike = people >= SHARE * cells.size;
  if (kind === 'letters')
    return known.letters.size >= FEWEST_FORMS && known.letters.size >= SHARE * forms.letters.size && areAlike;
  if (kind === 'logIn')
    return (
      !isOfPlaces && areAlike && (known.logIn.size >= FEWEST_KNOWN || forms.logIn.size >= FEWEST_LOG_INS)
    );
  if (known.withSurname.size >= FEWEST_KNOWN) return true;
  const surnames = new Set([...forms.withSurname].map((text) => text.replace(LETTERS, '')));
  return forms.withSurname.size >= FEWEST_FORMS && surnames.size >= FEWEST_KNOWN && areAlike;
}
