/*
 * Saves projects with the V3 helpers, opens them again and asks the indexes of findings and
 * project lists for records by key or by page. Some tests check the answers, some the saves that
 * go through without an index, and the others change a stored file and open it. An index is an
 * extra beside the list it was made from: where it can't be had, the reader gives `undefined` and
 * the list still reads whole.
 */
import { randomBytes } from 'node:crypto';
import { fileURLToPath } from 'node:url';
import { expect, test } from 'vitest';
import { sha256 } from '#main/base/sha256.ts';
import { codedError } from '#shared/errors.ts';
import {
  type Forgery,
  forge,
  newFilePath,
  openV3,
  PROJECT_MODE,
  saveAndOpenV3,
  saveV3,
} from '#tests/helpers/documents/v3-files.ts';
import {
  projectOf,
  SECRET_NAME,
  scanDocument,
  sourceBytesOf,
  sourceOf,
  storedProject,
} from '#tests/helpers/review-files.ts';
import { V3_LIMITS } from './primitives/limits.ts';

/** Its indexes have longer lines, and the findings under their pages too. */
const STORED = fileURLToPath(new URL('../../../../tests/documents/stored/review-v3.qav', import.meta.url));

function scanWith(entities: unknown[], changes: object = {}) {
  const document = scanDocument('a');
  return { ...document, review: { ...document.review, entities }, ...changes };
}

test('a finding is found by its id, by its number and under each of its pages', async () => {
  // Chosen to collide: `x` stands twice, one finding has no id, one has a page below 1, and one
  // lies on pages 1 and 10 at once.
  const entities = [
    { id: 'x', pageNumber: 1 },
    { id: '张"\u2028', meta: { pageNumber: 1 }, anchor: { bboxes: [{ pageNumber: 10 }, {}] } },
    { id: 'x', pageNumber: -1 },
    { pageNumber: 2 },
  ];
  const reader = await saveAndOpenV3(projectOf([scanWith(entities)]));
  await reader.verifyAllEntries();
  const lookup = (await reader.openReviewLookup('a'))!;
  // Findings 0 and 2 share `x` and the first one answers. An unknown id such as `y` is left out of
  // the map.
  expect([...(await lookup.getMany('id', ['x', '张"\u2028', 'y']))].sort()).toEqual([
    ['x', 0],
    ['张"\u2028', 1],
  ]);
  for (const [ordinal, entity] of entities.entries()) {
    const key = String(ordinal);
    expect((await lookup.getMany('ordinal', [key])).get(key)).toEqual({ ordinal, entity });
  }
  const onPage = async (page: number) =>
    (await lookup.readPage(`page:${page}`, 0, 9)).items.map(({ value }) => value).sort();
  // Page 0 has finding 2, whose -1 is no page; finding 1 stands under page 1 by its meta and under
  // page 10 by its anchor's box; page 3 is empty, not an error.
  expect(await Promise.all([0, 1, 2, 3, 10].map(onPage))).toEqual([[2], [0, 1], [3], [], [1]]);
});

test('none of many findings is lost between the buckets', async () => {
  const count = 21_000;
  const entities = Array.from({ length: count }, (_, n) => ({ id: `e${n}`, pageNumber: 1 + (n % 12) }));
  const reader = await saveAndOpenV3(projectOf([scanWith(entities)]));
  const lookup = (await reader.openReviewLookup('a'))!;
  // Each finding gives one record by id, one by number and one for its single page: 63,000.
  expect(lookup.diagnostics()).toMatchObject({ records: 3 * count });
  // BucketPacker begins to reuse its buffers with the fifth bucket, so fewer would leave that
  // untried.
  expect(lookup.diagnostics().buckets).toBeGreaterThan(4);
  const found = new Map<string, unknown>();
  for (const half of [entities.slice(0, count / 2), entities.slice(count / 2)])
    for (const [id, ordinal] of await lookup.getMany(
      'id',
      half.map(({ id }) => id),
    ))
      found.set(id, ordinal);
  expect(entities.every(({ id }, ordinal) => found.get(id) === ordinal)).toBe(true);
  // The pages run from 1 to 12 in turn, so 21,000 / 12 = 1,750 findings fall on the first as on
  // the last.
  expect((await lookup.readPage('page:1', 0, 1)).total).toBe(count / 12);
  expect((await lookup.readPage('page:12', 0, 1)).total).toBe(count / 12);
});

