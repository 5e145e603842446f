// Puts originals back in the place of pseudonym tokens, cell by cell: one token may stand for several written forms.
import { createHash } from 'node:crypto';
import { pseudonymSpelling, tokenSpellings } from '#main/entities/pseudonym-spelling.ts';
import { addedWords } from '#main/entities/word-pseudonyms.ts';
import { standsByItself } from '#shared/entities/sought-texts.ts';
import { replaceSpans } from '#shared/replace-spans.ts';
import { sheetNameKey, tableCellKey } from '#shared/tables/cell-address.ts';
import { applyCellReplacements, type TableEntity } from '#shared/tables/table-entities.ts';
import { inTenThousands, TABLE_LIMITS } from '#shared/tables/table-limits.ts';
import { type CellRestoreFallback, type TableRestoreCounts, TEXT_SHEET } from '#shared/tables/workbook.ts';
import { csvChunks, isLikeFormula, PROTECTED_FORMULA } from '../csv/write-csv.ts';
import { holdsFarReference } from '../formulas/live-formulas.ts';
import { tableLimit } from '../table-limits.ts';
import { isStreamed, type TableSource, withoutTextSheet } from '../table-source.ts';
import { holdsAddress, replaceLiterals } from '../xlsx/words-beside-cells.ts';
import { TEXT_TYPES, xlsxChunks } from '../xlsx/write-xlsx.ts';
import { TableMasks } from './table-masks.ts';
import { type FoundText, textFinder } from './text-finder.ts';

/** From token to original. */
export type RestoreMappings = Readonly<Record<string, string>>;
/** By cell key and token, the originals in their order in the cell. */
export type CellQueues = Readonly<Record<string, Record<string, string[]>>>;

/** By token, where it began in the cells of a CSV file. */
export type CsvStarts = Readonly<Record<string, readonly number[]>>;

/** By token, whether its cells held a number; where they differ, by the address of the cell. */
export type NumberTokens = Readonly<Record<string, boolean | Readonly<Record<string, boolean>>>>;

export interface TableRestoreOptions {
  cellQueues?: CellQueues;
  /** By token, where the links of its cells led; where they differ, by cell key. */
  linkTokens?: Readonly<Record<string, string | Readonly<Record<string, string>>>>;
  /** Missing for a copy that an earlier version wrote. */
  numberTokens?: NumberTokens;
  /** By token that may be a word, in how many places it left. */
  wordCounts?: Readonly<Record<string, number>>;
  /** Of a copy that left as a workbook there are none. */
  csvStarts?: CsvStarts;
  /** SHA-256 of the files that left as copies. */
  sourceHashes?: readonly string[];
}

