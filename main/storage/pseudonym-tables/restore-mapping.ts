// A table can name several originals for one token. Every restorer works from this form of it: one original per
// token and, where a token stood for different texts, those texts in the order of their places.

import { isDeepStrictEqual } from 'node:util';
import type { WrittenForm } from '#main/office/pseudonyms/original-queues.ts';
import { isDistinctPseudonym } from '#shared/entities/distinct-pseudonym.ts';
import { removeEntityTextSpaces } from '#shared/entities/identity-text.ts';
import { longestEntityRestoreText } from '#shared/entities/restore-text.ts';
import { groupBy } from '#shared/group-by.ts';
import type { PseudonymTableMeta, RestoreFallback } from '#shared/pseudonym-table.ts';
import { isFiniteNumber, isRecord, textOf, trimmedTextOf } from '#shared/unknown-values.ts';
import { type FormPlace, metaOf, type PseudonymMappingTable, type TokenEntity } from './table.ts';

/** "sheet1:b12:value", in the table of a project "名单.xlsx:sheet1:b12:value" */
const CELL_SOURCE = /^(?:(.+):)?([^:]+):([A-Za-z]+\d+):(?:value|formula)$/;
const WORKBOOK_NAME = /\.(?:xlsx|csv)$/i;
/** 1.4 元, 2024 年 3 月 5 日, 189 7710 2836 */
const BLANK_AT_DIGIT = /(?<=\d)[ \u00a0]+(?=\S)|(?<=\S)[ \u00a0]+(?=\d)/;
/** 贰仟 元整, 3万 元; but 万 元 is a person. */
const SUM_IN_WORDS = /[\d壹贰叁肆伍陆柒捌玖拾佰仟万]\s*[壹贰叁肆伍陆柒捌玖拾佰仟万亿]\s*[元圆]/;
const BLANK = /[ \u00a0]+/;
/** "Gregor Halloran", "12 Baker Street, London", "2025-11-03 08:58"; not the blanks of "张 三". */
const LATIN_WORD_OR_TIME = /\p{Script=Latin}{2}|\d:\d/u;
const BLANK_BETWEEN_WORDS = /(?<=[!-~\p{Script=Latin}])[ \u00a0]+(?=[!-~\p{Script=Latin}])/u;
/** 13812345678⏎0571-88001234 */
const BETWEEN_PHONES =
  /(?<=(?<![\d-])(?:1[3-9]\d{9}|0\d{2,3}-?\d{7,8}))\s+(?=(?:1[3-9]\d{9}|0\d{2,3}-?\d{7,8})(?!\d))/;
const PER_OCCURRENCE = 'entity-per-occurrence-v4';

/** By token. */
type Queues = Record<string, string[]>;
/** What all cells of a token have in common; where they differ, by cell. */
type ByToken<Fact> = Record<string, Fact | Record<string, Fact>>;

export interface RestoreMapping extends PseudonymMappingTable {
  _meta: PseudonymTableMeta & { restoreFallbacks: RestoreFallback[]; excelRestoreStrategy?: string };
  occurrenceQueues?: Queues;
  /** By token. */
  writtenForms?: Record<string, WrittenForm[]>;
  /** By cell, such as "sheet1:B12". */
  excelCellQueues?: Record<string, Queues>;
  /** What cells alone have, and all of them alike, as it was typed: for wherever a program has moved them. */
  cellMappings?: Record<string, string>;
  /** By token that may be a word, in how many places it left: see `word-pseudonyms.ts`. */
  wordCounts?: Record<string, number>;
  /** The web addresses that left with pseudonyms in them. */
  addresses?: string[];
  /** Whether a cell held a number. By its address alone: LibreOffice numbers the sheets anew. */
  numberTokens?: ByToken<boolean>;
  /** Where its link led, if it had one. By its key, for a wrong link is worse than none. */
  linkTokens?: ByToken<string>;
}

