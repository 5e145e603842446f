import { mkdir, readdir, readFile, rename, rm, symlink, writeFile } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { expect, test } from 'vitest';
import { sha256 } from '#main/base/sha256.ts';
import { CALLER } from '#tests/helpers/ai-jobs.ts';
import { createReview, fileOf, TOKENS } from '#tests/helpers/ai-reviews.ts';
import { packDocx } from '#tests/helpers/docx-fixtures.ts';
import type { ResultSlot } from './result-slots.ts';
import { allocateSlotOnce } from './result-slots.ts';
import { submitResultOnce } from './submit-result.ts';

type Review = Awaited<ReturnType<typeof releasedReview>>;

async function releasedReview(options?: Parameters<typeof createReview>[0]) {
  const review = await createReview(options);
  await review.release();
  return review;
}

test('a result is kept for the user, frozen for the restore, and taken only once', async () => {
  const { desk, jobId, job, submit, answer, folder } = await releasedReview();
  const slot = await answer(jobId, '【姓名001】与【姓名001】');
  expect(slot).toMatchObject({
    roundId: 'mvr_0001',
    resultKind: 'reviewed_document',
    maxSizeBytes: 20971520,
  });
  const response = await submitResultOnce(desk, CALLER, { ...slot, suggestedName: '../../启动/审查稿.docx' });
  expect(response).toMatchObject({
    valid: true,
    knownTokenCount: 2,
    status: 'restoring',
    restorationStarted: true,
    nextAction: 'check_restore_completion',
    suggestedName: '.._.._启动_审查稿.docx',
  });
  const [round] = (await job()).rounds;
  const { outputPath = '' } = response.sanitizedResult ?? {};
  expect(dirname(outputPath)).toBe(`${folder}/脱敏文件`);
  expect(await readFile(outputPath)).toEqual(await readFile(round!.restoreInputPath!));

  expect(await submitResultOnce(desk, CALLER, slot)).toEqual(response);
  await writeFile(slot.slotPath, fileOf('a.docx', '【姓名002】'));
  await expect(submitResultOnce(desk, CALLER, slot)).rejects.toMatchObject({ code: 'HASH_MISMATCH' });
  // What the assistant does to its slot later changes nothing for the restore.
  expect(sha256(await readFile(round!.restoreInputPath!))).toBe(round!.submittedSha256);
  await expect(submit()).rejects.toMatchObject({ code: 'INVALID_ARTIFACT' });
});

/** Changes what lies on the disk, or answers what is sent in place of the slot's own. */
type Meddle = (slot: ResultSlot, review: Review) => object | void | Promise<void>;

test.each<[string, Meddle, string]>([
  ['a password', () => ({ restorePassword: '' }), 'INVALID_ARGUMENTS'],
  ['another slot', () => ({ slotId: `mvs_${'0'.repeat(32)}` }), 'SLOT_NOT_AVAILABLE'],
  ['another hash', () => ({ sha256: '0'.repeat(64) }), 'HASH_MISMATCH'],
  ['a name of another format', () => ({ suggestedName: '稿.md' }), 'UNSUPPORTED_FORMAT'],
  ['no file', ({ slotPath }) => rm(slotPath), 'RESULT_MISSING'],
  ['an empty file', ({ slotPath }) => writeFile(slotPath, ''), 'EMPTY_FILE'],
  ['no Word document', ({ slotPath }) => writeFile(slotPath, 'text'), 'UNSUPPORTED_FORMAT'],
  [
    'a file that is too large',
    ({ slotPath }) => writeFile(slotPath, Buffer.alloc(20 * 1024 ** 2 + 1)),
    'FILE_TOO_LARGE',
  ],
  [
    'a link to a document of the user',
    async ({ slotPath }, { sourcePaths }) => {
      await rm(slotPath);
      await symlink(sourcePaths[0]!, slotPath);
    },
    'SYMLINK_NOT_ALLOWED',
  ],
  [
    'a folder that is a link',
    async ({ slotPath }, { folder }) => {
      await rename(dirname(slotPath), `${folder}/私人`);
      await symlink(`${folder}/私人`, dirname(slotPath));
    },
    'SYMLINK_NOT_ALLOWED',
  ],
  [
    'an answer to a copy that somebody changed',
    async (_, { job }) => writeFile((await job()).artifact!.exchangePath, 'changed'),
    'HASH_MISMATCH',
  ],
  ['an answer to an earlier delivery', async (_, { release }) => void (await release()), 'STALE_ARTIFACT'],
])('%s is refused', async (_, meddle, code) => {
  const review = await releasedReview();
  const slot = await review.answer();
  const params = { ...slot, ...(await meddle(slot, review)) };
  const before = await review.job();
  await expect(submitResultOnce(review.desk, CALLER, params)).rejects.toMatchObject({ code });
  expect(await review.job()).toEqual(before);
});

