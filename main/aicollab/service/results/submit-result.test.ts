import { mkdir, readdir, readFile, rename, rm, symlink, writeFile } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { expect, test } from 'vitest';
import { sha256 } from '#main/base/sha256.ts';
import { CALLER } from '#tests/helpers/ai-jobs.ts';
import { createReview, fileOf, TOKENS } from '#tests/helpers/ai-reviews.ts';
import { entriesWith, makeDocx, packDocx } from '#tests/helpers/documents/docx-fixtures.ts';
import { workbookOf } from '#tests/helpers/documents/xlsx-fixtures.ts';
import { requestRestoreOnce } from '../restore/restore-request.ts';
import { startLocalRestore } from '../start/start-restore.ts';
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
    'a file that only refers to its text',
    ({ slotPath }) => writeFile(slotPath, makeDocx({ body: ['<w:p/>', '<w:altChunk r:id="rId1"/>'] })),
    'UNSUPPORTED_FORMAT',
  ],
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

const LOAN =
  '原告【张某】，电话【联系001】。2023年5月18日，被告【李某】借款【金额001】，约定2023年11月18日前归还，另付律师费38,650元。合同期限至2024年12月31日。';
const SALE =
  '原告【王某】，电话【联系001】。2022年8月3日，被告【李某】购买钢材，货款【金额001】，2022年9月15日交货，运费12,743元，定金1000元，逾期自2020年8月20日起计息，至2024年12月31日止，见【附件003】。';

/** Two matters, each with its own table. One party is the same person in both. */
async function twoMatters(options: Parameters<typeof createReview>[0] = {}) {
  const tokens = [...new Set([LOAN, SALE].flatMap((text) => text.match(/【.+?】/g)!))];
  const files = ['借款.docx', '买卖.docx'];
  const review = await createReview({ files, unifiedPseudonyms: false, tokens, ...options });
  // Each table knows only the pseudonyms of its own document.
  const tables: Record<string, string> = { '/假名表/1.zir': LOAN, '/假名表/2.zir': SALE };
  review.desk.dependencies.readApprovedTokens = async (path) =>
    tokens.filter((token) => tables[path]!.includes(token));
  review.desk.dependencies.readOriginals = async (path) =>
    Object.fromEntries(tokens.map((token) => [token, token === '【李某】' ? '李小明' : token + path]));
  const [loan, sale] = (await review.job()).childJobIds as [string, string];
  await review.release(loan, LOAN, { mappingPath: '/假名表/1.zir' });
  await review.release(sale, SALE, { mappingPath: '/假名表/2.zir' });
  return { ...review, loan };
}

test.each([
  ['a summary without a date', 'docx', '【李某】欠【张某】借款【金额001】，建议起诉。'],
  ['a timeline', 'csv', '日期,事件\n2023-05-18,【李某】借款\n2023/11/18,到期\n'],
  ['a translation', 'md', 'On 18 May 2023 【李某】 borrowed 【金额001】 from 【张某】.'],
  [
    'a defence with dates, sums and names that another matter has by chance',
    'docx',
    '答辩人【被告李某】：本金1000元已付，利率自2020年8月20日起调整，2024年12月31日前付清。见【附件003】。',
  ],
  [
    'a review that quotes dates and sums of the answer to the complaint',
    'docx',
    '【张某】应说明对方所称2022年8月3日、2022年9月15日的付款，以及12,743元运费。',
  ],
  [
    'a review that quotes them and names a party of both',
    'docx',
    '【李某】所称2022年8月3日、2022年9月15日的付款，以及12,743元运费，与【张某】无关。',
  ],
])('%s is taken', async (_, outputFormat, text) => {
  const { desk, loan, answer } = await twoMatters();
  const slot = await answer(loan, text, { outputFormat });
  expect(await submitResultOnce(desk, CALLER, slot)).toMatchObject({ status: 'restoring' });
});

test.each([
  ['the other party', '案件一：【张某】诉【李某】。案件二：【王某】诉【李某】，货款【金额001】。'],
  ['its dates and sums', '【李某】应付货款【金额001】，自2022-08-03起算，另付运费12743元。'],
])('a result with %s of another matter is refused, from a workspace too', async (_, text) => {
  const { desk, loan, job, answer, write } = await twoMatters();
  const receivedAt = Date.now();
  const slot = await answer(loan, text);
  const refusal = { code: 'RESULT_NOT_AVAILABLE', message: expect.stringContaining('source_paths') };
  await expect(submitResultOnce(desk, CALLER, slot)).rejects.toMatchObject(refusal);
  const resultPath = await write('报告.docx', fileOf('报告.docx', text));
  await writeFile(slot.slotPath, '');
  await expect(submitResultOnce(desk, CALLER, { ...slot, resultPath, receivedAt })).rejects.toMatchObject(
    refusal,
  );
  // Nor does the assistant find it in its slot.
  expect(await readFile(slot.slotPath, 'utf8')).toBe('');
  expect((await job(loan)).state).toBe('analyzing_by_ai');
});