test('each list of a project has an index, unless its keys are invalid or repeated', async () => {
  // `defaultMapping` has an empty key and `mergedInto` has `k` twice, so these two are missing
  // from the names below. Plain strings and objects with a `key` can be indexed as well as pairs.
  const projectModeSnapshot = {
    ...PROJECT_MODE,
    defaultMapping: [['', '甲']],
    mergedInto: [
      ['k', 1],
      ['k', 2],
    ],
    detachedMergedKeys: ['李四'],
    entityOccurrences: [{ key: 'k', places: [1] }],
  };
  const reader = await saveAndOpenV3(projectOf([], { projectModeSnapshot }));
  expect(Object.keys(reader.manifest.global.projectModeLookups ?? {})).toEqual([
    'sharedMapping',
    'typeCounters',
    'mergeSnapshots',
    'fileOverrides',
    'detachedMergedKeys',
    'entityOccurrences',
  ]);
  const lookup = await reader.openProjectLookup('sharedMapping');
  expect(await lookup?.getMany('sharedMapping', ['name:李四', 'k'])).toEqual(
    new Map([['name:李四', ['name:李四', '乙']]]),
  );
  expect(await reader.openProjectLookup('mergedInto')).toBeUndefined();
  await expect(reader.openProjectLookup('other' as never)).rejects.toMatchObject({
    code: 'QAV_V3_COLLECTION_INVALID',
  });
  expect(await reader.readProjectMode()).toMatchObject(projectModeSnapshot);
});

// The last row fits the list but not an index: around its text the finding has 20 bytes of JSON,
// which makes it 10 shorter than `maxLineBytes`, and `{"namespace":"`, with which BucketPacker
// begins a line, takes 14 by itself.
test.each<[string, unknown[], object]>([
  ['other than a PDF', [{ id: 'x' }], { fileKind: 'docx' }],
  ['without findings', [], {}],
  ['with a finding that is no record', [{ id: 'x' }, 7], {}],
  ['with an id that no index takes', [{ id: 'x'.repeat(1_000_001) }], {}],
  ['with a finding that fills a line', [{ id: 'x', text: 'x'.repeat(V3_LIMITS.maxLineBytes - 30) }], {}],
])('a document %s is saved without an index', async (_name, entities, changes) => {
  const reader = await saveAndOpenV3(projectOf([scanWith(entities, changes)]));
  expect(await reader.openReviewLookup('a')).toBeUndefined();
  expect((await reader.readDocument('a')).review.entities).toEqual(entities);
});

test('a save that finds no room does without its indexes', async () => {
  let isFull = true;
  const bytes = sourceBytesOf('a');
  // Fails once and then works, so the save can only succeed by opening its source a second time.
  const open = () => {
    if (isFull) {
      isFull = false;
      throw codedError('ENOSPC', 'no space left');
    }
    return sourceOf(bytes).open();
  };
  const filePath = await newFilePath();
  const projectModeSnapshot = PROJECT_MODE;
  const sources = { a: { uncompressedBytes: bytes.length, open } };
  const manifest = await saveV3(filePath, projectOf([scanDocument('a')], { projectModeSnapshot }), {
    sources,
  });
  const reader = await openV3(filePath);
  expect(reader.manifest).toEqual(manifest);
  expect([await reader.openReviewLookup('a'), await reader.openProjectLookup('sharedMapping')]).toEqual([
    undefined,
    undefined,
  ]);
  expect(await reader.readProjectMode()).toMatchObject(PROJECT_MODE);
});

const isReviewBucket = (name: string) => name.startsWith('documents/a/lookups/');