interface Place {
  token: string;
  original: string;
  cell: string | undefined;
  /** Only in the table of a project. */
  document: string | undefined;
  start: number | undefined;
  isPart: boolean | undefined;
}

interface Queue {
  token: string;
  cell: string | undefined;
  originals: string[];
}

/** Old tables were plain files that anybody could edit: a list may be none, and hold anything. */
function recordsIn<Item>(list: readonly Item[] | undefined): Item[] {
  return Array.isArray(list) ? list.filter((item): boolean => isRecord(item)) : [];
}

function entitiesOf({ entityMap }: PseudonymMappingTable): [string, TokenEntity][] {
  return isRecord(entityMap) ? Object.entries(entityMap).filter(([, entity]) => isRecord(entity)) : [];
}

export function buildRestoreMapping(table: PseudonymMappingTable): {
  mappingData: RestoreMapping;
  unresolved: never[];
} {
  const {
    occurrenceQueues: _,
    excelCellQueues: __,
    copies,
    numberCells,
    cellLinks,
    ...copy
  } = structuredClone(table) as RestoreMapping;
  const { excelRestoreStrategy: ____, ...meta } = metaOf(copy) as RestoreMapping['_meta'];
  const chosen = chooseOriginals(copy);
  const entities = new Map(entitiesOf(copy));
  for (const [token, original] of chosen) {
    entities.set(token, { ...entities.get(token), canonical: original, restoreChoice: original });
  }

  const isProject = meta.scope === 'project';
  const places = placesOf(copy, isProject);
  const words = [...groupBy(places, ({ token }) => token)].filter(([token]) => !isDistinctPseudonym(token));
  const hasOccurrences = recordsIn(copy.occurrences).length > 0;
  const isWorkbook = places.some(({ cell }) => cell) || WORKBOOK_NAME.test(textOf(meta.sourceFile));
  // The texts of a project know nothing of its workbooks, and the other way round.
  const inText = isProject ? places.filter(({ cell }) => !cell) : isWorkbook ? [] : places;
  const inCells = isProject ? places.filter(({ cell }) => cell) : isWorkbook ? places : [];
  const { queues, fallbacks } = planQueues(inText, chosen, false);
  const planned = planQueues(inCells, chosen, true);
  fallbacks.push(...planned.fallbacks);
  const addresses = recordsIn(copies).flatMap((note) =>
    Array.isArray(note.addresses) ? note.addresses : [],
  );
  const forms = groupBy(recordsIn(copy.formPlaces), ({ token }) => trimmedTextOf(token));
  const cells = [...groupBy(planned.queues, ({ cell }) => cell)];
  const numberTokens =
    isRecord(numberCells) &&
    factsOfTokens(inCells, numberCells, addressOf, (numbers) => {
      const own = new Set(numbers);
      return (cell) => own.has(cell);
    });
  const linkTokens =
    isRecord(cellLinks) &&
    factsOfTokens(inCells, cellLinks, String, (links) => (cell) => textOf(links[cell]));
  const mappingData: RestoreMapping = {
    ...copy,
    _meta: {
      ...meta,
      restoreTextPolicy: hasOccurrences ? PER_OCCURRENCE : 'entity-compact-longest-v3',
      restoreStrategy: hasOccurrences ? PER_OCCURRENCE : 'token-canonical',
      restoreFallbacks: fallbacks,
      ...(cells.length > 0 && { excelRestoreStrategy: 'excel-cell-per-occurrence-v5' }),
    },
    mappings: { ...copy.mappings, ...Object.fromEntries(chosen) },
    entityMap: Object.fromEntries(entities),
    ...(hasOccurrences && { occurrenceQueues: { ...queuesOfCells(inCells, forms), ...byToken(queues) } }),
    ...(words.length > 0 && {
      wordCounts: Object.fromEntries(words.map(([token, { length }]) => [token, length])),
    }),
    ...(addresses.length > 0 && { addresses }),
    ...(numberTokens && { numberTokens }),
    ...(linkTokens && { linkTokens }),
    ...(forms.size > 0 && {
      writtenForms: Object.fromEntries([...forms].map(([token, own]) => [token, own.map(writtenFormOf)])),
    }),
    ...(inCells.length > 0 && { cellMappings: typedInCells(places.filter(({ isPart }) => !isPart)) }),
    ...(cells.length > 0 && {
      excelCellQueues: Object.fromEntries(cells.map(([cell, own]) => [cell, byToken(own)])),
    }),
  };
  return { mappingData, unresolved: [] };
}

