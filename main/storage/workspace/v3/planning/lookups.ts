// The indexes by which a reader finds single records. Each is made of the bytes that the file will have. No file needs one:
// where an index would fail or pass a limit, the list has none.

import { randomBytes } from 'node:crypto';
import { KEY_BYTES } from '#main/storage/container/sealing.ts';
import { countRecords } from '#main/storage/disk-index/manifest.ts';
import { groupBy, pushToMultimap } from '#shared/group-by.ts';
import { fieldsOf } from '#shared/unknown-values.ts';
import { isFilledText, projectCollectionKey } from '../collection-keys.ts';
import {
  demand,
  documentEntries,
  type ProjectLookup,
  projectLookupFolder,
  type QavV3DocumentManifest,
  type ReviewLookup,
  segmentFingerprint,
} from '../layout.ts';
import { reviewEntityPages } from '../lookup-keys.ts';
import type { ProjectCollection } from '../primitives/fields.ts';
import { countItems, type SegmentDescriptor } from '../primitives/segments.ts';
import type { BucketLine } from './bucket-packer.ts';
import { keyHasher } from './key-hasher.ts';
import type { ArchivePlan } from './plan.ts';
import { bytesOf, PlannedList } from './planned-list.ts';

/** The whole list lies in memory while its index is made. */
const MAX_LIST_BYTES = 256 * 1024 ** 2;
/** Of a hash, which has 64. They nearly always decide its place, and a number takes less memory than the text. */
const FIRST_DIGITS = 12;
/** So many numbers of that length begin with the same two digits. */
const GROUP = 16 ** (FIRST_DIGITS - 2);

type HashOf = (key: string) => string;

/**
 * The lines are generated while they are being packed. The facts must be ready before that, and
 * end up beside the buckets in the lookup.
 */
interface IndexContent<Facts> {
  lines: Iterable<BucketLine>;
  facts: Facts;
}

/**
 * Indexes the findings in three ways: `id` leads to an ordinal, `ordinal` to the finding itself,
 * and `page:N` to the ordinals on that page. The namespaces are produced in ascending text order.
 */
export async function planReviewLookup(
  plan: ArchivePlan,
  { id, fileKind, collections, reviewEntityCount }: QavV3DocumentManifest,
): Promise<ReviewLookup | undefined> {
  const segments = collections['review.entities'] ?? [];
  if (fileKind !== 'pdf' || countItems(segments) !== reviewEntityCount) return undefined;
  return planLookup(plan, segments, documentEntries(id).lookupFolder, async (hashOf) => {
    const ordinalOf = new Map<string, number>();
    const byPage = new Map<string, number[]>();
    // One for each page of each finding: a finding on pages 2 and 3 adds 2.
    let pageRecords = 0;
    const list = await readList(plan, segments, (entity, ordinal) => {
      const pages = reviewEntityPages(entity);
      pageRecords += pages.size;
      // By what the sort keys start with, which decides their order: "page:10|" comes before "page:1|".
      for (const page of pages) pushToMultimap(byPage, `page:${page}|`, ordinal);
      const { id: key } = fieldsOf(entity);
      // Of two findings with one id the first counts.
      if (isFilledText(key) && !ordinalOf.has(key)) ordinalOf.set(key, ordinal);
    });
    const ids = [...ordinalOf.keys()];
    // These are places in `ids`, not ordinals. If the findings have the ids a, a and b, then `ids`
    // is [a, b], and b has place 1 but ordinal 2. Hence the way back through `ordinalOf`.
    const idOrder = await placesInOrder(plan, ids.length, (place) => hashOf(ids[place]));
    const order = await placesInOrder(plan, list.length, (place) => hashOf(String(place)));

    function* lines(): Generator<BucketLine> {
      for (const place of idOrder)
        yield { namespace: 'id', key: ids[place], value: String(ordinalOf.get(ids[place])) };
      // Where each ordinal stands in hash order: an order of 2, 0, 1 gives the ranks 1, 2, 0. The
      // page lists below sort by rank instead of hashing again, so this loop has to run before
      // them.
      const ranks = new Uint32Array(list.length);
      let rank = 0;
      for (const ordinal of order) {
        ranks[ordinal] = rank++;
        // The stored bytes are wrapped, not parsed and written again. The line's value reads
        // `{"ordinal":5,"entity":…}`.
        const value = { before: `{"ordinal":${ordinal},"entity":`, record: list.at(ordinal), after: '}' };
        yield { namespace: 'ordinal', key: String(ordinal), value };
      }
      for (const start of [...byPage.keys()].sort()) {
        const namespace = start.slice(0, -1);
        for (const ordinal of byPage.get(start)?.sort((a, b) => ranks[a] - ranks[b]) ?? [])
          yield { namespace, key: String(ordinal), value: String(ordinal) };
      }
    }
    const counts = { entityRecords: list.length, idRecords: ids.length, pageRecords };
    return { lines: lines(), facts: { layoutVersion: 2, ...counts } };
  });
}

