import { mkdir, rename, symlink, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { COMPOUND_FILE_SIGNATURE } from '#main/office/reading/compound-file.ts';
import type { AiCollabRedactionOptions } from '#shared/aicollab/redaction-options.ts';
import { CALLER, createTestDesk, GRANTED } from '#tests/helpers/ai-jobs.ts';
import { attachSelectedDocxPathsOnce } from '../access/attach-files.ts';
import { authorizeOnce, rollbackAuthorizationOnce } from '../access/authorise.ts';
import { cancelOnce, failOnce, recordStatisticsOnce } from '../page-updates.ts';
import { getConfigurationCatalog } from './configuration-catalogue.ts';
import { startSecureReview } from './start-review.ts';

const REQUEST = { purpose: 'contract_review' } as const;

test('defaults ask for restorable pseudonyms in both formats', async () => {
  const { desk, announced, write } = await createTestDesk();
  const sourcePath = await write('卷宗/合同.docx', 'x');
  const job = await startSecureReview(desk, CALLER, { ...REQUEST, sourcePath });
  expect(job).toMatchObject({
    status: 'waiting_for_session_authorization',
    authorizationRequired: true,
    redactionOptions: {
      executionMode: 'automatic',
      taskMode: 'ai_process_restore',
      maskingMode: 'pseudonym',
      outputFormats: ['original', 'md'],
      useProfileModeDefault: true,
    },
  });
  // The path is for the page; the assistant's view never names it again.
  expect(JSON.stringify(job)).not.toContain('卷宗');
  expect(announced[0]?.sourceRequest?.paths).toEqual([sourcePath]);
});

test('the names that the user gave to saved settings are told only once he has agreed to a job', async () => {
  const builtIn = { id: 'system-default', name: '系统默认' };
  const own = { id: 'p1', name: '张建国案' };
  const saved = { profiles: [builtIn, own], ruleSets: [] };
  const { desk } = await createTestDesk({
    getConfigurationCatalog: async () => ({ ...saved, profiles: [{ ...builtIn, source: 'system' }, own] }),
  });
  const { jobId } = await startSecureReview(desk, CALLER, REQUEST);
  expect(await getConfigurationCatalog(desk, CALLER)).toEqual({
    profiles: [builtIn],
    profileCount: 2,
    ruleSetCount: 0,
    instructions: expect.any(String),
  });
  await authorizeOnce(desk, jobId, GRANTED, false);
  expect(await getConfigurationCatalog(desk, CALLER)).toMatchObject(saved);
  await failOnce(desk, jobId, 'IMPORT_FAILED');
  expect(await getConfigurationCatalog(desk, CALLER)).toMatchObject(saved);
  const other = { ...CALLER, sessionId: '2'.repeat(32) };
  expect(await getConfigurationCatalog(desk, other)).toMatchObject({ profiles: [builtIn] });
});

test('a path that leads nowhere is told to the assistant, and tells it nothing of other paths', async () => {
  const { desk, announced, folder, write } = await createTestDesk();
  const [missing, contract, notes] = [
    join(folder, '无.docx'),
    await write('合同.docx', 'x'),
    await write('a.txt', 'x'),
  ];
  const refusalOf = (...sourcePaths: string[]) =>
    startSecureReview(desk, CALLER, { ...REQUEST, sourcePaths }).then(
      () => 'accepted',
      ({ code, message }) => `${code} ${message}`,
    );
  const refusals = [[missing], [missing, `${missing}x`], [contract, missing], [notes], [contract, notes]];
  const answers = new Set(await Promise.all(refusals.map((paths) => refusalOf(...paths))));
  expect([...answers]).toEqual([expect.stringMatching(/^SOURCE_NOT_FOUND /)]);
  expect(announced).toEqual([]);

  // Nor when there are too many questions for the user to see another one.
  for (let count = 0; count < 20; count++)
    await startSecureReview(desk, CALLER, { ...REQUEST, sourcePath: await write(`${count}.md`, 'x') });
  expect(await refusalOf(missing)).toBe(await refusalOf(contract));
});

test.each<[string, object, string]>([
  ['content in place of a path', { content: '张三' }, 'INVALID_ARGUMENTS'],
  ['a password', { restorePassword: '' }, 'INVALID_ARGUMENTS'],
  ['one path and several', { sourcePath: '/a.docx', sourcePaths: ['/b.docx'] }, 'INVALID_ARGUMENTS'],
  ['a path that is too long', { sourcePath: `/${'a'.repeat(1024)}` }, 'INVALID_ARGUMENTS'],
  ['101 paths', { sourcePaths: Array(101).fill('/a.docx') }, 'INVALID_ARGUMENTS'],
  ['inherited keys', { advanced: { constructor: 1 } }, 'INVALID_ARGUMENTS'],
  ['stars that nobody could restore', { maskingMode: 'full_star' }, 'IRREVERSIBLE_MASK'],
  [
    'one type that is masked for good',
    { advanced: { pseudonymRules: [{ entityType: 'phone', action: 'mask' }] } },
    'PARTIALLY_IRREVERSIBLE_MASK',
  ],
  [
    'prefixes with another export mode',
    {
      advanced: { exportMode: 'default_pseudonym', pseudonymRules: [{ entityType: 'phone', prefix: '电' }] },
    },
    'CONFLICTING_PSEUDONYM_RULES',
  ],
  [
    'a search for less without a review',
    { advanced: { entityTypes: ['patent_no'] } },
    'MANUAL_REVIEW_REQUIRED',
  ],
  [
    'a search for less in one file',
    { fileSettings: [{ sourcePath: '/a.md', advanced: { entityTypes: ['patent_no'] } }] },
    'MANUAL_REVIEW_REQUIRED',
  ],
  ['comments kept without a review', { advanced: { commentHandlingMode: 'keep' } }, 'MANUAL_REVIEW_REQUIRED'],
  [
    'one report over separate pseudonyms',
    { batchResultMode: 'combined', unifiedPseudonyms: false },
    'COMBINED_REQUIRES_UNIFIED',
  ],
  [
    'settings for a relative path',
    { fileSettings: [{ sourcePath: '合同.docx', maskingMode: 'pseudonym' }] },
    'INVALID_ARGUMENTS',
  ],
])('refuses %s and stores nothing', async (_, args, code) => {
  const { desk } = await createTestDesk();
  await expect(startSecureReview(desk, CALLER, { ...REQUEST, ...args })).rejects.toMatchObject({ code });
  expect(await desk.store.listForRenderer()).toEqual([]);
});

test('an identical request means the same job for five minutes', async () => {
  const { desk, write } = await createTestDesk();
  const sourcePath = await write('a.docx', 'x');
  const start = () => startSecureReview(desk, CALLER, { ...REQUEST, sourcePath });
  const [first, overlapping] = await Promise.all([start(), start()]);
  expect(overlapping.jobId).toBe(first.jobId);
  expect((await start()).jobId).toBe(first.jobId);
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 300_000 });
  try {
    expect((await start()).jobId).not.toBe(first.jobId);
  } finally {
    vi.useRealTimers();
  }
});

