// What an action of the user changed in a list, kept so that it can be taken back. It holds the changed records only: a
// review may have hundreds of thousands.
import { doAtOnce, type LongWork, SHORT_STEPS } from '#shared/long-work.ts';

/** Without `before` it was added, without `after` it was taken out. */
export interface Change<Item> {
  before?: Item;
  after?: Item;
  /** Its place in the list, where it mostly still stands. */
  at: number;
}

interface Decided {
  id: string;
  type: string;
  text: string;
  deleted?: boolean;
  startOffset?: number;
  endOffset?: number;
  meta?: object;
}

export function changesBetween<Item>(
  before: readonly Item[],
  after: readonly Item[],
  keyOf: (item: Item) => string,
): Change<Item>[] {
  return doAtOnce(comparingWork(before, after, keyOf));
}

export function* comparingWork<Item>(
  before: readonly Item[],
  after: readonly Item[],
  keyOf: (item: Item) => string,
): LongWork<Change<Item>[]> {
  const changes: Change<Item>[] = [];
  const shorter = Math.min(before.length, after.length);
  let head = 0;
  // Most actions replace records in their places.
  for (; head < shorter; head++) {
    const [old, item] = [before[head], after[head]];
    if (old === item) continue;
    if (keyOf(old) !== keyOf(item)) break;
    changes.push({ before: old, after: item, at: head });
    if (head % SHORT_STEPS === 0) yield;
  }
  let tail = 0;
  while (tail < shorter - head && before.at(-1 - tail) === after.at(-1 - tail)) tail++;
  const earlier = new Map(before.slice(head, before.length - tail).map((item) => [keyOf(item), item]));
  for (let at = head; at < after.length - tail; at++) {
    const item = after[at];
    const old = earlier.get(keyOf(item));
    earlier.delete(keyOf(item));
    if (old !== item) changes.push({ before: old, after: item, at });
    if (at % SHORT_STEPS === 0) yield;
  }
  for (const gone of earlier.values()) changes.push({ before: gone, at: -1 });
  return changes;
}

interface UndoneChanges<Item> {
  entities: Item[];
  /** Those that are gone. */
  undone: Change<Item>[];
}

/** Leaves alone what something else has decided since. */
export function withoutChanges<Item extends Decided>(
  list: readonly Item[],
  changes: readonly Change<Item>[],
): UndoneChanges<Item> {
  return doAtOnce(undoingWork(list, changes));
}

export function* undoingWork<Item extends Decided>(
  list: readonly Item[],
  changes: readonly Change<Item>[],
): LongWork<UndoneChanges<Item>> {
  const undone: Change<Item>[] = [];
  const result: (Item | undefined)[] = [...list];
  let places: Map<string, number> | undefined;

  function placeOf(id: string | undefined, at: number): number {
    if (list[at]?.id === id) return at;
    places ??= new Map(list.map((item, place) => [item.id, place]));
    return places.get(id ?? '') ?? -1;
  }

  for (const change of changes) {
    yield;
    const { before, after, at } = change;
    const place = placeOf((before ?? after)?.id, at);
    const isAsLeft = after ? place >= 0 && isSameDecision(list[place], after) : place < 0;
    if (!isAsLeft) continue;
    undone.push(change);
    if (place >= 0) result[place] = before ? atPlaceOf(list[place], before, after) : foundAt(list[place]);
    else result.push(before);
  }
  return { entities: result.filter((item) => item !== undefined), undone };
}

const isLive = (item?: Decided) => !!item && !item.deleted;

/** What is masked again, and what is no longer masked, now that these changes are gone. */
export function effectOfUndoing<Item extends Decided>(undone: readonly Change<Item>[]) {
  const back = undone.flatMap(({ before, after }) =>
    before && isLive(before) && !isLive(after) ? before : [],
  );
  const gone = undone.flatMap(({ before, after }) =>
    after && isLive(after) && !isLive(before) ? after : [],
  );
  return { back, gone };
}

/** An addition that recognition would have made by now. */
function foundAt<Item extends Decided>(added: Item): Item | undefined {
  const { found } = (added.meta ?? {}) as { found?: Item };
  return found && { ...found, startOffset: added.startOffset, endOffset: added.endOffset };
}

/** Since then another recognition may have written the text anew, and moved the finding in it. */
function atPlaceOf<Item extends Decided>(now: Item, before: Item, after?: Item): Item {
  const { startOffset, endOffset } = now;
  const scanned = scannedPlaceOf(now);
  const isMoved =
    startOffset !== after?.startOffset ||
    endOffset !== after?.endOffset ||
    scanned?.markdownScanStart !== scannedPlaceOf(after)?.markdownScanStart;
  const stoodThere = before.startOffset === after?.startOffset && before.endOffset === after?.endOffset;
  if (!isMoved || !stoodThere) return before;
  return { ...before, startOffset, endOffset, ...(scanned && { meta: { ...before.meta, ...scanned } }) };
}

/** A finding in a Markdown file counts in its source, and is exported by its place in the text that was scanned. */
function scannedPlaceOf(item?: Decided) {
  const { markdownScanStart, markdownScanEnd } = (item?.meta ?? {}) as Record<string, unknown>;
  return markdownScanStart === undefined ? undefined : { markdownScanStart, markdownScanEnd };
}

/** A review that was shown again holds new records, and a box may have been measured anew. */
export function isSameDecision(a: Decided, b: Decided): boolean {
  return a === b || (a.type === b.type && a.text === b.text && !a.deleted === !b.deleted);
}