test('from a workspace only an answer to this job is taken, no other document of the machine', async () => {
  const { desk, folder, jobId, answer, write } = await releasedReview();
  const receivedAt = Date.now();
  const slot = await answer(jobId, '旧');
  const submit = async (name: string, text: string) => {
    const resultPath = await write(name, fileOf(name, text));
    return submitResultOnce(desk, CALLER, { ...slot, resultPath, receivedAt });
  };
  const refusal = { code: 'RESULT_NOT_AVAILABLE' };
  await expect(submit('另案和解协议.docx', '甲方：李四')).rejects.toMatchObject(refusal);
  await expect(submit('审查稿_已回填.docx', '甲方：【姓名001】')).rejects.toMatchObject(refusal);
  await expect(submit('审查稿.md', '【姓名001】')).rejects.toMatchObject({ code: 'UNSUPPORTED_FORMAT' });
  await expect(submit('审查稿_已回填 - 副本.docx', '甲方：【姓名001】')).rejects.toMatchObject(refusal);
  // A file that exists gets the answer of one that doesn't.
  const missing = { ...slot, resultPath: join(folder, '无.docx'), receivedAt };
  const { message } = await submitResultOnce(desk, CALLER, missing).catch((error) => error);
  await expect(submit('另案和解协议.docx', '甲方：李四')).rejects.toMatchObject({ ...refusal, message });
  // In the job's own folder any text is taken, but not through a link that leads out of it.
  const link = desk.exchangeFolder(jobId, '链接');
  await symlink(folder, link);
  await expect(
    submitResultOnce(desk, CALLER, { ...slot, resultPath: join(link, '另案和解协议.docx'), receivedAt }),
  ).rejects.toMatchObject({ code: 'SYMLINK_NOT_ALLOWED' });
  expect(await readFile(slot.slotPath)).toEqual(fileOf('a.docx', '旧'));
  expect(await submit('审查稿.docx', '甲方：【姓名001】')).toMatchObject({ status: 'restoring' });
  await expect(submit('审查稿2.docx', '乙方：【姓名001】')).rejects.toMatchObject({ code: 'HASH_MISMATCH' });
});

test('from a workspace the document of another matter is refused, though it has the same pseudonyms', async () => {
  const lease = (day: string, sum: string) =>
    `承租人【姓名001】于2024年${day}起租用房屋，月租金${sum}元，押金${sum}0元，每月五日之前支付当月租金，逾期按日计付违约金。`;
  const { desk, release, jobId, answer, write } = await createReview();
  await release(jobId, lease('3月5日', '3800'));
  const receivedAt = Date.now();
  const slot = await answer(jobId, '旧');
  const submit = async (name: string, text: string) =>
    submitResultOnce(desk, CALLER, {
      ...slot,
      resultPath: await write(name, fileOf(name, text)),
      receivedAt,
    });
  for (const foreign of [lease('4月8日', '5200'), '被告【姓名001】收到钢材之后至今没有付款，原告多次催告。'])
    await expect(submit('另案.docx', foreign)).rejects.toMatchObject({ code: 'RESULT_NOT_AVAILABLE' });
  const revised = lease('3月5日', '3800').replace('逾期按日计付违约金', '逾期应当在2024年12月31日前补足');
  expect(await submit('审查稿.docx', revised)).toMatchObject({ status: 'restoring' });
});