test('what another conversation got of late is no less foreign', async () => {
  const { desk, loan, job, answer, jobId } = await twoMatters();
  const [, sale] = (await job(jobId)).childJobIds!;
  const elsewhere = { ...(await job(sale)), caller: { ...CALLER, sessionId: '2'.repeat(32) } };
  await desk.store.update(elsewhere);
  const slot = await answer(loan, '参照【王某】的合同，货款【金额001】。');
  await expect(submitResultOnce(desk, CALLER, slot)).rejects.toMatchObject({ code: 'RESULT_NOT_AVAILABLE' });
  await desk.store.update({
    ...elsewhere,
    updatedAt: new Date(Date.now() - 30 * 24 * 3600 * 1000).toISOString(),
  });
  expect(await submitResultOnce(desk, CALLER, slot)).toMatchObject({ status: 'restoring' });
});

test('an analysis may speak of two matters, as long as nobody asks for the names', async () => {
  const { desk, loan, job, answer } = await twoMatters({ taskMode: 'ai_process' });
  const slot = await answer(
    loan,
    '案件一：【张某】诉【李某】。案件二：【王某】诉【李某】，货款【金额001】。',
  );
  expect(await submitResultOnce(desk, CALLER, slot)).toMatchObject({ status: 'completed' });
  await expect(requestRestoreOnce(desk, CALLER, slot)).rejects.toMatchObject({
    code: 'RESULT_NOT_AVAILABLE',
  });
  expect((await job(loan)).state).toBe('completed');
});

test('a text made to keep the application busy is read at once', async () => {
  const tokens = [...TOKENS, ...Array.from({ length: 4900 }, (_, index) => `【【${index}】`)];
  const { jobId, desk, answer } = await releasedReview({ tokens });
  const slot = await answer(jobId, '');
  const text = '<'.repeat(400_000) + '【'.repeat(5_000_000);
  await writeFile(slot.slotPath, packDocx({ 'word/document.xml': text }));
  const before = process.cpuUsage();
  const refusal = { code: 'UNSUPPORTED_FORMAT' };
  await expect(submitResultOnce(desk, CALLER, slot)).rejects.toMatchObject(refusal);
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

const FAR = 'http://far.example/a';

test.each([
  [
    'docx',
    makeDocx({
      body: [
        '【姓名001】',
        '<w:p><w:r><w:pict><v:shape><v:imagedata r:id="rId1"/></v:shape></w:pict></w:r></w:p>',
      ],
      relationships: [{ type: 'image', target: FAR, external: true }],
    }),
  ],
  ['md', Buffer.from(`【姓名001】<img src="${FAR}">`)],
  ['csv', Buffer.from(`姓名,查询\n【姓名001】,"=WEBSERVICE(""${FAR}"")"\n`)],
  [
    'xlsx',
    workbookOf({
      rows: `<row r="1"><c r="A1" t="str"><v>【姓名001】</v></c><c r="B1" t="str"><f>WEBSERVICE("${FAR}"&amp;A1)</f><v>1</v></c></row>`,
    }),
  ],
])('the copy of a %s result for the user loads nothing when he opens it', async (outputFormat, bytes) => {
  const { desk, jobId, answer, job } = await releasedReview({ taskMode: 'ai_process' });
  const slot = await answer(jobId, '', { outputFormat });
  await writeFile(slot.slotPath, bytes);
  const { sanitizedResult } = await submitResultOnce(desk, CALLER, slot);
  const sourcePath = sanitizedResult!.outputPath;
  const copy = await readFile(sourcePath);
  const isPackage = outputFormat === 'docx' || outputFormat === 'xlsx';
  const live = isPackage ? entriesWith('far.example', copy) : copy.toString().match(/<img|"=/g);
  expect(live ?? []).toEqual([]);
  // What is restored is the result itself, also when the assistant names the copy.
  expect(await startLocalRestore(desk, CALLER, { sourcePath })).toMatchObject({ jobId, status: 'restoring' });
  expect(await readFile((await job()).rounds[0]!.restoreInputPath!)).toEqual(Buffer.from(bytes));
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
