// Finds the entities in tables and diagrams that a page shows but its text doesn't know of.

import { turnTaker } from '#main/base/long-work.ts';
import type { NameSearch } from '#main/engine/name-search.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { bottomOf } from '#shared/geometry/box-math.ts';
import { groupBy } from '#shared/group-by.ts';
import { detectTableCellEntities } from '../cells/cell-entities.ts';
import { detectRelationDiagramEntities, type VisualSourceLabel } from '../diagrams/equity-diagrams.ts';
import { outranks } from '../evidence-precedence.ts';
import { compactLayoutText } from '../layout/layout-text.ts';
import { type LayoutToken, unpackAssemblyMemberTokens } from '../layout/layout-tokens.ts';
import { tableCellKey } from '../word/docx-tables.ts';
import { isPartOfTable } from './continued-tables.ts';
import { collectVisualTableEvidence } from './table-evidence.ts';
import {
  excludeDenied,
  excludeNonAmounts,
  excludeRegistrations,
  NUMBER_TYPES,
  placeMatch,
  type ScannedText,
} from './visual-cell-records.ts';
import { dedupeVisualTableMatches } from './visual-duplicates.ts';
import {
  annotateVisualTableContext,
  isEnterpriseTypeCell,
  labelledTables,
  type PageBefore,
  registrationColumnKind,
} from './visual-table-context.ts';
import type { VisualTableCell, VisualTableRegion } from './visual-table-records.ts';
import { reconstructVisualTables } from './visual-tables.ts';

export interface VisualTableResult {
  cells: VisualTableCell[];
  matches: PIIMatch[];
  /** Numbers that must stay readable. */
  amountExclusions: PIIMatch[];
}

/** For callers outside the application. */
export interface VisualTableDetectionOptions {
  /** Without any, all pages are searched. The other pages still tell how their tables go on. */
  targetPageNumbers?: ReadonlySet<number>;
  /** Counts the pages, or the tables where these are searched one by one; during each also its readings by the model. */
  onProgress?: (done: number, total: number, readingsDone?: number, readings?: number) => void;
  /** Has the tables searched one by one, and is waited for after each. */
  onTableProcessed?: (table: ProcessedTable, done: number, total: number) => Promise<void> | void;
}

/**
 * Cells, matches and exclusions are those of one table.
 */
export interface ProcessedTable extends VisualTableResult {
  /** All tables, not only this one. */
  regions: VisualTableRegion[];
}

type PageResult = Pick<VisualTableResult, 'matches' | 'amountExclusions'>;

/**
 * Found stays empty until the page's cells have been searched, and finish reads it as it then is.
 */
interface SearchedPage {
  pageNumber: number;
  tokens: readonly LayoutToken[];
  cells: readonly VisualTableCell[];
  /** As the cells alone show it. */
  found: readonly PIIMatch[];
}

/** 第 1 页 */
const MOST_IN_FOOTER = 2;

/** Searches the tables of a document page by page. What only the whole document says about them comes at the end. */
export class VisualTableSearch {
  readonly #sourceLabel: VisualSourceLabel;
  readonly #search: NameSearch;
  readonly #pages: SearchedPage[] = [];
  /**
   * Gives the next table its id, so that ids don't repeat from page to page.
   */
  #tableCount = 0;
  /**
   * What the page read last leaves behind. It counts for the next page only if the page numbers
   * follow each other directly.
   */
  #before: PageBefore | undefined;

  constructor(sourceLabel: VisualSourceLabel, search: NameSearch) {
    this.#sourceLabel = sourceLabel;
    this.#search = search;
  }

  /** To be called in the order of the pages, without having to wait for the page before. Answers its cells. */
  async add(pageNumber: number, tokens: readonly LayoutToken[]): Promise<readonly VisualTableCell[]> {
    // Reading runs before the first await. Calls that overlap therefore still update the table
    // count and the page before in the order in which they were made.
    const { page } = this.#read(pageNumber, tokens);
    // Evidence from this page alone serves to spare the name model some cells. It is collected
    // again over all pages in finish, so every add must have settled by then for its findings to
    // be included.
    page.found = await this.#searchCells(page.cells, collectVisualTableEvidence(page.cells));
    return page.cells;
  }

