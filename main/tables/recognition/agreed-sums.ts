// Arithmetic shows in one piece of a table that a column holds sums, and in the next, where nothing was paid back, it doesn't. What most
// pieces show holds for all.
import type { SheetCell, SheetRegion } from '#shared/tables/workbook.ts';
import { isSilent } from './header-fields.ts';
import { isMeasured } from './measured-columns.ts';
import { isNumber } from './related-sums.ts';

/** So many rows of a piece tell whether it has numbers in a column. */
const SAMPLE_ROWS = 5;

interface Pieces {
  withSums: number;
  /** With numbers that seem to be none. */
  withOthers: number;
}

const isOpen = (field: string | undefined): boolean => !field || isSilent(field);

export class AgreedSums {
  readonly #tables = new Map<string, Map<number, Pieces>>();
  readonly #areBlocks: boolean;
  /** By the first row of each block that goes on with the one above: where its list began. */
  readonly #began = new Map<number, number>();

  /** `areBlocks`: a long list was cut anywhere, and goes on without headings too. */
  constructor(areBlocks: boolean) {
    this.#areBlocks = areBlocks;
  }

  /** `rows` are those of the sheet, or of a block of it, whose first ones may go on with those from `began` on. */
  learn(region: SheetRegion, rows: ReadonlyMap<number, readonly SheetCell[]>, began = region.range.r1): void {
    if (began < region.range.r1) this.#began.set(region.range.r1, began);
    const key = this.#tableOf(region);
    if (key === undefined) return;
    const { r1, r2, c1, c2 } = region.range;
    const header = region.headerRows.findLast((row) => row <= r2) ?? -1;
    const first = Math.max(r1, header + 1);
    const numbers = new Set<number>();
    for (let row = first; row <= r2 && row < first + SAMPLE_ROWS; row++)
      for (const cell of rows.get(row) ?? [])
        if (c1 <= cell.col && cell.col <= c2 && isNumber(cell)) numbers.add(cell.col);
    const table = this.#tables.get(key) ?? new Map<number, Pieces>();
    this.#tables.set(key, table);
    for (const col of new Set([...numbers, ...Object.keys(region.fields).map(Number)])) {
      const field = region.fields[col];
      const pieces = table.get(col) ?? { withSums: 0, withOthers: 0 };
      table.set(col, pieces);
      if (field === '金额') pieces.withSums += 1;
      else if (numbers.has(col)) pieces.withOthers += 1;
    }
  }

  settle(regions: readonly SheetRegion[]): void {
    for (const region of regions) {
      const { headers, fields } = region;
      for (const [col, { withSums, withOthers }] of this.#tables.get(this.#tableOf(region) ?? '') ?? [])
        if (
          withSums > 0 &&
          withSums >= withOthers &&
          isOpen(fields[col]) &&
          !isMeasured(headers[col]?.at(-1))
        )
          fields[col] = '金额';
    }
  }

  /** Equal headings make one table of what empty rows, titles or blocks have cut. */
  #tableOf({ headers, range }: SheetRegion): string | undefined {
    if (Object.keys(headers).length > 0) return JSON.stringify(headers);
    // Payments above an empty row say nothing of the pieces below it.
    return this.#areBlocks ? `${this.#began.get(range.r1) ?? range.r1}:${range.c1}` : undefined;
  }
}