/** For the Markdown copy of a workbook, which has no cells. The forms were noted in the order of the copy. */
function queuesOfCells(inCells: readonly Place[], forms: ReadonlyMap<string, readonly FormPlace[]>): Queues {
  const tokens = new Set(inCells.map(({ token }) => token));
  const ofOneBook = [...forms].filter(
    ([token, own]) => tokens.has(token) && new Set(own.map(({ sourceFile }) => sourceFile)).size === 1,
  );
  const withParts = new Set(inCells.flatMap(({ token, isPart }) => (isPart ? token : [])));
  const wholes = groupBy(
    inCells.filter(({ token, isPart }) => !isPart && withParts.has(token)),
    ({ token }) => token,
  );
  const queues = ofOneBook.map(([token, own]) => {
    const [whole, ...others] = new Set(wholes.get(token)?.map(({ original }) => original));
    // Only what stands around a place tells that it was a part: in any other text the second place is nobody's birthday.
    return [token, whole && others.length === 0 ? [whole] : own.map(({ original }) => original)];
  });
  return Object.fromEntries(queues);
}

function typedInCells(places: readonly Place[]): Record<string, string> {
  const typed = [...groupBy(places, ({ token }) => token)].flatMap(([token, own]) => {
    const [{ original }] = own;
    const isAlike = original && own.every((place) => place.cell && place.original === original);
    return isAlike ? [[token, original]] : [];
  });
  return Object.fromEntries(typed);
}

/** Without the sheet. */
const addressOf = (cell: string) => cell.slice(cell.indexOf(':') + 1);

function factsOfTokens<Note, Fact>(
  inCells: readonly Place[],
  notes: Readonly<Record<string, Note>>,
  keyOf: (cell: string) => string,
  readerOf: (note: Note) => (cell: string) => Fact,
): ByToken<Fact> {
  const byDocument = new Map(Object.entries(notes).map(([name, note]) => [name, readerOf(note)]));
  const [onlyDocument] = byDocument.values();
  const tokens = [...groupBy(inCells, ({ token }) => token)].map(([token, places]) => {
    const facts = places.flatMap(({ cell = '', document }): [string, Fact][] => {
      const factOf = document === undefined ? onlyDocument : byDocument.get(document);
      return factOf ? [[keyOf(cell), factOf(cell)]] : [];
    });
    const isAlike = facts.length === places.length && facts.every(([, fact]) => fact === facts[0][1]);
    return [token, isAlike ? facts[0][1] : Object.fromEntries(facts)];
  });
  return Object.fromEntries(tokens);
}

function byToken(queues: readonly Queue[]): Queues {
  return Object.fromEntries(queues.map(({ token, originals }) => [token, originals]));
}

const writtenFormOf = ({ original, before, after, sourceFile }: FormPlace): WrittenForm => ({
  original: WORKBOOK_NAME.test(textOf(sourceFile)) ? textOf(original) : restoredForm(textOf(original)),
  before: textOf(before),
  after: textOf(after),
});

/**
 * In Chinese, white space within a name is an accident of the layout. Foreign words are unreadable without it, and beside
 * figures or in a cell somebody has typed it.
 */