  #read(pageNumber: number, tokens: readonly LayoutToken[]) {
    const left = this.#before?.pageNumber === pageNumber - 1 ? this.#before.tables : [];
    // A row is the last of its page if at most two tokens start at or below its bottom edge, which
    // leaves room for a footer. With three tokens below it, it isn't.
    const isLast = ({ bbox }: VisualTableRegion) =>
      tokens.filter((token) => token.bbox.y >= bottomOf(bbox)).length <= MOST_IN_FOOTER;
    const regions = reconstructVisualTables(tokens, {
      firstTableId: this.#tableCount,
      isPart: (row) => isPartOfTable(row, left, isLast(row)),
    });
    this.#tableCount += regions.length;
    // The field still describes the previous page here and may be replaced only afterwards.
    const { cells, left: before } = annotateVisualTableContext(pageNumber, regions, tokens, this.#before);
    this.#before = before;
    const page: SearchedPage = { pageNumber, tokens, cells, found: [] };
    this.#pages.push(page);
    return { page, regions };
  }

  #searchCells(
    cells: readonly VisualTableCell[],
    evidence: ReadonlyMap<string, PIIMatch[]>,
    onProgress?: (done: number, total: number) => void,
  ): Promise<PIIMatch[]> {
    // Cells whose whole text is already proven to be an organisation or an address are marked as
    // settled before the search. A name inside a longer text doesn't settle its cell.
    const confirmed = cells.map(tableCellKey).filter((key, at) => isConfirmed(cells[at], evidence.get(key)));
    return detectTableCellEntities(cells, '', this.#sourceLabel, this.#search, {
      anchorToBodyText: false,
      scansLongCells: true,
      confirmedSemanticCellKeys: new Set(confirmed),
      onProgress,
    });
  }

  /** @param fullText In which the tokens stand. */
  async finish(fullText: string, throwIfCancelled = () => {}): Promise<VisualTableResult> {
    const pages = this.#pages;
    const tokens = pages.flatMap((page) => page.tokens);
    const cells = pages.flatMap((page) => page.cells);
    // Collected over the whole document, so that a definition on page 3 can prove a name in a
    // table on page 1.
    const evidence = collectVisualTableEvidence(cells);
    const matches = detectRelationDiagramEntities(tokens, fullText, this.#sourceLabel);
    const amountExclusions: PIIMatch[] = [];
    const letOthersIn = turnTaker();
    for (const page of pages) {
      // Other work gets its turn first, and a cancellation that arrives meanwhile is noticed
      // before the next page is begun.
      await letOthersIn();
      throwIfCancelled();
      const onPage = this.#finishPage(page, evidence, fullText);
      matches.push(...onPage.matches);
      amountExclusions.push(...onPage.amountExclusions);
    }
    // Duplicates are removed once over everything, the diagrams' matches included.
    return { cells, matches: dedupeVisualTableMatches(matches), amountExclusions };
  }

  #finishPage(page: SearchedPage, evidence: ReadonlyMap<string, PIIMatch[]>, fullText: string): PageResult {
    // Cells name the pieces of joined tokens.
    const tokenById = new Map(unpackAssemblyMemberTokens(page.tokens).map((token) => [token.id, token]));
    const scan = { tokenById, fullText, sourceLabel: this.#sourceLabel };
    const known = knownCells(page.cells, evidence);
    const registrations = page.cells.filter((cell) => known.get(tableCellKey(cell))!.isRegistration);
    return {
      matches: matchesOnPage(page, known, scan),
      amountExclusions: [
        ...excludeNonAmounts(page.cells, scan),
        ...excludeDenied(page.cells, scan),
        ...excludeRegistrations(registrations, scan),
      ],
    };
  }

  /** In place of `add` and `finish`: all pages are known before the first is searched. */
  async searchAll(
    pages: Iterable<[number, readonly LayoutToken[]]>,
    fullText: string,
    { targetPageNumbers, onProgress, onTableProcessed }: VisualTableDetectionOptions,
  ): Promise<VisualTableResult> {
    // Reads every page, also those that aren't wanted, since headings and definitions there bear
    // on the wanted ones. No cell is searched yet.
    const regions = [...pages].flatMap(([pageNumber, tokens]) => this.#read(pageNumber, tokens).regions);
    const cells = this.#pages.flatMap((page) => page.cells);
    const evidence = collectVisualTableEvidence(cells);
    // An empty set counts like none at all: every page is searched.
    const targets = this.#pages.filter(
      ({ pageNumber }) => !targetPageNumbers?.size || targetPageNumbers.has(pageNumber),
    );
    // Makes a copy of the page for each of its tables, with the cells narrowed to that table. The
    // tokens remain those of the whole page, from which the matches are placed.
    const tablesOf = (page: SearchedPage) =>
      Array.from(groupBy(page.cells, ({ tableId }) => tableId).values(), (cells) => ({ ...page, cells }));
    const batches = onTableProcessed ? targets.flatMap(tablesOf) : targets;
    const tokens = targets.flatMap((page) => page.tokens);
    const matches = detectRelationDiagramEntities(tokens, fullText, this.#sourceLabel);
    const amountExclusions: PIIMatch[] = [];
    const letOthersIn = turnTaker();
    for (const [index, batch] of batches.entries()) {
      await letOthersIn();
      // Tells how many are done, so three batches start with 0, 1 and 2. While a batch is
      // searched, the same number is sent again together with the model's readings.
      onProgress?.(index, batches.length);
      const found = await this.#searchCells(batch.cells, evidence, (done, total) =>
        onProgress?.(index, batches.length, done, total),
      );
      const result = this.#finishPage({ ...batch, found }, evidence, fullText);
      matches.push(...result.matches);
      amountExclusions.push(...result.amountExclusions);
      // The caller's copy is freed of duplicates within its table. The raw matches are collected
      // separately, as duplicates may also lie in different batches or in a diagram.
      const table = { ...result, matches: dedupeVisualTableMatches(result.matches), cells: [...batch.cells] };
      // An error thrown by the callback ends the whole search here.
      await onTableProcessed?.({ ...table, regions }, index + 1, batches.length);
    }
    return { cells, matches: dedupeVisualTableMatches(matches), amountExclusions };
  }
}

