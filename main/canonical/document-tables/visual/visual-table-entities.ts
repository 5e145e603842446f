// Finds the entities in tables and diagrams that a page shows but its text doesn't know of.

import type { NameSearch } from '#main/engine/name-search.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { groupBy } from '#shared/group-by.ts';
import { detectTableCellEntities } from '../cells/cell-entities.ts';
import { detectRelationDiagramEntities, type VisualSourceLabel } from '../diagrams/equity-diagrams.ts';
import { outranks } from '../evidence-precedence.ts';
import { compactLayoutText } from '../layout/layout-text.ts';
import { type LayoutToken, unpackAssemblyMemberTokens } from '../layout/layout-tokens.ts';
import { tableCellKey } from '../word/docx-tables.ts';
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
  registrationColumnKind,
} from './visual-table-context.ts';
import type { VisualTableCell, VisualTableRegion } from './visual-table-records.ts';
import { reconstructVisualTables } from './visual-tables.ts';

export interface VisualTableResult {
  regions: VisualTableRegion[];
  cells: VisualTableCell[];
  matches: PIIMatch[];
  /** Numbers that must stay readable. */
  amountExclusions: PIIMatch[];
}

export interface VisualTableDetectionOptions {
  /** Without any, all pages are searched. The other pages still tell how their tables go on. */
  targetPageNumbers?: ReadonlySet<number>;
  /** While a batch runs, also how far its cells are read. */
  onProgress?: (done: number, total: number, itemsDone?: number, items?: number) => void;
  /** Has the tables searched one by one, and waits after each. */
  onTableProcessed?: (table: VisualTableResult, done: number, total: number) => Promise<void> | void;
}

type BatchResult = Pick<VisualTableResult, 'matches' | 'amountExclusions'>;

/** What all batches of one call read. */
interface Scan extends ScannedText {
  cells: readonly VisualTableCell[];
  evidence: ReadonlyMap<string, PIIMatch[]>;
  search: NameSearch;
}

export async function detectVisualTableEntities(
  tokens: readonly LayoutToken[],
  fullText: string,
  sourceLabel: VisualSourceLabel,
  search: NameSearch,
  { targetPageNumbers, onProgress, onTableProcessed }: VisualTableDetectionOptions = {},
): Promise<VisualTableResult> {
  const isTarget = ({ pageNumber }: { pageNumber: number }) =>
    !targetPageNumbers?.size || targetPageNumbers.has(pageNumber);
  const inDiagrams = detectRelationDiagramEntities(tokens.filter(isTarget), fullText, sourceLabel);
  const regions = reconstructVisualTables(tokens);
  const cells = annotateVisualTableContext(regions, tokens);
  const targets = cells.filter(isTarget);
  if (targets.length === 0) return { regions, cells, matches: inDiagrams, amountExclusions: [] };

  // Cells name the pieces of joined tokens.
  const tokenById = new Map(unpackAssemblyMemberTokens(tokens).map((token) => [token.id, token]));
  const evidence = collectVisualTableEvidence(cells);
  const scan: Scan = { cells, evidence, tokenById, fullText, sourceLabel, search };
  const batches = onTableProcessed ? [...groupBy(targets, ({ tableId }) => tableId).values()] : [targets];
  const inTables: BatchResult[] = [];
  for (const [index, batch] of batches.entries()) {
    onProgress?.(index, batches.length);
    const found = await detectVisualTableBatch(batch, scan, (done, total) =>
      onProgress?.(index, batches.length, done, total),
    );
    inTables.push(found);
    await onTableProcessed?.({ regions, cells: batch, ...found }, index + 1, batches.length);
  }
  return {
    regions,
    cells,
    matches: dedupeVisualTableMatches([...inDiagrams, ...inTables.flatMap(({ matches }) => matches)]),
    amountExclusions: inTables.flatMap(({ amountExclusions }) => amountExclusions),
  };
}

/** A cell with what its table says about it. */
interface KnownCell {
  cell: VisualTableCell;
  evidence: readonly PIIMatch[];
  isEnterpriseType: boolean;
  isRegistration: boolean;
}

async function detectVisualTableBatch(
  batch: readonly VisualTableCell[],
  scan: Scan,
  onProgress: (done: number, total: number) => void,
): Promise<BatchResult> {
  const cells = knownCells(batch, scan);
  const confirmed = [...cells].filter(([, { cell, evidence }]) => isConfirmed(cell, evidence));
  const detected = await detectTableCellEntities(batch, scan.fullText, scan.sourceLabel, scan.search, {
    anchorToBodyText: false,
    scansLongCells: true,
    semanticContextCells: scan.cells,
    confirmedSemanticCellKeys: new Set(confirmed.map(([key]) => key)),
    onProgress,
  });
  const cellOf = ({ meta }: PIIMatch) => cells.get(tableCellKey(meta));
  const matches = [
    ...detected.filter((match) => !isContradicted(match, cellOf(match))),
    ...[...cells.values()].flatMap(({ evidence }) => evidence),
  ].filter((match) => match.type !== 'org_name' || !cellOf(match)?.isEnterpriseType);

  const located = dropRepeatedMatches(matches.map(cutToPhoneNumber)).map((match) => {
    const known = cellOf(match);
    return known ? placeMatch(match, known.cell, scan) : match;
  });
  const registrations = batch.filter((cell) => cells.get(tableCellKey(cell))!.isRegistration);
  return {
    matches: dedupeVisualTableMatches(located),
    amountExclusions: [
      ...excludeNonAmounts(batch, scan),
      ...excludeDenied(batch, scan),
      ...excludeRegistrations(registrations, scan),
    ],
  };
}

function knownCells(batch: readonly VisualTableCell[], { evidence }: Scan): Map<string, KnownCell> {
  const tables = new Map(labelledTables(batch).map((table) => [table.grid.tableId, table]));
  return new Map(
    batch.map((cell) => {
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
function isConfirmed({ text }: VisualTableCell, evidence: readonly PIIMatch[]): boolean {
  const whole = compactLayoutText(text);
  return evidence.some(
    ({ type, original }) =>
      (type === 'org_name' || type === 'address') && compactLayoutText(original) === whole,
  );
}

function isContradicted({ type, original }: PIIMatch, known: KnownCell | undefined): boolean {
  if (!known) return false;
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
    const isKnownNumber = () =>
      numbers.get(keyOf(match))?.some((number) => digitsOf(number).includes(digitsOf(match)));
    if (match.type === 'phone' && isKnownNumber()) continue;
    const key = `${keyOf(match)}:${match.type}:${match.meta.cellCompactStart}:${match.original}`;
    const known = unique.get(key);
    if (!known || match.confidence > known.confidence) unique.set(key, match);
  }
  return [...unique.values()];
}