test('an index of an earlier version still answers', async () => {
  const reader = await openV3(STORED);
  const lookup = (await reader.openReviewLookup('a'))!;
  expect(await lookup.getMany('id', ['e0'])).toEqual(new Map([['e0', 0]]));
  // In this stored index the record under a page has the finding's number as its key and holds the
  // finding itself; in the first test a page gives bare numbers.
  expect((await lookup.getMany('page:1', ['0'])).get('0')).toMatchObject({ entity: { text: SECRET_NAME } });
  const names = await reader.openProjectLookup('sharedMapping');
  expect((await names?.getMany('sharedMapping', ['name:李四']))?.get('name:李四')).toEqual([
    'name:李四',
    '乙',
  ]);
});

// The changes touch only the index of document `a`, so the index of `b` has to open as before.
test.each<[string, Forgery]>([
  [
    'lost its bucket',
    (_, entries) => [...entries.keys()].filter(isReviewBucket).map((name) => entries.delete(name)),
  ],
  [
    'has a longer bucket',
    (_, entries) =>
      [...entries.keys()].filter(isReviewBucket).map((name) => entries.set(name, `${entries.get(name)}\n`)),
  ],
  ['nothing describes', ({ documents: [a] }) => delete a.reviewLookup],
  ['is no record', ({ documents: [a] }) => Object.assign(a, { reviewLookup: 'x' })],
  [
    'belongs to other findings',
    ({ documents: [a] }) => Object.assign(a.reviewLookup!, { sourceFingerprint: '0'.repeat(64) }),
  ],
  ['counts more than there is', ({ documents: [a] }) => a.reviewLookup!.idRecords++],
  [
    'has a bucket that is too large',
    ({ documents: [a] }, entries) => {
      // Length and hash are set to match the new bytes, so they can't be what gives the bucket
      // away; its size is one byte above `maxLineBytes`.
      const [bucket] = a.reviewLookup!.buckets;
      const bytes = randomBytes(V3_LIMITS.maxLineBytes + 1);
      entries.set(`documents/a/lookups/review/${bucket.name}`, bytes);
      Object.assign(bucket, { bytes: bytes.length, sha256: sha256(bytes) });
    },
  ],
  [
    'names a file elsewhere',
    ({ documents: [a] }) => Object.assign(a.reviewLookup!.buckets[0], { name: '../x' }),
  ],
])('a review opens whole when its index %s', async (_name, change) => {
  const reader = await openV3(await forge(STORED, change));
  expect(await reader.openReviewLookup('a')).toBeUndefined();
  expect(await reader.openReviewLookup('b')).toBeDefined();
  // An index that was dropped on opening must not count as damage to the project.
  await reader.verifyAllEntries();
  for (const document of storedProject().documents)
    expect(await reader.readDocument(document.id)).toMatchObject(document);
});

test('of the indexes of a project only those that hold are left', async () => {
  const { projectModeLookups: known } = (await openV3(STORED)).manifest.global;
  const path = await forge(STORED, ({ global }) => {
    const lookups: Record<string, unknown> = global.projectModeLookups!;
    // One known name gets the index of another list and one unknown name gets a real index; both
    // must go while the rest stay as stored.
    Object.assign(lookups, { sharedMapping: lookups.typeCounters, other: lookups.typeCounters });
  });
  const { sharedMapping: _replaced, ...sound } = known!;
  expect((await openV3(path)).manifest.global.projectModeLookups).toEqual(sound);
});

test('a changed index gives no wrong answer, and is found when the file is read back', async () => {
  const reader = await openV3(
    await forge(STORED, (_, entries) => {
      for (const [name, bytes] of entries)
        if (isReviewBucket(name)) entries.set(name, String(bytes).replace(SECRET_NAME, '司马相如'));
    }),
  );
  // Here the index still opens, unlike with the longer bucket above; the changed bytes show when
  // they are read, as an error instead of a false answer.
  await expect((await reader.openReviewLookup('a'))?.getMany('id', ['e0'])).rejects.toMatchObject({
    code: 'QAV_V3_INDEX_INTEGRITY',
  });
  await expect(reader.verifyAllEntries()).rejects.toMatchObject({ code: 'QAV_V3_VERIFY_FAILED' });
  expect(await reader.readDocument('a')).toMatchObject(scanDocument('a', { pages: 2 }));
});