export async function detectVisualTableEntities(
  tokens: readonly LayoutToken[],
  fullText: string,
  sourceLabel: VisualSourceLabel,
  search: NameSearch,
  options?: VisualTableDetectionOptions,
): Promise<VisualTableResult> {
  const tables = new VisualTableSearch(sourceLabel, search);
  const pages = groupBy(tokens, (token) => token.pageNumber);
  // Even an empty options object leads to searchAll. Without options the pages are searched one
  // after the other.
  if (options) return tables.searchAll(pages, fullText, options);
  for (const [pageNumber, page] of pages) await tables.add(pageNumber, page);
  return tables.finish(fullText);
}

/** A cell with what its table says about it. */
interface KnownCell {
  cell: VisualTableCell;
  evidence: readonly PIIMatch[];
  isEnterpriseType: boolean;
  isRegistration: boolean;
}

function matchesOnPage(
  { found }: SearchedPage,
  cells: ReadonlyMap<string, KnownCell>,
  scan: ScannedText,
): PIIMatch[] {
  const cellOf = ({ meta }: PIIMatch) => cells.get(tableCellKey(meta));
  // Only what the search found can be contradicted; the evidence itself is added unfiltered. The
  // check for kinds of company then applies to both.
  const matches = [
    ...found.filter((match) => !isContradicted(match, cellOf(match))),
    ...[...cells.values()].flatMap(({ evidence }) => evidence),
  ].filter((match) => match.type !== 'org_name' || !cellOf(match)?.isEnterpriseType);
  // The order matters. Numbers are cut first so that repeats can be recognised, and places come
  // last because they depend on the final wording. A match whose cell isn't known stays as it is.
  return dropRepeatedMatches(matches.map(cutToPhoneNumber)).map((match) => {
    const known = cellOf(match);
    return known ? placeMatch(match, known.cell, scan) : match;
  });
}