test('an assistant that has lost its way cannot bury the user under questions', async () => {
  const { desk, write } = await createTestDesk();
  const asked = await Promise.allSettled(
    Array.from({ length: 30 }, async (_, at) =>
      startSecureReview(desk, CALLER, { ...REQUEST, sourcePath: await write(`${at}.md`, 'x') }),
    ),
  );
  expect(asked.filter(({ status }) => status === 'fulfilled')).toHaveLength(20);
  const [{ jobId }] = await desk.store.listPending();
  await cancelOnce(desk, jobId);
  expect(await startSecureReview(desk, CALLER, REQUEST)).toMatchObject({ authorizationRequired: true });
});

test('the folder for masked files never holds the one for restored files', async () => {
  const { desk, folder } = await createTestDesk();
  // The usual folder for restored files lies below.
  const { jobId } = await startSecureReview(desk, CALLER, { ...REQUEST, sanitizedOutputDir: folder });
  await expect(
    authorizeOnce(desk, jobId, { ...GRANTED, allowSanitizedOutputOverride: true }, false),
  ).rejects.toMatchObject({ code: 'INVALID_OUTPUT_DIRECTORY' });
});

test('a link on the way to a document or a folder hides nothing from the user', async () => {
  const { desk, folder, announced, write } = await createTestDesk();
  const real = await write('机密/合同/合同.md', '甲方代表：李四');
  const link = join(folder, '往来');
  await symlink(join(folder, '机密'), link);
  const ask = (args: object) => startSecureReview(desk, CALLER, { ...REQUEST, ...args });
  const sourcePath = join(link, '合同', '合同.md');
  const fileSettings = [{ sourcePath, documentType: 'contract' as const }];
  const { jobId } = await ask({ sourcePath, fileSettings, restoredOutputDir: join(link, '新', '还原') });
  expect(announced.at(-1)).toMatchObject({
    sourceRequest: { paths: [real] },
    requestedOutputDirectories: { restoredOutputDir: join(folder, '机密', '新', '还原') },
  });
  await authorizeOnce(desk, jobId, GRANTED, true);

  // Nor does a link that takes the place of a folder once he has seen the question.
  const other = await ask({ sourcePath: real });
  await rename(join(folder, '机密'), join(folder, '私人'));
  await symlink(join(folder, '私人'), join(folder, '机密'));
  await expect(authorizeOnce(desk, other.jobId, GRANTED, true)).rejects.toMatchObject({
    code: 'SYMLINK_NOT_ALLOWED',
  });

  // The assistant reads what lies in the exchange area, whatever the way there is called.
  await mkdir(desk.exchangeFolder(''), { recursive: true });
  await symlink(desk.exchangeFolder(''), join(folder, '成果'));
  const hidden = await ask({ restoredOutputDir: join(folder, '成果') });
  await expect(
    authorizeOnce(desk, hidden.jobId, { ...GRANTED, allowRestoredOutputOverride: true }, false),
  ).rejects.toMatchObject({ code: 'INVALID_OUTPUT_DIRECTORY' });
});