/** 【, or any other with which a pseudonym may have come back. */
const BRACKET = /[【［[〔〖⟦]/;

interface RestoredChunks {
  counts: TableRestoreCounts;
  removed: ReadonlySet<string>;
  /** The texts in formulas that may keep a pseudonym. */
  leftInFormulas: ReadonlySet<string>;
  /** The same of the cells, for a table that is too large to be read again. */
  leftInCells?: ReadonlySet<string>;
  chunks: AsyncIterable<Uint8Array>;
}

interface CellRestorePlan {
  replacements: string[];
  fallbacks: CellRestoreFallback[];
  queued: number;
}

/** A cell that was edited so that one of its queues no longer fits takes all its originals from the mappings. */
function planExcelCellRestore(
  cellKey: string,
  found: readonly { token: string }[],
  mappings: RestoreMappings,
  cellQueues?: CellQueues,
): CellRestorePlan {
  const queues = Object.entries(cellQueues?.[cellKey] ?? {});
  const fallbacks = queues.flatMap(([token, queue]): CellRestoreFallback[] => {
    const documentCount = found.filter((one) => one.token === token).length;
    const isValid =
      Array.isArray(queue) && queue.length > 0 && queue.every((text) => typeof text === 'string' && text);
    if (!isValid)
      return [{ reason: 'excel-cell-queue-invalid', token, cellKey, documentCount, mappingCount: 0 }];
    const isWithinJoined = documentCount === 0 && found.some((one) => one.token.includes(token));
    if (queue.length === documentCount || isWithinJoined) return [];
    return [
      { reason: 'excel-cell-count-mismatch', token, cellKey, documentCount, mappingCount: queue.length },
    ];
  });
  const waiting = new Map(fallbacks.length > 0 ? [] : queues.map(([token, queue]) => [token, [...queue]]));
  return {
    replacements: found.map(({ token }) => waiting.get(token)?.shift() ?? mappings[token] ?? token),
    fallbacks,
    queued: found.filter(({ token }) => waiting.has(token)).length,
  };
}

/**
 * "'=甲方": the export of a CSV file keeps spreadsheet programs from running the pseudonym. Some values had an apostrophe
 * before, and their text then began one place further on.
 */
function hasAddedApostrophe(text: string, first: FoundText, csvStarts: CsvStarts | undefined): boolean {
  if (!csvStarts || !PROTECTED_FORMULA.test(text)) return false;
  const starts = csvStarts[first.text] ?? [];
  return starts.includes(first.start - 1) || !starts.includes(first.start);
}

/** Nothing where the pseudonym table doesn't say it. */
function heldNumber(
  cellRef: string,
  tokens: readonly string[],
  numberTokens: NumberTokens,
): boolean | undefined {
  const known = tokens.map((token) => {
    const own = Object.hasOwn(numberTokens, token) ? numberTokens[token] : {};
    return typeof own === 'boolean' ? own : own[cellRef];
  });
  return known.some((isNumber) => isNumber === undefined) ? undefined : known.every(Boolean);
}

function linkOf(
  cellKey: string,
  token: string,
  linkTokens: NonNullable<TableRestoreOptions['linkTokens']>,
): string | undefined {
  const own = Object.hasOwn(linkTokens, token) ? linkTokens[token] : '';
  return typeof own === 'string' ? own : own[cellKey];
}

/** Whoever returns a copy may have changed what its formulas load and send, so only the user's own file has them again. */
async function* restoredCsv(
  source: TableSource,
  masks: TableMasks,
  {
    sourceHashes,
    removed,
    signal,
  }: { sourceHashes: readonly string[]; removed: Set<string>; signal?: AbortSignal },
): AsyncGenerator<Uint8Array> {
  const asItWas = () => csvChunks(source, masks, { keepsFormulas: true, signal });
  if (sourceHashes.length > 0) {
    const hash = createHash('sha256');
    for await (const chunk of asItWas()) hash.update(chunk);
    if (sourceHashes.includes(hash.digest('hex'))) return yield* asItWas();
  }
  yield* csvChunks(source, masks, { isRestore: true, removed, signal });
}

/**
 * Text cells without a formula change, and the texts in formulas. What was no number stays a text, so that long numbers and
 * leading zeros survive. A formula that could send originals out becomes its saved result; `removed` names such things
 * once the chunks have been read.
 */
export async function restoredTable(
  source: TableSource,
  mappings: RestoreMappings,
  {
    cellQueues,
    numberTokens = {},
    linkTokens = {},
    wordCounts = {},
    csvStarts,
    sourceHashes = [],
    signal,
  }: TableRestoreOptions & { signal?: AbortSignal } = {},
): Promise<RestoredChunks> {
  const { spellings, tokenAt } = tokenSpellings(
    Object.keys(mappings).filter((token) => token.trim() && /[^*]/.test(token) && mappings[token]),
  );
  const findSpelled = textFinder(spellings);
  let words: ReadonlySet<string> = new Set();
  const find = (text: string): FoundText[] =>
    findSpelled(pseudonymSpelling(text)).flatMap((place) => {
      const token = tokenAt(text, place);
      return token && (!words.has(token) || standsByItself(text, place)) ? [{ ...place, text: token }] : [];
    });
  if (Object.keys(wordCounts).length > 0) {
    const found: string[] = [];
    for await (const { cells } of source.iterate(undefined, signal))
      for (const { text, formula } of cells)
        if (formula === undefined) found.push(...find(text).map((one) => one.text));
    words = addedWords(found, wordCounts);
  }
  const counts: TableRestoreCounts = { replacements: 0, restoreFallbacks: [], cellQueuedReplacements: 0 };
  const entities: TableEntity[] = [];
  const links = new Map<string, Map<string, string>>();
  let hasAddresses = false;
  const leftInFormulas = new Set<string>();
  const leftInCells = isStreamed(source) ? new Set<string>() : undefined;
  const markOn = (
    place: Pick<TableEntity, 'sheetId' | 'cellRef' | 'target'>,
    text: string,
    spans: readonly (FoundText & { replacement: string })[],
  ) => {
    for (const span of spans) {
      entities.push({
        ...place,
        ...span,
        text: text.slice(span.start, span.end),
        id: `restore-${entities.length}`,
        type: 'other',
        action: 'pseudonym',
        selected: true,
        deleted: false,
        manual: false,
      });
    }
  };
  const originalsIn = (text: string) =>
    find(text).map((one) => ({ ...one, replacement: mappings[one.text] }));
  let hasFormulas = Object.values(mappings).some(isLikeFormula);
  for await (const { sheetId, cells } of source.iterate(undefined, signal)) {
    for (const cell of cells) {
      hasFormulas ||= isLikeFormula(cell.text);
      for (const { text } of cell.literals) {
        const known = originalsIn(text);
        const own = holdsAddress(text) ? [] : known;
        counts.replacements += own.length;
        markOn({ sheetId, cellRef: cell.ref, target: 'formula' }, text, own);
        const rest = replaceSpans(
          text,
          own.map((one) => ({ ...one, replacement: '' })),
        );
        if (known.length > own.length || BRACKET.test(rest)) leftInFormulas.add(rest);
      }
      const found = cell.formula === undefined && TEXT_TYPES.includes(cell.type) ? find(cell.text) : [];
      if (leftInCells && BRACKET.test(cell.text)) {
        // The saved result of a formula follows the cells that it reads.
        const going = cell.formula === undefined ? found : find(cell.text);
        const rest = replaceSpans(
          cell.text,
          going.map((one) => ({ ...one, replacement: '' })),
        );
        if (BRACKET.test(rest)) leftInCells.add(rest);
      }
      if (found.length === 0) continue;
      hasAddresses ||= sheetId !== TEXT_SHEET.id && holdsFarReference(cell.text);
      const tokens = found.map(({ text }) => ({ token: text }));
      const key = tableCellKey(sheetId, cell.ref);
      const plan = planExcelCellRestore(key, tokens, mappings, cellQueues);
      const link = tokens.map(({ token }) => linkOf(key, token, linkTokens)).find(Boolean);
      if (link) links.set(sheetId, (links.get(sheetId) ?? new Map()).set(cell.ref, link));
      counts.restoreFallbacks.push(...plan.fallbacks);
      counts.cellQueuedReplacements += plan.queued;
      counts.replacements += found.length;
      const spans = found.map((span, index) => ({ ...span, replacement: plan.replacements[index] }));
      const [first] = spans;
      if (hasAddedApostrophe(cell.text, first, csvStarts)) {
        const text = cell.text.slice(0, first.start);
        if (text === "'") Object.assign(first, { text: text + first.text, start: 0 });
        else spans.unshift({ text, start: 0, end: text.length, replacement: text.slice(1) });
      }
      markOn({ sheetId, cellRef: cell.ref, target: 'value' }, cell.text, spans);
    }
    if (isStreamed(source) && entities.length > TABLE_LIMITS.marks)
      tableLimit(`回填内容超过 ${inTenThousands(TABLE_LIMITS.marks)}处，请分文件回填`);
  }
  const masks = new TableMasks(entities, source.book.date1904);
  await masks.readTexts(source, signal);
  const isCsv = source.book.sourceFormat === 'csv';
  const removed = new Set<string>();
  const replaceWords = (text: string) => {
    const own = masks.marksOn(text);
    if (own) return applyCellReplacements(text, own);
    return replaceSpans(text, originalsIn(text));
  };
  // 恒锐8月工资 had the company in short.
  const sheetNames = new Map<string, string>();
  for (const { id, name } of source.book.sheets) {
    const key = sheetNameKey(id);
    const own = cellQueues?.[key];
    if (!own) continue;
    // A queue may know the tab as a whole.
    const known = textFinder(Object.keys(own))(name);
    const others = find(name).filter(
      (one) => !known.some(({ start, end }) => one.start < end && start < one.end),
    );
    const found = [...known, ...others].sort((a, b) => a.start - b.start);
    const tokens = found.map(({ text }) => ({ token: text }));
    const { replacements } = planExcelCellRestore(key, tokens, mappings, cellQueues);
    const originals = found.map((one, index) => ({ ...one, replacement: replacements[index] }));
    sheetNames.set(name, replaceSpans(name, originals));
  }
  return {
    counts,
    removed,
    leftInFormulas,
    leftInCells,
    chunks: isCsv
      ? restoredCsv(source, masks, { sourceHashes: hasFormulas ? sourceHashes : [], removed, signal })
      : xlsxChunks(withoutTextSheet(source), masks, {
          // A header that is the pseudonym alone had a name of its own.
          replaceWords: (text, element) => (!element && sheetNames.get(text)) || replaceWords(text),
          removed,
          restore: {
            links,
            isCleaning: spellings.length === 0,
            hasAddresses,
            restoreFormula: (formula) =>
              replaceLiterals(
                formula,
                (words) => (holdsAddress(words) ? words : replaceWords(words)),
                (words) => leftInFormulas.add(words),
              ),
            heldNumber: (cellRef, written) => {
              const tokens = written.map((text) => tokenAt(text, { start: 0, end: text.length }) ?? text);
              return heldNumber(cellRef, tokens, numberTokens);
            },
          },
          signal,
        }),
  };
}