function knownCells(
  cells: readonly VisualTableCell[],
  evidence: ReadonlyMap<string, PIIMatch[]>,
): Map<string, KnownCell> {
  // Built once per table, as the labels of a cell are looked up in the grid and headers of its
  // whole table.
  const tables = new Map(labelledTables(cells).map((table) => [table.grid.tableId, table]));
  return new Map(
    cells.map((cell) => {
      const key = tableCellKey(cell);
      const table = tables.get(cell.tableId)!;
      return [
        key,
        {
          cell,
          evidence: evidence.get(key) ?? [],
          isEnterpriseType: isEnterpriseTypeCell(table, cell),
          isRegistration: registrationColumnKind(table, cell) !== undefined,
        },
      ];
    }),
  );
}

/** Whether the evidence explains the whole cell, so that the name model needn't read it. */
function isConfirmed({ text }: VisualTableCell, evidence: readonly PIIMatch[] = []): boolean {
  const whole = compactLayoutText(text);
  return evidence.some(
    ({ type, original }) =>
      (type === 'org_name' || type === 'address') && compactLayoutText(original) === whole,
  );
}

function isContradicted({ type, original }: PIIMatch, known: KnownCell | undefined): boolean {
  if (!known) return false;
  // In a column of registered numbers any number type is rejected, even if no evidence exists for
  // the cell. Elsewhere a proven match must outrank the found one.
  if (known.isRegistration && NUMBER_TYPES.has(type)) return true;
  const text = compactLayoutText(original);
  return known.evidence.some((proven) =>
    outranks({ type: proven.type, text: compactLayoutText(proven.original) }, { type, text }),
  );
}

// +86 13800138000, 0755-12345678
const PHONE_NUMBER = /(?:\+?86[- ]?)?(?:0\d{2,3}[- ]?\d{7,9}|1[3-9]\d{9})/;

/** Extensions and remarks after a number aren't part of it. */
function cutToPhoneNumber(match: PIIMatch): PIIMatch {
  // From 0755-12345678转8001 this takes 0755-12345678. Other types keep their extensions, and a
  // phone without a recognisable number stays whole.
  const number = match.type === 'phone' && PHONE_NUMBER.exec(match.original)?.[0];
  return number ? { ...match, original: number } : match;
}

function dropRepeatedMatches(matches: readonly PIIMatch[]): PIIMatch[] {
  const keyOf = ({ meta }: PIIMatch) => tableCellKey(meta);
  const digitsOf = ({ original }: PIIMatch) => original.replace(/\D/g, '');
  const numbers = groupBy(
    matches.filter(({ type }) => type === 'mobile' || type === 'landline'),
    keyOf,
  );
  const unique = new Map<string, PIIMatch>();
  for (const match of matches) {
    // Compares digits alone: a phone 0755-12345678 is contained in the landline 0755-12345678转8001
    // of the same cell and is dropped in favour of the more exact type.
    const isKnownNumber = () =>
      numbers.get(keyOf(match))?.some((number) => digitsOf(number).includes(digitsOf(match)));
    if (match.type === 'phone' && isKnownNumber()) continue;
    // The start within the cell is part of the key, so the same text standing twice in one cell
    // gives two matches.
    const key = `${keyOf(match)}:${match.type}:${match.meta.cellCompactStart}:${match.original}`;
    const known = unique.get(key);
    // On equal confidence the first stays, which is the found match rather than the evidence,
    // because found matches come first in the list.
    if (!known || match.confidence > known.confidence) unique.set(key, match);
  }
  return [...unique.values()];
}