test('a folder becomes a batch of its documents, without links, lock files and our own output', async () => {
  const { desk, folder, write } = await createTestDesk();
  const inputs = join(folder, '卷宗');
  await write('卷宗/10 起诉状.md', '联系人：张三丰');
  await write('卷宗/2 合同/合同.md', '甲方代表：李四');
  await write('卷宗/~$合同.docx', 'x');
  await write('卷宗/说明.txt', 'x');
  await write('卷宗/输出/旧稿.md', 'x');
  await symlink('/etc', join(inputs, '链接'));
  const job = await startSecureReview(desk, CALLER, {
    ...REQUEST,
    sourcePath: inputs,
    sanitizedOutputDir: join(inputs, '输出'),
  });
  const view = await authorizeOnce(desk, job.jobId, { ...GRANTED, allowSanitizedOutputOverride: true }, true);
  const paths = [join(inputs, '2 合同', '合同.md'), join(inputs, '10 起诉状.md')];
  expect(view).toMatchObject({
    scope: 'batch',
    sourceRequest: { paths },
    redactionOptions: { unifiedPseudonyms: true, sanitizedOutputDir: join(inputs, '输出') },
  });

  const attached = await attachSelectedDocxPathsOnce(desk, job.jobId, paths);
  expect(attached.documents?.map(({ status, sourceRequest }) => [status, sourceRequest?.paths])).toEqual(
    paths.map((path) => ['waiting_for_human_review', [path]]),
  );
  await cancelOnce(desk, job.jobId);
  const states = (await desk.childrenOf((await desk.store.get(job.jobId))!)).map(({ state }) => state);
  expect(states).toEqual(['cancelled_by_user', 'cancelled_by_user']);
});

test('without the permission, or with files that cannot be read, nothing is taken in', async () => {
  const { desk, write, folder } = await createTestDesk();
  const path = await write('空.md', '');
  const job = await startSecureReview(desk, CALLER, { ...REQUEST, sourcePath: path });
  const authorise = (flags: object) => authorizeOnce(desk, job.jobId, flags, true);
  await expect(authorise({ ...GRANTED, allowRedactionPath: false })).rejects.toMatchObject({
    code: 'PATH_PERMISSION_REQUIRED',
  });
  const { createExchangeFolder: _, ...incomplete } = GRANTED;
  for (const flags of [
    incomplete,
    { ...GRANTED, admin: true },
    { ...GRANTED, allowSanitizedDelivery: false },
    { ...GRANTED, allowSanitizedOutputOverride: true },
  ]) {
    await expect(authorise(flags)).rejects.toMatchObject({ code: 'INVALID_ARGUMENTS' });
  }
  await authorise(GRANTED);
  await expect(attachSelectedDocxPathsOnce(desk, job.jobId, [path])).rejects.toMatchObject({
    code: 'EMPTY_FILE',
    message: '待脱敏文档为空文件',
  });
  const view = await rollbackAuthorizationOnce(desk, job.jobId);
  expect(view.status).toBe('waiting_for_session_authorization');
  expect(view.authorization).toBeUndefined();

  // The user agreed to a document, not to whatever stands behind a link that took its place.
  await authorise(GRANTED);
  await mkdir(join(folder, 'x'));
  await writeFile(join(folder, 'x', '机密.md'), '机密');
  const link = join(folder, '链接.md');
  await symlink(join(folder, 'x', '机密.md'), link);
  await expect(attachSelectedDocxPathsOnce(desk, job.jobId, [link])).rejects.toMatchObject({
    code: 'SYMLINK_NOT_ALLOWED',
  });

  // A password is asked for by the page.
  const locked = await write('加密.docx', COMPOUND_FILE_SIGNATURE);
  const attached = await attachSelectedDocxPathsOnce(desk, job.jobId, [locked]);
  expect(attached.status).toBe('waiting_for_human_review');
});

test('statistics stay within what can be, and a mode that breaks the promise to restore is refused', async () => {
  const { desk, write } = await createTestDesk();
  const path = await write('合同.md', '住所：北京市海淀区某某路1号');
  const { jobId } = await startSecureReview(desk, CALLER, { ...REQUEST, sourcePath: path });
  await authorizeOnce(desk, jobId, GRANTED, true);
  await attachSelectedDocxPathsOnce(desk, jobId, [path]);
  const report = { entityCount: 10, lowConfidenceCount: 4, unknownConfidenceCount: 9 };
  const { statistics } = await recordStatisticsOnce(desk, jobId, report);
  expect(statistics).toMatchObject({
    entityCount: 10,
    lowConfidenceCount: 4,
    unknownConfidenceCount: 6,
    documentCount: 1,
  });
  await expect(
    recordStatisticsOnce(desk, jobId, { entityCount: 1, appliedExportMode: 'full_star' }),
  ).rejects.toMatchObject({ code: 'IRREVERSIBLE_MASK' });
  const options = (await desk.store.get(jobId))?.redactionOptions as AiCollabRedactionOptions;
  expect(options.maskingMode).toBe('pseudonym');
});
