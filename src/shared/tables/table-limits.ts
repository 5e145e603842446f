/** Limits of spreadsheets that the page and stored reviews know, too. The others stand in main/tables/table-limits.ts. */
export const TABLE_LIMITS = {
  cells: 20_000_000,
  /** Excel's own. */
  cellText: 32_767,
  /** A ledger of 100,000 rows has a name, a phone and an identity number in each. */
  marks: 500_000,
  /** Under the pictures that are masked. */
  coveredCells: 200_000,
  /** For one operation of the page. */
  readCells: 200_000,
  /** Of a recognition, each with so many characters at most. */
  ranges: 200_000,
  rangeText: 2_000_000,
} as const;

/** Of the format itself. */
export const MAX_SHEET_ROWS = 1_048_576;
export const MAX_SHEET_COLUMNS = 16_384;

/** 20 万 */
export function inTenThousands(count: number): string {
  return `${count / 10_000} 万`;
}
