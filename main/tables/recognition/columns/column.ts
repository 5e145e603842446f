// What can be known of a column before anybody judges it.
import type { SheetCell } from '#shared/tables/workbook.ts';

/** "product": 数量 × 单价 is it. "total": it adds up others, or carries them on from row to row. */
export type Role = 'product' | 'factor' | 'total' | 'part';

export type Topic = 'sums' | 'counts' | 'totals';

export interface Column {
  /** What stands over it, top to bottom. */
  headings: readonly string[];
  /** Its first filled cells below them. */
  cells: readonly SheetCell[];
  /** The name of the sheet, and what stands alone above the table. */
  titles: readonly string[];
  /** Of what the headings of the other columns speak. */
  beside: ReadonlySet<Topic>;
  /** The words in front of its rows. */
  rows: readonly string[];
  /** What its numbers are to those of the other columns: "part", "part beside sums" */
  roles: readonly string[];
  /** The columns whose numbers these make together, or are made of. */
  addsUpWith: readonly number[];
}