function restoredForm(original: string): string {
  const between = LATIN_WORD_OR_TIME.test(original) ? BLANK_BETWEEN_WORDS : BETWEEN_PHONES;
  return original
    .split(SUM_IN_WORDS.test(original) ? BLANK : BLANK_AT_DIGIT)
    .flatMap((part) => part.split(between))
    .map(removeEntityTextSpaces)
    .join(' ');
}

function chooseOriginals(table: PseudonymMappingTable): Map<string, string> {
  const candidates: [token: unknown, original: unknown][] = Object.entries(table.mappings);
  for (const { pseudonym, forms } of recordsIn(table.details)) {
    for (const { original } of recordsIn(forms)) candidates.push([pseudonym, original]);
  }
  for (const { token, original, isPart } of recordsIn(table.occurrences))
    if (!isPart) candidates.push([token, original]);
  for (const [token, { canonical, forms, restoreChoice }] of entitiesOf(table)) {
    candidates.push([token, canonical], [token, restoreChoice]);
    for (const { original } of recordsIn(forms)) candidates.push([token, original]);
  }
  const chosen = new Map<string, string>();
  for (const [token, own] of groupBy(candidates, ([token]) => trimmedTextOf(token))) {
    const original = longestEntityRestoreText(own.map(([, text]) => textOf(text)));
    if (!token || !original) continue;
    // The canonical text is stored compact; the forms and the places know how it was written.
    const written = own
      .map(([, text]) => restoredForm(textOf(text)))
      .find((form) => form !== original && removeEntityTextSpaces(form) === original);
    chosen.set(token, written ?? original);
  }
  return chosen;
}

function placesOf({ occurrences }: PseudonymMappingTable, isProject: boolean): Place[] {
  return recordsIn(occurrences)
    .map(({ token, original, sourceFile, position, isPart }) => {
      const source = CELL_SOURCE.exec(textOf(sourceFile));
      return {
        token: trimmedTextOf(token),
        original: source ? textOf(original).trim() : restoredForm(textOf(original)),
        cell: source ? `${source[2]}:${source[3].toUpperCase()}` : undefined,
        document: isProject ? (source ? source[1] : textOf(sourceFile)) : undefined,
        start: isFiniteNumber(position?.start) ? position.start : undefined,
        isPart,
      };
    })
    .filter(({ token }) => token);
}

function planQueues(
  places: readonly Place[],
  chosen: ReadonlyMap<string, string>,
  isWorkbook: boolean,
): { queues: Queue[]; fallbacks: RestoreFallback[] } {
  const queues: Queue[] = [];
  const fallbacks: RestoreFallback[] = [];
  for (const [token, own] of groupBy(places, ({ token }) => token)) {
    if (isWorkbook && own.some(({ cell }) => !cell)) {
      fallbacks.push({ token, reason: 'excel-cell-anchor-missing', mappingCount: own.length });
    } else if (own.some(({ original }) => !original)) {
      fallbacks.push({ token, reason: 'occurrence-original-missing', mappingCount: own.length });
    } else {
      // Outside a workbook no place has a cell, which makes one queue of them.
      for (const [cell, within] of groupBy(own, ({ cell }) => cell)) {
        const [originals, ...others] = [...groupBy(within, ({ document }) => document).values()].map((same) =>
          originalsInOrder(same, isWorkbook),
        );
        // Which document comes back is not known here.
        if (others.some((other) => !isDeepStrictEqual(other, originals)))
          fallbacks.push({ token, reason: 'occurrence-count-mismatch', mappingCount: within.length });
        else if (originals.some((text) => text !== chosen.get(token)))
          queues.push({ token, cell, originals });
      }
    }
  }
  return { queues, fallbacks };
}

function originalsInOrder(places: readonly Place[], isWorkbook: boolean): string[] {
  const isPlaced = isWorkbook && places.every(({ start }) => start !== undefined);
  const ordered = isPlaced ? places.toSorted((a, b) => a.start! - b.start!) : places;
  return ordered.map(({ original }) => original);
}
