import type { CellRange } from './recognition-progress.ts';

export function anyRangeIntersectsRange(ranges: readonly CellRange[], range: CellRange): boolean {
  return ranges.some(
    ({ r1, r2, c1, c2 }) => r1 <= range.r2 && range.r1 <= r2 && c1 <= range.c2 && range.c1 <= c2,
  );
}

export function anyRangeContainsCell(ranges: readonly CellRange[], row: number, column: number): boolean {
  return anyRangeIntersectsRange(ranges, { r1: row, r2: row, c1: column, c2: column });
}
