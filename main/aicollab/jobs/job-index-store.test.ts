import { readdir, readFile, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { ProtectedObjectStore } from '#main/storage/protected-object-store.ts';
import { createTestKeys, TEST_SECRETS } from '#tests/helpers/keys.ts';
import type { AiCollabJob } from './job.ts';
import { AiJobIndexStore } from './job-index-store.ts';

function testJob(number: number, changes: Partial<AiCollabJob> = {}): AiCollabJob {
  return {
    schemaVersion: 1,
    jobId: `mvj_${String(number).padStart(32, '0')}`,
    purpose: 'contract_review',
    scope: 'single',
    state: 'restoring',
    caller: { adapterId: 'zuv', displayName: 'DeepSeek Harness', sessionId: 'a'.repeat(32) },
    origin: 'zuv',
    rounds: [],
    createdAt: '2026-01-01T00:00:00.000Z',
    updatedAt: `2026-01-01T00:00:00.${String(number).padStart(3, '0')}Z`,
    ...changes,
  };
}

async function openTestIndex() {
  let isStorageAvailable = true;
  const { keys, folder, keyFile } = await createTestKeys({
    secrets: { ...TEST_SECRETS, isAvailable: async () => isStorageAvailable },
  });
  // Assistants ask at any time, also while the user has locked his tables.
  keys.lock();
  const objects = new ProtectedObjectStore(keys);
  const path = join(folder, 'ai-collab', 'jobs-v1.zid');
  return {
    path,
    open: (capacityBytes?: number) => new AiJobIndexStore(path, objects, capacityBytes),
    writeRaw: (filePath: string, index: unknown) =>
      objects.write({
        filePath,
        plaintext: [Buffer.from(JSON.stringify(index))],
        objectType: 'ai-collab-index',
        objectId: 'ai-collab:jobs',
      }),
    preserved: async () =>
      (await readdir(join(folder, 'ai-collab'))).filter((name) => /preserved/.test(name)),
    loseKeys: async () => {
      for (const name of [keyFile, `${keyFile}.copy`]) await rm(name);
      await keys.setup('new password');
    },
    takeStorageAway: () => {
      isStorageAvailable = false;
    },
  };
}

const idsOf = (jobs: AiCollabJob[]) => jobs.map(({ jobId }) => Number(jobId.slice(4)));

test('jobs outlive the store, and each reader has copies of its own', async () => {
  const { open } = await openTestIndex();
  const store = open();
  expect(await store.listForRenderer()).toEqual([]);
  const states = ['cancelled_by_user', 'failed', 'completed', 'client_disconnected'] as const;
  await Promise.all(states.map((state, number) => store.create(testJob(number, { state }))));
  const read = (await store.get(testJob(3).jobId)) as AiCollabJob;
  read.caller.displayName = 'changed';
  expect(await store.get(read.jobId)).toEqual(testJob(3, { state: 'client_disconnected' }));

  const later = open();
  expect(idsOf(await later.listPending())).toEqual([3]);
  expect(idsOf(await later.listForRenderer())).toEqual([3, 2, 1]);
  expect(idsOf(await later.listForRestoration())).toEqual([2]);
  await later.update(testJob(1, { updatedAt: '2026-02-01T00:00:00.000Z' }));
  // The first store sees what another one wrote.
  expect(idsOf(await store.listForRenderer())).toEqual([1, 3, 2]);
  expect(await store.get('mvj_123')).toBeUndefined();
});

test('a change that is refused changes nothing', async () => {
  const { open, path } = await openTestIndex();
  const store = open();
  await store.create(testJob(1));
  const before = await readFile(path);
  const changed = testJob(1, { state: 'completed' });
  await expect(store.create(changed)).rejects.toThrow('JOB_ALREADY_EXISTS');
  await expect(store.update(testJob(2))).rejects.toThrow('JOB_NOT_FOUND');
  await expect(store.updateMany([changed, testJob(2)])).rejects.toThrow('JOB_NOT_FOUND');
  await expect(store.updateMany([changed, changed])).rejects.toThrow('JOB_NOT_FOUND');
  // Written, it would make every other job unreadable at the next start.
  await expect(store.update(testJob(1, { updatedAt: 'soon' }))).rejects.toMatchObject({
    code: 'AI_JOB_INDEX_INVALID',
  });
  expect(await readFile(path)).toEqual(before);
  await store.update(changed);
  expect(await store.get(changed.jobId)).toEqual(changed);
});

const bytesOfNothing = (path: string) => writeFile(path, 'damaged');

test.each([
  ['missing', (path: string) => rm(path), 0],
  ['damaged', bytesOfNothing, 1],
])(
  'an index that is %s comes back from the backup, as it was before the last change',
  async (_, harm, kept) => {
    const { open, path, preserved } = await openTestIndex();
    const first = open();
    for (const number of [1, 2, 3]) await first.create(testJob(number));
    await harm(path);
    const store = open();
    const reads = await Promise.all([store.listPending(), store.listPending()]);
    expect(reads.map(idsOf)).toEqual([
      [2, 1],
      [2, 1],
    ]);
    expect(store.getRecoveryStatus()?.code).toBe('AI_JOB_INDEX_BACKUP_RESTORED');
    expect(await preserved()).toHaveLength(kept);
    await store.isolateUnreadableIndex();
    expect(idsOf(await store.listPending())).toEqual([2, 1]);
    expect(store.getRecoveryStatus()?.code).toBe('AI_JOB_INDEX_BACKUP_RESTORED');
  },
);

test('one faulty job among many spoils an index', async () => {
  const { open, path, writeRaw } = await openTestIndex();
  const good = testJob(1);
  for (const jobs of [
    [good, { ...good, jobId: `mvj_${'A'.repeat(32)}` }],
    [good, good],
    [good, testJob(2, { updatedAt: 'soon' })],
    [good, { ...testJob(2), state: 'paused' }],
    [good, testJob(2, { caller: { ...good.caller, sessionId: 'a' } })],
  ]) {
    await writeRaw(path, { schemaVersion: 1, jobs });
    await expect(open().listPending()).rejects.toMatchObject({ code: 'AI_JOB_INDEX_RECOVERY_REQUIRED' });
  }
  await writeRaw(path, { schemaVersion: 1, jobs: [good] });
  expect(await open().listPending()).toEqual([good]);
});

test('without a readable file every operation waits until the user sets the faulty ones aside', async () => {
  const { open, path, preserved } = await openTestIndex();
  await open().create(testJob(1));
  await bytesOfNothing(path);
  await bytesOfNothing(`${path}.backup`);
  const store = open();
  const refusal = { code: 'AI_JOB_INDEX_RECOVERY_REQUIRED' };
  await expect(store.get(testJob(1).jobId)).rejects.toMatchObject(refusal);
  await expect(store.create(testJob(2))).rejects.toMatchObject(refusal);
  expect(store.getRecoveryStatus()).toMatchObject(refusal);
  expect(await readFile(path, 'utf8')).toBe('damaged');

  await store.isolateUnreadableIndex();
  expect(store.getRecoveryStatus()).toBeUndefined();
  expect(await preserved()).toHaveLength(2);
  await store.create(testJob(2));
  expect(idsOf(await open().listPending())).toEqual([2]);
});

test('a key that cannot be had is no damage: nothing is replaced', async () => {
  const { open, path, takeStorageAway, preserved } = await openTestIndex();
  const first = open();
  for (const number of [1, 2]) await first.create(testJob(number));
  const before = await readFile(path);
  takeStorageAway();
  const store = open();
  await expect(store.listPending()).rejects.not.toMatchObject({ code: 'AI_JOB_INDEX_RECOVERY_REQUIRED' });
  expect(store.getRecoveryStatus()).toBeUndefined();
  await expect(store.isolateUnreadableIndex()).rejects.toThrow();
  expect(await readFile(path)).toEqual(before);
  expect(await preserved()).toEqual([]);
});

test('a long list forgets the jobs that were over first, and a batch only as a whole', async () => {
  const { open } = await openTestIndex();
  const job = (number: number, changes: Partial<AiCollabJob> = {}) =>
    testJob(number, { state: 'completed', documentNames: ['案'.repeat(1000)], ...changes });
  const now = new Date().toISOString();
  const parentJobId = testJob(1).jobId;
  // Room for two of them beside a new one.
  const store = open(8 * 7000);
  const batch = [
    job(1, { state: 'sanitized_artifact_ready', updatedAt: now }),
    job(2, { parentJobId, state: 'round_completed' }),
  ];
  expect(await store.createMany(batch)).toEqual([]);
  expect(await store.createMany([job(3), job(4, { state: 'failed' })])).toEqual([]);
  const idOf = (number: number) => testJob(number).jobId;
  expect(await store.createMany([job(5, { updatedAt: now })])).toEqual([3, 4].map(idOf));
  // Its assistant has never come back.
  await store.update(job(1, { state: 'analyzing_by_ai' }));
  expect(await store.createMany([job(6)])).toEqual([2, 1].map(idOf));
});

test('after the key file was lost, the records of the old key are kept aside and the store goes on', async () => {
  const { open, path, preserved, loseKeys } = await openTestIndex();
  const store = open();
  for (const number of [1, 2]) await store.create(testJob(number));
  await loseKeys();
  const later = open();
  expect(await later.listPending()).toEqual([]);
  await later.create(testJob(3));
  expect(idsOf(await open().listPending())).toEqual([3]);
  expect(await preserved()).toHaveLength(2);
  expect(await readdir(join(path, '..'))).toHaveLength(3);
});

test('an index takes what it can read again, and not a byte more', async () => {
  const { open, path } = await openTestIndex();
  const first = testJob(1, { originalName: '张三' });
  const capacity = Buffer.byteLength(JSON.stringify({ schemaVersion: 1, jobs: [first] }));
  const store = open(capacity);
  await store.create(first);
  const before = await readFile(path);
  const refusal = { code: 'AI_JOB_INDEX_FULL' };
  await expect(store.update({ ...first, originalName: '张三x' })).rejects.toMatchObject(refusal);
  expect(await readFile(path)).toEqual(before);
  expect(await open(capacity).get(first.jobId)).toEqual(first);
});