/**
 * Unlike with findings, a repeated key isn't skipped: it throws, `planLookup` catches that, and
 * the collection gets no lookup.
 */
export async function planProjectLookup(
  plan: ArchivePlan,
  collection: ProjectCollection,
  segments: readonly SegmentDescriptor[],
): Promise<ProjectLookup | undefined> {
  return planLookup(plan, segments, projectLookupFolder(collection), async (hashOf) => {
    const known = new Set<string>();
    const list = await readList(plan, segments, (item) => {
      const key = projectCollectionKey(collection, item);
      demand(!known.has(key), 'QAV_V3_INDEX_DUPLICATE', '磁盘索引包含重复键或排序错误');
      known.add(key);
    });
    // Each record added exactly one key, as duplicates were refused, so a place in `keys` is also
    // the record's place in `list`.
    const keys = [...known];
    const order = await placesInOrder(plan, keys.length, (place) => hashOf(keys[place]));
    function* lines(): Generator<BucketLine> {
      for (const place of order) {
        const value = { before: '', record: list.at(place), after: '' };
        yield { namespace: collection, key: keys[place], value };
      }
    }
    return { lines: lines(), facts: {} };
  });
}

/**
 * Runs `read` to get the lines, packs them into buckets and describes these for the manifest. An
 * empty list, one that is too large, or an error on the way gives `undefined`, and the save goes
 * on without this lookup.
 */
async function planLookup<Facts extends object>(
  plan: ArchivePlan,
  segments: readonly SegmentDescriptor[],
  entryFolder: string,
  read: (hashOf: HashOf) => Promise<IndexContent<Facts>>,
): Promise<(ProjectLookup & Facts) | undefined> {
  const listBytes = segments.reduce((sum, { uncompressedBytes }) => sum + uncompressedBytes, 0);
  if (listBytes === 0 || listBytes > MAX_LIST_BYTES) return undefined;
  try {
    // New for each lookup, and stored with it in hex, because the same hashes can't be computed
    // without it.
    const hashKey = randomBytes(KEY_BYTES);
    const hashOf = keyHasher(hashKey);
    const { lines, facts } = await read(hashOf);
    const packed = await plan.buckets.pack(lines, hashOf);
    // Pushed only once all the lines are packed, so a failure while reading or packing leaves no
    // stray buckets in the plan.
    for (const { name, data } of packed) plan.entries.push({ name: `${entryFolder}/${name}`, data });
    const buckets = packed.map(({ data: _packed, ...bucket }) => bucket);
    return {
      schemaVersion: 1,
      hashKey: hashKey.toString('hex'),
      records: countRecords(buckets),
      buckets,
      sourceFingerprint: segmentFingerprint(segments),
      ...facts,
    };
  } catch {
    return undefined;
  }
}

async function readList(
  plan: ArchivePlan,
  segments: readonly SegmentDescriptor[],
  see: (record: unknown, place: number) => void,
): Promise<PlannedList> {
  const list = new PlannedList();
  for (const { entry } of segments) {
    // The segments must be in the plan before their lookup is made. The search runs from the end,
    // where the entries of a list that was just planned stand.
    const bytes = await bytesOf(plan.entries.findLast(({ name }) => name === entry));
    for (const record of list.add(bytes)) {
      see(record, list.length - 1);
      // Awaited only when there is a pause to wait for: an `await` for each record would be costly
      // in a long list.
      const pause = plan.buckets.letOthersIn();
      if (pause) await pause;
    }
  }
  return list;
}

/** Sorted by their hashes, in many short lists: one long one would let nobody else in. */
async function placesInOrder(
  plan: ArchivePlan,
  count: number,
  hashAt: (place: number) => string,
): Promise<Iterable<number>> {
  // Twelve hex digits are 48 bits, which a double holds exactly.
  const firstDigits = new Float64Array(count);
  for (let place = 0; place < count; place++) {
    firstDigits[place] = Number.parseInt(hashAt(place).slice(0, FIRST_DIGITS), 16);
    const pause = plan.buckets.letOthersIn();
    if (pause) await pause;
  }
  // Dividing by 16^10 leaves the first two digits, so there are at most 256 groups. A hash that
  // begins with "a3" falls into group 163.
  const groups = groupBy(firstDigits.keys(), (place) => Math.floor(firstDigits[place] / GROUP));
  // Equal first digits are rare. Then both hashes are made again and compared whole.
  const compare = (a: number, b: number) =>
    firstDigits[a] - firstDigits[b] || (hashAt(a) < hashAt(b) ? -1 : 1);
  function* inOrder() {
    // A group is sorted when the iteration reaches it, so the sorting is spread over the time in
    // which the lines are consumed.
    for (const start of [...groups.keys()].sort((a, b) => a - b))
      yield* groups.get(start)?.sort(compare) ?? [];
  }
  return inOrder();
}
