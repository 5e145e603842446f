// What is long in a snapshot, cut out of it. Each part is named by the digest of its JSON, so that after one decision
// the few that are new can be told from all the others, which lie in the recovery point already.

import { isEncodedOnce } from '../encoded-json.ts';
import { fnv1a } from '../fnv-hash.ts';
import { joinBytes } from '../join-bytes.ts';
import { type Fields, isObject } from '../unknown-values.ts';

const LONG_TEXT = 4096;
const LONG_LIST = 64;
/** Of a row's JSON. */
const LEAST_LENGTH = 24 * 1024;
/** One item in so many may end a row. */
const ROW_ENDS = 16;
const SAMPLE_LENGTH = 96;
const MOST_GROUP_BYTES = 512 * 1024;
const ID_BYTES = 18;
const encoder = new TextEncoder();

type Path = (string | number)[];

/** Where the outline has null or an empty list, and the parts that belong there. */
export type Gap = [path: Path, ids: string[]];

export type PartLength = [id: string, length: number];

/** The JSON of each by its id. Most are never asked for. */
export type Parts = Map<string, () => Uint8Array>;

export interface CutSnapshot<Snapshot> {
  outline: Snapshot;
  gaps: Gap[];
  parts: Parts;
}

/** A value, or a row of a list's items. */
interface Piece {
  value: unknown;
  /** It has no row after it, and so ended where another might not. */
  isLast?: boolean;
  /** Until the piece has its id. */
  json?: string;
  id?: string;
}

interface Cut {
  path: Path;
  value: unknown;
  /** What it holds never changes. */
  isLasting: boolean;
}

/** Of the last snapshot. */
let lastTexts: ReadonlyMap<unknown, Piece> = new Map();

/** Of a copy that nobody changes, since others get their turn between two parts. */
export async function cutSnapshot<Snapshot extends { documents: readonly unknown[] }>(
  snapshot: Snapshot,
  letOthersIn = async () => {},
): Promise<CutSnapshot<Snapshot>> {
  const cuts: Cut[] = [];
  const { documents, ...rest } = snapshot;
  const outline = {
    ...(cutOut(rest, [], cuts) as object),
    // Never a part of their own: whoever lists the points reads what they are.
    documents: documents.map((document, at) => cutOut(document, ['documents', at], cuts)),
  } as unknown as Snapshot;
  const parts: Parts = new Map();
  const gaps: Gap[] = [];
  const texts = new Map<unknown, Piece>();
  for (const { path, value, isLasting } of cuts) {
    const ids: string[] = [];
    for (const piece of piecesOf(value, isLasting)) {
      if (typeof value === 'string') texts.set(value, piece);
      ids.push(await nameOf(piece, parts));
      await letOthersIn();
    }
    gaps.push([path, ids]);
  }
  lastTexts = texts;
  return { outline, gaps, parts };
}

/** Those that are not stored yet, as many at a time as the page can send without a stop. One group at least. */
export function* groupsOf(parts: Parts, stored: ReadonlySet<string> = new Set()) {
  let group: [id: string, bytes: Uint8Array][] = [];
  let size = 0;
  for (const [id, encode] of parts) {
    if (stored.has(id)) continue;
    const bytes = encode();
    if (size > 0 && size + bytes.length > MOST_GROUP_BYTES) {
      yield joined(group);
      [group, size] = [[], 0];
    }
    group.push([id, bytes]);
    size += bytes.length;
  }
  yield joined(group);
}

function joined(group: readonly [id: string, bytes: Uint8Array][]) {
  return {
    parts: group.map(([id, { length }]): PartLength => [id, length]),
    partBytes: joinBytes(group.map(([, bytes]) => bytes)),
  };
}

/** Puts the parts back into the outline itself. Answers the gaps whose parts are not all there. */
export function fillGaps(outline: object, gaps: readonly Gap[], parts: ReadonlyMap<string, unknown>): Gap[] {
  return gaps.filter(([path, ids]) => {
    if (!ids.every((id) => parts.has(id))) return true;
    const holder = path
      .slice(0, -1)
      .reduce<unknown>((value, key) => (value as Fields)[key], outline) as Fields;
    const last = path[path.length - 1];
    const values = ids.map((id) => parts.get(id));
    holder[last] = Array.isArray(holder[last]) ? values.flat() : values[0];
    return false;
  });
}

