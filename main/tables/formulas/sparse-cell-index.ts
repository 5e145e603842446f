import type { CellRange } from '#shared/tables/recognition-progress.ts';

const BUCKET_ROWS = 1024;

/** Tagged cells of one sheet. A search costs what the range holds, not what it spans. */
export class SparseCellIndex<Tag = string> {
  /** By column, bucket of rows, and row. */
  readonly #columns = new Map<number, Map<number, Map<number, Set<Tag>>>>();

  add(row: number, col: number, tag: Tag): void {
    const buckets = entryOf(this.#columns, col, () => new Map<number, Map<number, Set<Tag>>>());
    const rows = entryOf(buckets, bucketOf(row), () => new Map<number, Set<Tag>>());
    entryOf(rows, row, () => new Set<Tag>()).add(tag);
  }

  /** Ends, and answers true, as soon as `see` does. */
  visit({ r1, c1, r2, c2 }: CellRange, remove: boolean, see: (tags: ReadonlySet<Tag>) => boolean): boolean {
    const isEmptied = (inner: { size: number }) => remove && inner.size === 0;
    const inRows = (rows: Map<number, Set<Tag>>) => someBetween(rows, r1, r2, see, () => remove);
    const inBuckets = (buckets: Map<number, Map<number, Set<Tag>>>) =>
      someBetween(buckets, bucketOf(r1), bucketOf(r2), inRows, isEmptied);
    return someBetween(this.#columns, c1, c2, inBuckets, isEmptied);
  }
}

function bucketOf(row: number): number {
  return Math.floor(row / BUCKET_ROWS);
}

function entryOf<Value>(map: Map<number, Value>, key: number, create: () => Value): Value {
  const value = map.get(key) ?? create();
  map.set(key, value);
  return value;
}

/** Walks the keys of the span or those of the map, whichever are fewer. */
function someBetween<Value>(
  map: Map<number, Value>,
  first: number,
  last: number,
  test: (value: Value) => boolean,
  isDropped: (value: Value) => boolean,
): boolean {
  const passes = (key: number): boolean => {
    const value = map.get(key);
    if (value === undefined) return false;
    const passed = test(value);
    if (isDropped(value)) map.delete(key);
    return passed;
  };
  if (last - first < map.size) {
    for (let key = first; key <= last; key++) if (passes(key)) return true;
  } else {
    for (const key of map.keys()) if (key >= first && key <= last && passes(key)) return true;
  }
  return false;
}
