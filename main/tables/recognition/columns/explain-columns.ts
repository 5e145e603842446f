// Why a column is taken for what it is: for tools/why.mjs and tools/fit-columns.mjs.
import { groupBy } from '#shared/group-by.ts';
import type { SheetCell, SheetRegion } from '#shared/tables/workbook.ts';
import { plainCell } from '../plain-cells.ts';
import { type AnalysedSheet, analyzeExcelSheetStructure } from '../sheet-structure.ts';
import type { Column } from './column.ts';
import { columnsOf } from './columns-of-region.ts';
import { signsOf } from './evidence.ts';
import { evidenceFor, type Kind, weighed } from './judge.ts';

export interface SeenColumn {
  region: SheetRegion;
  col: number;
  column: Column;
  signs: string[];
  /** Of its first cell alone: many a table has no second row. */
  signsOfFirst: string[];
}

export function columnsIn(sheet: AnalysedSheet): SeenColumn[] {
  const rows = groupBy(
    sheet.cells.map(plainCell).filter(({ text }) => text.trim()),
    ({ row }) => row,
  );
  return analyzeExcelSheetStructure(sheet).flatMap((region) =>
    [...columnsOf(region, rows, sheet.name)].map(([col, column]) => ({
      region,
      col,
      column,
      signs: signsOf(column),
      signsOfFirst: signsOf({ ...column, cells: column.cells.slice(0, 1), roles: [] }),
    })),
  );
}

export interface Explanation {
  headings: readonly string[];
  kind: Kind;
  /** The kind that comes second. */
  other: Kind;
  /** What speaks for the kind and against the other one, the heaviest first. */
  evidence: { sign: string; weight: number }[];
}

/** undefined where the cell stands in no column. */
export function explainColumn(
  sheet: AnalysedSheet,
  { row, col }: Pick<SheetCell, 'row' | 'col'>,
): Explanation | undefined {
  const seen = columnsIn(sheet).find(
    ({ region: { range }, col: own }) => own === col && range.r1 <= row && row <= range.r2,
  );
  if (!seen) return undefined;
  const evidence = evidenceFor(seen.column);
  const { kind, weights } = weighed(evidence);
  const [other] = (Object.entries(weights) as [Kind, number][])
    .filter(([name]) => name !== kind)
    .sort((a, b) => b[1] - a[1])
    .map(([name]) => name);
  return {
    headings: seen.column.headings,
    kind,
    other,
    evidence: evidence
      .map(({ sign, weights: own }) => ({ sign, weight: (own[kind] ?? 0) - (own[other] ?? 0) }))
      .filter(({ weight }) => weight !== 0)
      .sort((a, b) => Math.abs(b.weight) - Math.abs(a.weight)),
  };
}