function cutOut(value: unknown, path: Path, cuts: Cut[], isLasting = false): unknown {
  if (typeof value === 'string' && value.length >= LONG_TEXT) {
    cuts.push({ path, value, isLasting });
    return null;
  }
  if (!isObject(value)) return value;
  const isWhole = isLasting || isEncodedOnce(value);
  if (Array.isArray(value)) {
    if (value.length < LONG_LIST) return value.map((item, at) => cutOut(item, [...path, at], cuts));
    cuts.push({ path, value, isLasting: isWhole });
    return [];
  }
  if (isLasting) {
    cuts.push({ path, value, isLasting });
    return null;
  }
  return Object.fromEntries(
    Object.entries(value).map(([field, member]) => [field, cutOut(member, [...path, field], cuts, isWhole)]),
  );
}

/** By the record itself, or by the first of a row. */
const knownPieces = new WeakMap<object, Piece>();
const knownPiece = (key: unknown) => (isObject(key) ? knownPieces.get(key) : undefined);

function remember(key: unknown, piece: Piece): Piece {
  if (isObject(key)) knownPieces.set(key, piece);
  return piece;
}

/** Those of a list are made one by one, as they are asked for. */
function piecesOf(value: unknown, isLasting: boolean): Iterable<Piece> {
  if (Array.isArray(value)) return rowsOf(value, isLasting);
  return [lastTexts.get(value) ?? knownPiece(value) ?? remember(value, { value })];
}

const knownRows = new WeakMap<readonly unknown[], Piece[]>();

/** The items themselves say where a row ends, so that one more or less changes only the row around it. */
function* rowsOf(list: readonly unknown[], isLasting: boolean): Generator<Piece> {
  const known = isLasting ? knownRows.get(list) : undefined;
  if (known) return yield* known;
  const rows: Piece[] = [];
  for (let start = 0; start < list.length; ) {
    const earlier = isLasting ? knownPiece(list[start]) : undefined;
    const row = earlier && standsAt(earlier, list, start) ? earlier : rowAt(list, start);
    if (isLasting) remember(list[start], row);
    rows.push(row);
    start += (row.value as unknown[]).length;
    yield row;
  }
  if (isLasting) knownRows.set(list, rows);
}

function standsAt({ value, isLast }: Piece, list: readonly unknown[], start: number): boolean {
  if (!Array.isArray(value) || (isLast && start + value.length !== list.length)) return false;
  return value.every((item, at) => item === list[start + at]);
}

function rowAt(list: readonly unknown[], start: number): Piece {
  const items: string[] = [];
  for (let length = 0, isEnd = false; !isEnd && start + items.length < list.length; ) {
    const item = JSON.stringify(list[start + items.length] ?? null);
    items.push(item);
    length += item.length;
    isEnd = length >= LEAST_LENGTH && mayEndRow(item);
  }
  const end = start + items.length;
  return { value: list.slice(start, end), isLast: end === list.length, json: `[${items.join()}]` };
}

/** By the hash's upper bits: its lower ones are often the same for all items of a list. */
const mayEndRow = (text: string): boolean => fnv1a(text.slice(0, SAMPLE_LENGTH)) < 2 ** 32 / ROW_ENDS;

async function nameOf(piece: Piece, parts: Parts): Promise<string> {
  const encode = () => encoder.encode(piece.json ?? JSON.stringify(piece.value));
  if (piece.id) {
    parts.set(piece.id, encode);
    return piece.id;
  }
  const bytes = encode();
  piece.json = undefined;
  const digest = new Uint8Array(await crypto.subtle.digest('SHA-256', bytes));
  piece.id = btoa(String.fromCharCode(...digest.subarray(0, ID_BYTES)));
  parts.set(piece.id, () => bytes);
  return piece.id;
}