test('a report about another matter is refused, in the slot too, though it has the same pseudonyms', async () => {
  const { desk, release, jobId, answer, write } = await createReview();
  await release(
    jobId,
    '承租人【姓名001】于2024年3月5日起租用房屋，月租金3,850元，押金收据编号20240305，逾期按日计付违约金。',
  );
  const receivedAt = Date.now();
  const foreign = '【姓名001】应付清2023年6月7日签订的买卖合同项下的货款52,310元，见收据20230607。';
  const slot = await answer(jobId, foreign, { resultKind: 'derived_report' });
  const refusal = { code: 'RESULT_NOT_AVAILABLE' };
  await expect(submitResultOnce(desk, CALLER, slot)).rejects.toMatchObject(refusal);
  const resultPath = await write('报告.docx', fileOf('报告.docx', foreign));
  const named = { ...slot, resultPath, receivedAt };
  await expect(submitResultOnce(desk, CALLER, named)).rejects.toMatchObject(refusal);
  await writeFile(slot.slotPath, fileOf('a.docx', '建议【姓名001】先付清3,850元，另于2025年1月2日前签字。'));
  expect(await submitResultOnce(desk, CALLER, slot)).toMatchObject({ status: 'restoring' });
});

test('a text made to keep the application busy is read at once', async () => {
  const tokens = [...TOKENS, ...Array.from({ length: 4900 }, (_, index) => `【【${index}】`)];
  const { jobId, desk, answer } = await releasedReview({ tokens });
  const slot = await answer(jobId, '');
  const text = '<'.repeat(400_000) + '【'.repeat(5_000_000);
  await writeFile(slot.slotPath, packDocx({ 'word/document.xml': text }));
  const before = process.cpuUsage();
  await submitResultOnce(desk, CALLER, slot);
  // It works for less than a second, however long a busy machine lets it wait.
  const { user, system } = process.cpuUsage(before);
  expect((user + system) / 1e6).toBeLessThan(10);
});

test.each([
  [{ taskMode: 'ai_process' }, {}, { status: 'completed', restorationAvailable: true }],
  [{}, { autoRestoreAfterValidation: false }, { status: 'validating_ai_result' }],
] as const)('with %o and %o it ends as %o', async (options, flags, expected) => {
  const { submit } = await releasedReview({ ...options, flags });
  expect(await submit()).toMatchObject(expected);
});

test('a slot keeps its purpose until its assistant names it to change it', async () => {
  const { desk, jobId, job, release } = await releasedReview();
  const artifactId = (await job()).artifact!.artifactId;
  const allocate = (params: object) => allocateSlotOnce(desk, CALLER, { jobId, artifactId, ...params });
  await expect(allocate({ outputFormat: 'exe' })).rejects.toMatchObject({ code: 'UNSUPPORTED_FORMAT' });
  const slot = await allocate({});
  expect(await allocate({})).toEqual(slot);
  await expect(allocate({ outputFormat: 'md' })).rejects.toMatchObject({
    code: 'OUTPUT_FORMAT_ALREADY_BOUND',
  });
  await expect(allocate({ resultKind: 'derived_report' })).rejects.toMatchObject({
    code: 'RESULT_KIND_ALREADY_BOUND',
  });
  await expect(allocate({ replaceSlotId: 'mvs_' })).rejects.toMatchObject({
    code: 'SLOT_REPLACEMENT_NOT_ALLOWED',
  });
  await release();
  await expect(allocate({ replaceSlotId: slot.slotId })).rejects.toMatchObject({
    code: 'SLOT_REPLACEMENT_NOT_ALLOWED',
  });
  const replaced = await allocateSlotOnce(desk, CALLER, {
    jobId,
    artifactId: (await job()).artifact!.artifactId,
    outputFormat: 'md',
    replaceSlotId: slot.slotId,
  });
  expect(replaced).toMatchObject({ roundId: slot.roundId });
  expect(basename(replaced.slotPath)).toBe('result.md');
});

test('a copy never takes the place of another file of the user', async () => {
  const { folder, submit, jobId } = await releasedReview({ flags: { autoRestoreAfterValidation: false } });
  const name = `待审查合同_修订稿_假名稿_${jobId.slice(-8)}_mvr_0001.docx`;
  await mkdir(`${folder}/脱敏文件`, { recursive: true });
  await writeFile(`${folder}/脱敏文件/${name}`, '用户的文件');
  const { sanitizedResult } = await submit();
  expect(sanitizedResult?.fileName).toMatch(/_mvr_0001_[0-9a-f]{8}\.docx$/);
  expect(await readFile(`${folder}/脱敏文件/${name}`, 'utf8')).toBe('用户的文件');
  expect((await readdir(`${folder}/脱敏文件`)).filter((one) => one.includes('假名稿'))).toHaveLength(2);
});
