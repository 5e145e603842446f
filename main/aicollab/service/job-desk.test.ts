import { existsSync } from 'node:fs';
import { mkdir, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { expect, test } from 'vitest';
import { CALLER, createTestDesk } from '#tests/helpers/ai-jobs.ts';
import { startSecureReview } from './start/start-review.ts';

async function startedJob() {
  const { desk, announced } = await createTestDesk();
  const { jobId } = await startSecureReview(desk, CALLER, { purpose: 'general_analysis' });
  return { desk, announced, jobId, job: async () => (await desk.store.get(jobId))! };
}

test('a job answers only to the conversation that owns it', async () => {
  const { desk, jobId } = await startedJob();
  const strangers = [
    { ...CALLER, sessionId: '2'.repeat(32) },
    { ...CALLER, adapterId: 'zuv', displayName: 'DeepSeek Harness' } as const,
  ];
  for (const stranger of strangers) {
    await expect(desk.owned(stranger, jobId)).rejects.toMatchObject({ code: 'JOB_NOT_AVAILABLE' });
  }
  expect((await desk.owned(CALLER, jobId)).jobId).toBe(jobId);
});

test('the review that an automatic run has stored goes when its job is forgotten', async () => {
  const { desk, jobId } = await startedJob();
  const path = desk.reviewFile({ jobId });
  // The user of an earlier version has saved his own work there.
  const ofEarlier = join(desk.root, 'private-review', `${jobId}.qav`);
  await mkdir(dirname(path), { recursive: true });
  for (const each of [path, ofEarlier]) await writeFile(each, '');
  desk.store.createMany = async () => [jobId];
  await desk.add([]);
  expect([path, ofEarlier].map((each) => existsSync(each))).toEqual([false, true]);
});

test('a long poll ends with the save that it waits for', async () => {
  const { desk, jobId, job } = await startedJob();
  const polled = desk.waitForStates(CALLER, jobId, 45, ['building_sanitized_artifact']);
  await desk.save(await job());
  await desk.save({ ...(await job()), state: 'building_sanitized_artifact' });
  expect(await polled).toMatchObject({ status: 'building_sanitized_artifact' });

  expect(await desk.waitForStates(CALLER, jobId, 0, [])).toMatchObject({
    wait: { timedOut: true, retry: true },
  });
  for (const seconds of [45.5, -1, '3', Number.NaN]) {
    await expect(desk.waitForStates(CALLER, jobId, seconds, [])).rejects.toMatchObject({
      code: 'INVALID_ARGUMENTS',
    });
  }
});

test('each save is later than the one before, also when the clock goes back', async () => {
  const { desk, job } = await startedJob();
  const ahead = { ...(await job()), updatedAt: new Date(Date.now() + 60_000).toISOString() };
  const before = Date.parse(ahead.updatedAt);
  expect(Date.parse((await desk.save(ahead)).updatedAt)).toBe(before + 1);
});

test('operations on one job run in their order, past a failed one', async () => {
  const { desk, jobId } = await startedJob();
  const order: number[] = [];
  const run = (number: number, ms: number) =>
    desk.withJobLock(jobId, async () => {
      await new Promise((resolve) => setTimeout(resolve, ms));
      order.push(number);
      if (number === 1) throw new Error('first');
    });
  const results = await Promise.allSettled([run(1, 10), run(2, 0), run(3, 0)]);
  expect(order).toEqual([1, 2, 3]);
  expect(results.map(({ status }) => status)).toEqual(['rejected', 'fulfilled', 'fulfilled']);
});
