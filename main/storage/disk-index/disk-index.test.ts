/*
 * Runs the index and the external sort against real temporary folders, with limits so small that a
 * few dozen records already make many files. It covers building and queries, failed and cancelled
 * builds, archives, updates with leases, and sorting with a checkpoint. Failures are matched by
 * error code, and many tests also look at the folder, since files left behind or deleted too early
 * are as wrong as a bad answer.
 */
import { randomUUID } from 'node:crypto';
import { existsSync } from 'node:fs';
import { readdir, readFile, symlink, truncate, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { Readable } from 'node:stream';
import { describe, expect, test } from 'vitest';
import { temporaryFolder } from '#tests/helpers/temporary-folder.ts';
import { DiskIndex } from './disk-index.ts';
import { type MutableIndexState, type PersistedIndexManifest, validatePersisted } from './manifest.ts';
import type { BuildOptions } from './options.ts';
import type { IndexRecord, StoredIndexRecord } from './records.ts';
import { createExternalSort, openExternalSort } from './sort-stream.ts';

/** Many runs, several merge passes and many buckets from few records. */
const TINY = { runRecords: 7, mergeFanIn: 3, bucketBytes: 1000, cacheBytes: 2500 };

const fault = (name: string) => ({ code: `QAV_V3_INDEX_${name}` });
/**
 * The path does not exist yet, as `DiskIndex.create` demands.
 */
const newRoot = async () => join(await temporaryFolder(), 'index');
const all = <Item>(items: AsyncIterable<Item>): Promise<Item[]> => Readable.from(items).toArray();

/**
 * Value n belongs to key 张n, so a test can work out the expected answer from the number alone.
 */
function recordsIn(namespace: string, count: number): IndexRecord[] {
  return Array.from({ length: count }, (_, n) => ({ namespace, key: `张${n}`, value: n }));
}

async function build(records: IndexRecord[], options: BuildOptions = {}) {
  const root = await newRoot();
  return { root, index: await DiskIndex.create(root, records, { ...TINY, ...options }) };
}

/**
 * Keeps the length, so only a check of the content can notice the damage.
 */
async function flipLastByte(path: string) {
  const bytes = await readFile(path);
  bytes[bytes.length - 1] ^= 1;
  await writeFile(path, bytes);
}

describe('building and asking', () => {
  test.each([true, false])(
    'finds every record, by key and by page (reusing lines: %s)',
    async (reuseEncodedLines) => {
      // One namespace is a prefix of another, so a lookup that mixed up page:1 and page:10 would
      // show here.
      const records = [...recordsIn('page:1', 60), ...recordsIn('page:10', 25), ...recordsIn('id', 2)];
      const { root, index } = await build(records, { reuseEncodedLines, verifyStoredBuckets: true });
      // Asks for 70 keys where page:10 holds 25; the other 45 must be left out of the answer.
      const keys = recordsIn('page:1', 70).map(({ key }) => key);
      expect(await index.getMany('page:10', keys)).toEqual(
        new Map(recordsIn('', 25).map(({ key, value }) => [key, value])),
      );
      // The missing key is skipped, and `String` turns the value 3 into '3'.
      expect(await index.getRecords([records[3], { namespace: 'id', key: '无' }], undefined, String)).toEqual(
        [{ ...records[3], value: '3' }],
      );

      const paged: IndexRecord[] = [];
      while (paged.length < 60) {
        // Asks for 13 items within a budget of 400, which must end each page early but never leave
        // it empty. The next page starts at the number of items read so far.
        const { items, total } = await index.readPage('page:1', paged.length, 13, 400);
        expect([total, items.length > 0 && items.length < 13]).toEqual([60, true]);
        paged.push(...items);
      }
      // Pages come in index order, not in counting order, so they are sorted by value before
      // comparing.
      expect(paged.sort((a, b) => Number(a.value) - Number(b.value))).toEqual(recordsIn('page:1', 60));
      expect(await index.readPage('page:2', 0, 5)).toEqual({ start: 0, total: 0, items: [] });

      const names = await readdir(root);
      // One file for each bucket: the runs of the sort must be gone.
      expect(names).toHaveLength(index.diagnostics().buckets);
      expect(index.diagnostics().cachedBytes).toBeLessThanOrEqual(TINY.cacheBytes);
      // Every key contains 张, so finding it in a file would mean that a record was stored as plain
      // text.
      for (const name of names) expect((await readFile(join(root, name))).includes('张')).toBe(false);
      await index.dispose();
      expect(existsSync(root)).toBe(false);
      await expect(index.getMany('id', [])).rejects.toMatchObject(fault('CLOSED'));
    },
  );

  // Each row gives the error code, the records and the options. Unsorted input passed as sorted
  // fails with DUPLICATE as well, because `cutBuckets` uses one check for repeats and for wrong
  // order.
  test.each<[string, IndexRecord[], BuildOptions]>([
    ['DUPLICATE', [...recordsIn('a', 30), { namespace: 'a', key: '张0', value: 1 }], {}],
    ['DUPLICATE', recordsIn('a', 30), { sorted: true }],
    ['RECORD', [{ namespace: 'a|b', key: 'k', value: 1 }], {}],
    ['RECORD', [{ namespace: 'a', key: 'k', value: undefined }], {}],
    ['ITEM_LIMIT', [{ namespace: 'a', key: 'k', value: 'x'.repeat(8 * 1024 ** 2) }], {}],
    ['OPTIONS', [], { mergeFanIn: 1 }],
  ])('a build that fails with %s leaves no folder (%#)', async (name, records, options) => {
    const root = await newRoot();
    await expect(DiskIndex.create(root, records, { ...TINY, ...options })).rejects.toMatchObject(fault(name));
    expect(existsSync(root)).toBe(false);
  });

  test('a folder that was there before is not removed', async () => {
    // This folder exists already, so the build must fail without deleting what it did not make.
    const root = await temporaryFolder();
    await expect(DiskIndex.create(root, [])).rejects.toMatchObject({ code: 'EEXIST' });
    expect(existsSync(root)).toBe(true);
  });

  test('answers keep to their budget', async () => {
    // The value alone has 2000 characters, far above the budget of 64 given to each query.
    const { index } = await build([{ namespace: 'a', key: 'k', value: 'x'.repeat(2000) }]);
    for (const query of [
      () => index.getMany('a', ['k'], 64),
      () => index.getRecords([{ namespace: 'a', key: 'k' }], 64),
      () => index.readPage('a', 0, 1, 64),
    ]) {
      await expect(query()).rejects.toMatchObject(fault('QUERY_LIMIT'));
    }
    // Without a budget argument the same record is returned, so only the small budget caused the
    // refusals.
    expect((await index.getMany('a', ['k'])).size).toBe(1);
  });

  test.each([flipLastByte, (path: string) => truncate(path, 40)])(
    'a damaged bucket gives no records (%#)',
    async (damage) => {
      // Needs all three records in one bucket, since only the first file is damaged and only one
      // key is asked for.
      const { root, index } = await build(recordsIn('a', 3));
      await damage(join(root, (await readdir(root))[0]));
      await expect(index.getMany('a', ['张1'])).rejects.toMatchObject(fault('INTEGRITY'));
    },
  );

  test('a waiting build can be cancelled, and the other lane does not wait', async () => {
    // Replaced at once by the line below, since a Promise runs its executor immediately.
    let open = () => {};
    const gate = new Promise<void>((resolve) => (open = resolve));
    // Holds the default lane until `open` is called, so the next two builds have to queue.
    const first = DiskIndex.create(await newRoot(), [], { onCreated: () => gate });
    const cancel = new AbortController();
    const [secondRoot, thirdRoot] = [await newRoot(), await newRoot()];
    const second = DiskIndex.create(secondRoot, [], { signal: cancel.signal });
    const third = DiskIndex.create(thirdRoot, []);
    cancel.abort();
    // Rejects while the first build still holds the lane, so cancelling doesn't wait for a turn.
    await expect(second).rejects.toMatchObject(fault('ABORTED'));
    // Would hang here if both lanes shared one queue.
    await build([], { interactiveReviewBuild: true });
    expect(existsSync(thirdRoot)).toBe(false);
    open();
    await Promise.all([first, third]);
    // The third build ran after the second one's turn, so by now the cancelled build has had its
    // chance to make a folder and did not.
    expect(existsSync(secondRoot)).toBe(false);
  });

  test('a side block can be sealed only while its bucket is announced', async () => {
    // Keeps the sealing function beyond the callback, to call it once the build is over.
    const late: (() => Buffer)[] = [];
    await build(recordsIn('a', 1), {
      onBucketStored(_bucket, _records, seal) {
        late.push(() => seal(`${randomUUID()}.bloom`, Buffer.from('abc')));
        // Sealing adds 28 bytes to the 3 given.
        expect(late[0]()).toHaveLength(31);
        // The name pattern admits only .bloom, so a side block can't take the name of a bucket
        // file.
        expect(() => seal(`${randomUUID()}.bin`, Buffer.from('abc'))).toThrow('索引辅助加密');
      },
    });
    expect(late[0]).toThrow('索引辅助加密');
  });

  test('archived buckets open read-only, and a query reads only its own', async () => {
    const { index } = await build(recordsIn('a', 50));
    const archive = await index.archiveSnapshot();
    // Logs each bucket that the archive is asked for, to show that one key costs one read.
    const read: string[] = [];
    const persisted = DiskIndex.openPersisted(archive.manifest, async ({ name }) => {
      read.push(name);
      return Buffer.concat(await (await archive.openBucket(name)).toArray());
    });
    expect((await persisted.getMany('a', ['张7'])).get('张7')).toBe(7);
    expect(read).toEqual([archive.manifest.buckets[persisted.bucketForKey('a', '张7')].name]);
    expect(await persisted.readBucketRecords(read[0])).toContainEqual({
      namespace: 'a',
      key: '张7',
      value: 7,
    });
    // Refused even with no updates, as the missing folder is checked first.
    await expect(persisted.putMany([])).rejects.toMatchObject(fault('READONLY'));
    // The open archive counts as a lease. The refusal comes before anything is wiped, so the
    // archive can still be read afterwards.
    await expect(index.close()).rejects.toMatchObject(fault('LEASE_BUSY'));

    // A wrong total, a wrong order, a name that leaves the folder, and one name used twice.
    const lies: ((manifest: PersistedIndexManifest) => unknown)[] = [
      (manifest) => manifest.records++,
      (manifest) => manifest.buckets.reverse(),
      (manifest) => Object.assign(manifest.buckets[0], { name: '../secret.bin' }),
      (manifest) => Object.assign(manifest.buckets[0], { name: manifest.buckets[1].name }),
    ];
    for (const lie of lies) {
      // Each lie starts from a fresh copy, so one change can't hide behind another.
      const manifest = structuredClone(archive.manifest);
      lie(manifest);
      expect(() => validatePersisted(manifest)).toThrow('持久化磁盘索引');
    }
    await archive.close();
    await expect(archive.openBucket(read[0])).rejects.toMatchObject(fault('CLOSED'));
  });
});

describe('changing', () => {
  // Builds an index, closes it with its files left in place, and opens it again from the last
  // committed state. The owner plays the part of the program that stores this state.
  async function mutable(records: IndexRecord[]) {
    const owner = { states: [] as MutableIndexState[], isFull: false };
    const commitState = (state: MutableIndexState) => {
      if (owner.isFull) throw new Error('disk full');
      owner.states.push(state);
    };
    const { root, index } = await build(records, { commitState });
    await index.close();
    // Takes the newest state at the time of the call, so reopening after updates sees their
    // result.
    const reopen = (path = root) =>
      DiskIndex.openMutable(path, owner.states.at(-1)!, { ...TINY, commitState });
    return { root, owner, reopen, index: await reopen() };
  }

  test('after any updates and a restart it holds what a map would', async () => {
    const { root, index, reopen } = await mutable([]);
    const model = new Map<string, unknown>();
    for (let round = 0; round < 12; round++) {
      const updates = Array.from({ length: 15 }, (_, n) => {
        // Squares repeat keys within one batch: in round 0, n = 0 and n = 10 both give 张0. The
        // first removes it and the second puts it, so the order of updates matters.
        const place = { namespace: 'a', key: `张${(round * 31 + n * n) % 50}` };
        return (round + n) % 3 === 0
          ? { ...place, remove: true as const }
          : { ...place, value: n % 4 ? round : null };
      });
      await index.putMany(updates);
      // The plain Map applies the same updates one by one, so the last one for a key wins there
      // too.
      for (const update of updates) {
        if ('remove' in update) model.delete(update.key);
        else model.set(update.key, update.value);
      }
    }
    // An index opened from a state doesn't own its folder, so the files survive this and can be
    // reopened.
    await index.dispose();
    const again = await reopen();
    expect(
      await again.getMany(
        'a',
        recordsIn('a', 50).map(({ key }) => key),
      ),
    ).toEqual(model);
    // Emptying each bucket must delete its file and not leave an empty one.
    await again.putMany([...model.keys()].map((key) => ({ namespace: 'a', key, remove: true })));
    expect(await readdir(root)).toEqual([]);
  });

  test('neither the same values nor a failed commit change a file', async () => {
    const { root, owner, index } = await mutable(recordsIn('a', 20));
    const before = await readdir(root);
    await index.putMany(recordsIn('a', 20));
    // The commit still runs for an update without effect, but with the very same list: state 0
    // comes from the build, state 1 from this update.
    expect(owner.states[1]).toEqual(owner.states[0]);
    owner.isFull = true;
    // 20 of the 40 records are new, so new buckets are written before the commit fails and have to
    // be removed again.
    await expect(index.putMany(recordsIn('a', 40))).rejects.toThrow('disk full');
    expect(await readdir(root)).toEqual(before);
    expect((await index.readPage('a', 0, 1)).total).toBe(20);
  });

  test('a lease keeps its view and its files until it is closed', async () => {
    const { root, index } = await mutable([...recordsIn('a', 20), ...recordsIn('b', 3)]);
    const lease = await index.snapshot();
    // Replaces a bucket that the lease still reads, so the old file has to stay for now.
    await index.putMany([{ namespace: 'a', key: '张1', value: '新' }]);
    // Named like a bucket but in no list, as an interrupted update would leave it. The text file
    // must never be taken for one.
    await writeFile(join(root, `${randomUUID()}.bin`), 'stray');
    await writeFile(join(root, 'notes.txt'), 'not ours');
    expect((await lease.getMany('a', ['张1'])).get('张1')).toBe(1);
    expect(await all(lease.records('b'))).toHaveLength(3);
    await expect(index.collectUnreferencedBuckets()).rejects.toMatchObject(fault('LEASE_BUSY'));

    const walk = lease.records();
    await walk.next();
    // One walk at a time for each lease, and the lease can't be closed while a walk is open.
    await expect(lease.records().next()).rejects.toMatchObject(fault('QUERY_LIMIT'));
    await expect(lease.close()).rejects.toMatchObject(fault('LEASE_BUSY'));
    await walk.return(undefined);
    // The wait is registered before the lease is given back. Closing twice must count once: a
    // count of -1 would make the collection below fail.
    await Promise.all([index.waitForSnapshotsReleased(), lease.close(), lease.close()]);
    // Only the stray is left to collect, since the replaced bucket went when the lease was
    // released.
    expect(await index.collectUnreferencedBuckets()).toBe(1);
    // The extra file is notes.txt.
    expect(await readdir(root)).toHaveLength(index.diagnostics().buckets + 1);
    expect((await index.getMany('a', ['张1'])).get('张1')).toBe('新');
  });

  test('a linked folder and a cut bucket are refused', async () => {
    const { root, reopen } = await mutable(recordsIn('a', 1));
    // The junction type matters on Windows only; other systems ignore it.
    await symlink(root, `${root}-link`, 'junction');
    await expect(reopen(`${root}-link`)).rejects.toMatchObject(fault('PATH'));
    await truncate(join(root, (await readdir(root))[0]), 30);
    // A wrong length is noticed on opening, before any query.
    await expect(reopen()).rejects.toMatchObject(fault('INTEGRITY'));
  });
});

describe('sorting', () => {
  // Compares tens only, highest first, so 59 and 50 tie and both come before 49.
  const byTensDown = (a: StoredIndexRecord, b: StoredIndexRecord) =>
    Math.floor(Number(b.value) / 10) - Math.floor(Number(a.value) / 10);

  test('keeps the order asked for, ties included, and resumes from a checkpoint', async () => {
    const root = await newRoot();
    const sort = await createExternalSort(root, recordsIn('a', 60), byTensDown, { runRecords: 7 });
    const sorted = await all(sort.records());
    expect(sorted.map(({ value }) => Math.floor(Number(value) / 10))).toEqual(
      Array.from({ length: 60 }, (_, n) => 5 - Math.floor(n / 10)),
    );
    const checkpoint = sort.checkpoint();
    // 60 records at 7 a run make eight full runs and one of 4. The eight have been merged into one
    // of 56.
    expect(checkpoint.runs.map(({ count }) => count)).toEqual([56, 4]);
    await sort.close({ keepFiles: true });

    const resumed = await openExternalSort(root, checkpoint, byTensDown);
    // Compares whole records, so ties must also come out in the same order as the first time.
    expect(await all(resumed.records())).toEqual(sorted);
    await flipLastByte(join(root, checkpoint.runs[1].name));
    await expect(all(resumed.records())).rejects.toMatchObject(fault('INTEGRITY'));
    await resumed.close();
    // Closed without `keepFiles`, so the folder goes, even after a failed read.
    expect(existsSync(root)).toBe(false);
  });

  test('refuses a comparison without an answer, and a record given twice', async () => {
    const root = await newRoot();
    await expect(createExternalSort(root, recordsIn('a', 2), () => Number.NaN)).rejects.toMatchObject(
      fault('OPTIONS'),
    );
    // 张0 appears twice. Creating the sort succeeds, and the repeat is reported only when the
    // records are read.
    const sort = await createExternalSort(root, [...recordsIn('a', 2), ...recordsIn('a', 1)], byTensDown);
    await expect(all(sort.records())).rejects.toMatchObject(fault('DUPLICATE'));
  });
});
