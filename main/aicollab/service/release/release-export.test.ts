/*
 * Exercises the gate that hands a user's masked documents to an assistant, together with what
 * happens to those documents afterwards. The tests start from createReview, whose helpers export
 * and release copies on a shared job desk, and then compare three places: the stored job, the
 * exchange folder that the assistant reads, and the user's own folder. Order matters throughout,
 * because a release needs an export that the application has a receipt for, and sources other than
 * Word also need recorded statistics. Later tests follow single documents into batches, where each
 * child is released or failed before the batch can be finished.
 */
import { existsSync } from 'node:fs';
import { readdir, readFile, rename, rm, symlink, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { basename, dirname, join, relative } from 'node:path';
import { afterAll, expect, test } from 'vitest';
import { projectJob } from '#main/aicollab/jobs/job-views.ts';
import type { AiCollabPreparedExport } from '#shared/aicollab/job-view.ts';
import { CALLER } from '#tests/helpers/ai-jobs.ts';
import { createReview, fileOf, MASKED_TEXT, TABLE } from '#tests/helpers/ai-reviews.ts';
import { PICTURE, packDocx } from '#tests/helpers/documents/docx-fixtures.ts';
import { AiCollabService } from '../ai-collab-service.ts';
import { getArtifactOnce } from '../delivery/deliver-artifact.ts';
import { waitForReviewDelivery } from '../delivery/wait-for-delivery.ts';
import { cancelOnce, failOnce, recordStatisticsOnce } from '../page-updates.ts';
import { startSecureReview } from '../start/start-review.ts';
import { finishBatchExportOnce } from './batch-export.ts';
import { prepareExportOnce } from './prepared-export.ts';
import { type ExportRelease, releaseExportOnce } from './release-export.ts';

/**
 * Derived from the helper itself, so that a case which meddles with a review sees exactly the
 * fields that createReview returns.
 */
type Review = Awaited<ReturnType<typeof createReview>>;

test('an assistant gets the masked copy, and nothing that names its source', async () => {
  const { desk, jobId, job, release, sourcePaths } = await createReview();
  expect(await release()).toMatchObject({ status: 'sanitized_artifact_ready', artifactVersion: 1 });
  const artifact = await getArtifactOnce(desk, CALLER, { jobId });
  expect(artifact).toMatchObject({ format: 'docx', restorable: true });
  expect(await readFile(artifact.exchangePath!)).toEqual(fileOf('a.docx', MASKED_TEXT));
  expect(await job()).toMatchObject({
    mappingPath: TABLE,
    approvedTokens: ['【姓名001】'],
    approvedTokenCounts: { '【姓名001】': 1 },
  });
  // For the user: what he reads when he is asked about the job again, and what he needs to correct the copy.
  const { documentNames, originalPath, ...stored } = await job();
  // These two fields may hold the real name, since they are for the user. They are taken out of
  // the job first, so that the next check covers everything that is left.
  expect([documentNames, originalPath]).toEqual([['张三合同.docx'], sourcePaths[0]]);
  // Serialising both the rest of the job and its projected view catches the name at any depth,
  // also in fields that are added later.
  expect(JSON.stringify([stored, projectJob(await job())])).not.toMatch(/张三/);
  // Version 1 has been released, so preparing again must yield the name of version 2 and not
  // overwrite what was handed over.
  expect((await prepareExportOnce(desk, jobId)).safeName).toMatch(/_v2\.docx$/);
});

test('a copy that was corrected or called off is no longer there to read, nor what was made of it', async () => {
  // Its Word file is made for the assistant alone.
  const review = await createReview({ outputFormats: ['md'] });
  const { desk, jobId, release, answer, exportCopies, exportFile } = review;
  // Lists files at any depth and drops folders, which have no extension. A folder that does not
  // exist counts as empty, so the helper also works after everything has been cleared away.
  const copies = async () =>
    (await readdir(desk.exchangeFolder(jobId), { recursive: true }).catch(() => [])).filter((name) =>
      /\.\w+$/.test(name),
    );
  // Leaves what an assistant would leave behind: a stored answer and a loose draft in the exchange
  // folder. Both were made from the copy and have to disappear with it.
  const works = async (text: string) => {
    await answer(jobId, text);
    await writeFile(join(desk.exchangeFolder(jobId), '草稿.md'), text);
  };
  // The real name leaks here, yet the text also holds a pseudonym of the table. Without one the
  // release would be refused with NO_PSEUDONYM_TOKENS and there would be nothing to correct.
  await release(jobId, '甲方代表：张三丰，【姓名001】');
  const [leaking] = await copies();
  await works('张三丰应付款');
  await release();
  // Exactly one file may remain, and under another name than the leaking copy. A leftover draft or
  // answer would make the list longer and fail the comparison.
  expect(await copies()).toEqual([expect.not.stringContaining(leaking!)]);

  await works('【姓名001】应付款');
  const { outputPath, markdownOutputPath } = await exportCopies();
  // The user's copies are exported but not yet released when the job is called off, so the
  // cancellation meets files that no release has recorded.
  await cancelOnce(desk, jobId);
  expect(await copies()).toEqual([]);
  // The page was still at it.
  for (const path of [outputPath, markdownOutputPath!]) await exportFile(jobId, path, MASKED_TEXT);
  // The job is already cancelled, so failing it is refused. The late files must be cleared away
  // all the same, which the next line checks.
  await expect(failOnce(desk, jobId, undefined)).rejects.toMatchObject({ code: 'INVALID_STATE' });
  expect([outputPath, markdownOutputPath!].filter(existsSync)).toEqual([]);
});

test('of the copies in the own folder of the user, a correction takes away those that nobody has touched', async () => {
  const { job, jobId, desk, release, exportCopies } = await createReview();
  const copies = async () => (await job()).sanitizedExports!;
  const leaking = '甲方代表：张三丰，【姓名001】';
  // The first release replaces nothing, so the field is absent rather than an empty list.
  expect(await release(jobId, leaking)).not.toHaveProperty('formerCopies');
  const { originalOutputPath: word = '', markdownOutputPath: text = '' } = await copies();
  // An annotation by the user changes the bytes of the Markdown copy. The Word copy stays as it
  // was written, which gives one case of each fate.
  await writeFile(text, '张三丰，【姓名001】，已批注');
  expect((await release()).formerCopies).toEqual([
    { path: word, fate: 'removed' },
    { path: text, fate: 'kept' },
  ]);
  expect([word, text].map(existsSync)).toEqual([false, true]);

  // Read again, because the correction wrote to new paths. The old Word path was just shown to be
  // empty.
  const corrected = await copies();
  // A renamed file is no longer at its recorded path, so its fate is "missing", and the file under
  // its new name is not looked for.
  await rename(corrected.originalOutputPath!, join(dirname(word), '发给对方.docx'));
  // What takes the place of nothing stays, and an assistant is not led to it.
  await exportCopies();
  // The view reports the fates once more, but no longer offers any exports, so nobody is sent to
  // copies of a failed job.
  const { formerCopies, ...view } = await failOnce(desk, jobId, undefined);
  expect(formerCopies?.map(({ fate }) => fate)).toEqual(['missing', 'kept']);
  expect(view).not.toHaveProperty('sanitizedExports');
});

test('whoever opens a task learns where its copies lie, and what stands for others elsewhere', async () => {
  const { desk, jobId, job, release, submit, sourcePaths, write } = await createReview();
  await release();
  const { sanitizedResult } = await submit();
  const { sanitizedExports, artifact, rounds } = await job();
  // A file that the user has deleted himself must not be listed, which is why the Markdown path is
  // absent from the expected paths below.
  await rm(sanitizedExports!.markdownOutputPath!);
  const inExchange = [artifact!.exchangePath, rounds[0]!.slotPath];
  // The order is part of the check: the user's Word copy, the restored result, then the two files
  // in the exchange folder.
  const paths = [sanitizedExports!.originalOutputPath, sanitizedResult!.outputPath, ...inExchange];
  // The service works on the same desk and store as the review. The callback does nothing, as no
  // page listens here.
  const service = new AiCollabService({ ...desk, onJobChanged: () => {} });
  expect(await service.openTaskFromRenderer(jobId)).toMatchObject({
    formerCopies: paths.map((path) => ({ path, fate: 'kept' })),
    takenPseudonyms: [],
  });
  const next = await startSecureReview(desk, CALLER, { purpose: 'contract_review', sourcePaths });
  // The new task has the same caller and the same source, and the pseudonym of the earlier one is
  // reported as taken.
  expect((await service.openTaskFromRenderer(next.jobId)).takenPseudonyms).toEqual(['【姓名001】']);
  // Only the session differs from CALLER, which makes this a separate conversation of the same
  // assistant.
  const other = { ...CALLER, sessionId: '2'.repeat(32) };
  const elsewhere = await startSecureReview(desk, other, { purpose: 'contract_review', sourcePaths });
  // In another conversation the same document may use its old pseudonym again, since there it
  // still stands for the same person.
  expect((await service.openTaskFromRenderer(elsewhere.jobId)).takenPseudonyms).toEqual([]);
  const otherPaths = [await write('李四合同.docx', fileOf('李四合同.docx', '甲方代表：李四'))];
  const another = await startSecureReview(desk, other, {
    purpose: 'contract_review',
    sourcePaths: otherPaths,
  });
  // This source is a different one, with 李四 in it. 【姓名001】 already stands for 张三 elsewhere, so it
  // is reported as taken.
  expect((await service.openTaskFromRenderer(another.jobId)).takenPseudonyms).toEqual(['【姓名001】']);
  // What the user has typed he may want in each of his matters.
  await desk.store.update({ ...(await job()), approvedTokens: ['【甲方】', '【姓名001】'] });
  // Two pseudonyms are approved by now, but only the numbered one is reported. 【甲方】 stays free for
  // use.
  expect((await service.openTaskFromRenderer(another.jobId)).takenPseudonyms).toEqual(['【姓名001】']);
});

test('one document of an earlier batch keeps its pseudonyms in a new conversation', async () => {
  const { desk, jobId, job, release, sourcePaths } = await createReview({ files: ['甲.docx', '乙.docx'] });
  // Each child is released by its own id, because the documents of a batch pass the gate one by
  // one.
  for (const id of (await job(jobId)).childJobIds!) await release(id);
  const service = new AiCollabService({ ...desk, onJobChanged: () => {} });
  // Only the first of the two sources is opened again, so the earlier job is matched by a part of
  // its documents and not by the whole batch.
  const next = await startSecureReview(
    desk,
    { ...CALLER, sessionId: '2'.repeat(32) },
    { purpose: 'contract_review', sourcePaths: sourcePaths.slice(0, 1) },
  );
  expect((await service.openTaskFromRenderer(next.jobId)).takenPseudonyms).toEqual([]);
});

test('a correction that fails or breaks off leaves nothing of the copy before it', async () => {
  const { desk, jobId, job, release } = await createReview();
  // Releases a leaking copy and returns where the assistant would read it, so that the test can
  // look for the file after the job has moved on.
  const handOver = async () => {
    await release(jobId, '甲方代表：张三丰，【姓名001】');
    return (await job()).artifact!.exchangePath;
  };
  const first = await handOver();
  // Bound to the desk, because the replacement below calls it as a plain function and it has to be
  // put back afterwards.
  const save = desk.save.bind(desk);
  desk.save = async (one, options) => {
    // Fails just the save that would record an artifact, as a full disk might. Saves without one
    // still go through, so the job can be written while the old copy is withdrawn.
    if (one.artifact) throw new Error('ENOSPC');
    return save(one, options);
  };
  await expect(release()).rejects.toThrow('ENOSPC');
  // Nothing of this release may stand beside the table of another.
  expect(await job()).not.toHaveProperty('artifact');
  desk.save = save;
  // The broken release has left the job in between, so the state is set back by hand before a
  // second copy is handed over.
  await desk.save({ ...(await job()), state: 'waiting_for_human_review' });
  const second = await handOver();
  await failOnce(desk, jobId, undefined);
  // The first copy was replaced by a release that broke off, the second was withdrawn by a
  // failure. Neither may survive on disk.
  expect([first, second].filter(existsSync)).toEqual([]);
});

// Each row gives a source name, the options of the review and the places expected for its export.
// A place under "build" is a working file, whereas 脱敏文件 is the folder that the user sees.
test.each<[string, object, Record<string, string>]>([
  ['合同.docx', {}, { outputPath: '脱敏文件/B.docx', markdownOutputPath: '脱敏文件/B.md' }],
  ['合同.docx', { outputFormats: ['md'] }, { outputPath: 'build/B.docx' }],
  ['合同.csv', {}, { outputPath: '脱敏文件/B.csv', originalOutputPath: '脱敏文件/B.csv' }],
  ['合同.csv', { outputFormats: ['md'] }, { outputPath: '脱敏文件/B.md' }],
  ['合同.md', { outputFormats: ['original'] }, { outputPath: '脱敏文件/B.md' }],
  ['合同.pdf', {}, { outputPath: '脱敏文件/B.md', visualFallbackOutputPath: '脱敏文件/B.pdf' }],
  [
    '合同.pdf',
    { outputFormats: ['md'] },
    { outputPath: '脱敏文件/B.md', visualFallbackOutputPath: 'build/B.pdf' },
  ],
  ['合同.png', { outputFormats: ['original'] }, { outputPath: 'build/B.md' }],
])('%s with %o is exported to its places', async (name, options, expected) => {
  const { desk, folder, jobId } = await createReview({ files: [name], ...options });
  const places = Object.entries(await prepareExportOnce(desk, jobId));
  // Makes the paths comparable by removing what differs between runs. For example,
  // 脱敏文件/待审查文档_0a1b2c3d_v1.docx becomes 脱敏文件/B.docx, and a path through a working folder keeps
  // only what follows that folder, such as build/B.docx.
  const shown = places.map(([key, path]) => [
    key,
    relative(folder, path)
      .replace(/待审查文档_[0-9a-f]{8}_v1/, 'B')
      .replace(/^.*mvj_\w+\//, ''),
  ]);
  // Only the named places are compared. Other keys of the prepared export, such as safeName, may
  // be present without failing a row.
  expect(Object.fromEntries(shown)).toMatchObject(expected);
});

test('pictures in a spreadsheet that nobody has looked at do not leave by themselves', async () => {
  const { desk, jobId, sourcePaths, receipts, job } = await createReview({ files: ['名单.xlsx'] });
  const { outputPath: exportPath, safeName } = await prepareExportOnce(desk, jobId);
  // A spreadsheet needs statistics before its receipt is even looked at. Without this line the
  // release would stop at UNVERIFIED_EXPORT.
  await recordStatisticsOnce(desk, jobId, { entityCount: 1 });
  // A package with nothing but a picture is enough, because the check goes by the names of the
  // entries and does not open the workbook.
  const bytes = packDocx({ 'xl/pictures/1.png': PICTURE });
  await writeFile(exportPath, bytes);
  // The receipt is recorded by hand for the bytes just written, so that the release gets as far as
  // the picture check.
  receipts.record(exportPath, sourcePaths[0], bytes);
  const release = () => releaseExportOnce(desk, jobId, { exportPath, safeName, mappingPath: TABLE });
  await expect(release()).rejects.toMatchObject({ code: 'RECOGNITION_INCOMPLETE' });
  // The same bytes are tried again with only the execution mode changed, since a person now looks
  // at the pictures.
  await desk.save({
    ...(await job()),
    redactionOptions: { ...(await job()).redactionOptions!, executionMode: 'human_review' },
  });
  // The package is still no complete workbook and is refused later on. What counts is that the
  // refusal no longer comes from the pictures.
  await expect(release()).rejects.not.toMatchObject({ code: 'RECOGNITION_INCOMPLETE' });
});

/**
 * Lies outside the places of the job. The process id keeps test runs that go on at the same time
 * from sharing the file.
 */
const OTHER_PLACE = join(tmpdir(), `另存-${process.pid}.docx`);
afterAll(() => rm(OTHER_PLACE, { force: true }));

/**
 * One way to spoil a release: another text, other arguments, or a change to files and receipts
 * behind its back. What a case leaves out stays valid, so the expected code can come only from
 * what it changes.
 */
interface Attempt {
  text?: string;
  changes?: Partial<ExportRelease>;
  /**
   * Receives the prepared places and the review, and acts before the release is judged.
   */
  meddle?(places: AiCollabPreparedExport, review: Review): unknown;
}

// The refusals follow the order of the checks in releaseExportOnce. For instance, 稿.md is an
// accepted format in itself and fails only because the prepared export is a .docx file.
test.each<[string, Attempt, string]>([
  [
    'another file of the application',
    {
      changes: { exportPath: OTHER_PLACE },
      // The file is really exported there, so it is the path that decides and not a missing file.
      meddle: (_, { jobId, exportFile }) => exportFile(jobId, OTHER_PLACE, MASKED_TEXT),
    },
    'UNCONTROLLED_EXPORT_PATH',
  ],
  [
    'a file that changed after the export',
    { meddle: ({ outputPath }) => writeFile(outputPath, fileOf(outputPath, '【姓名001】是张三')) },
    'UNVERIFIED_EXPORT',
  ],
  [
    'the export of another source',
    {
      // Path and bytes are right and only the source differs, which shows that a receipt is bound
      // to all three.
      meddle: async ({ outputPath }, { receipts }) =>
        receipts.record(outputPath, '/别的.docx', await readFile(outputPath)),
    },
    'UNVERIFIED_EXPORT',
  ],
  [
    'a link in place of the second copy',
    {
      async meddle({ markdownOutputPath = '' }, { sourcePaths }) {
        // The regular file has to go first, as symlink does not replace an existing one. The link
        // leads to the unmasked source, so following it would pass on the original.
        await rm(markdownOutputPath);
        await symlink(sourcePaths[0]!, markdownOutputPath);
      },
    },
    'SANITIZED_EXPORT_INCOMPLETE',
  ],
  ['an unmasked text', { text: '张三丰' }, 'NO_PSEUDONYM_TOKENS'],
  ['an open table', { changes: { mappingPath: '/假名表/本批.json' } }, 'INVALID_MAPPING'],
  ['no table', { changes: { mappingPath: undefined } }, 'INVALID_MAPPING'],
  ['the name of the source', { changes: { safeName: '关于张三合同的稿.docx' } }, 'UNSAFE_NAME'],
  ['a name out of the text', { changes: { safeName: '张三丰.docx' } }, 'UNSAFE_NAME'],
  ['no name', { changes: { safeName: ' . ' } }, 'UNSAFE_NAME'],
  ['a foreign format', { changes: { safeName: '稿.pdf' } }, 'UNSUPPORTED_FORMAT'],
  ['another format than the file has', { changes: { safeName: '稿.md' } }, 'UNSUPPORTED_FORMAT'],
])('%s is not released', async (_, { text, changes, meddle }, code) => {
  const review = await createReview();
  const before = await review.job();
  const release = review.release(undefined, text, changes, (places) => meddle?.(places, review));
  await expect(release).rejects.toMatchObject({ code });
  // A refusal must leave the stored job as it was, so that the user can put the cause right and
  // release again.
  expect(await review.job()).toEqual(before);
});

test('a name that gives nothing away passes, also that of the application itself', async () => {
  const { release, jobId } = await createReview({ files: ['文档.docx'] });
  // The source is called 文档, and the prepared name 待审查文档_… contains that word. It passes because
  // the prepared name is exempt from the search for secrets.
  expect(await release()).toMatchObject({ status: 'sanitized_artifact_ready' });
  const again = await release(jobId, MASKED_TEXT, { safeName: '../第二稿' });
  // The slash becomes an underscore, so the name cannot lead out of its folder, and the missing
  // extension is added.
  expect(again.sanitizedArtifact?.safeDisplayName).toBe('.._第二稿.docx');
});

test('a table of 5,000 pseudonyms is searched, a larger one refused', async () => {
  // The numbers run from 000 to 4999, so 【姓名001】 of the masked text is among them.
  const tokens = Array.from({ length: 5000 }, (_, index) => `【姓名${String(index).padStart(3, '0')}】`);
  const { release, job } = await createReview({ tokens });
  await release();
  expect((await job()).approvedTokens).toEqual(['【姓名001】']);
  // This is the 5,001st entry, one above the limit. It takes effect only because the fixture reads
  // this same array again.
  tokens.push('【姓名5001】');
  await expect(release()).rejects.toMatchObject({ code: 'INVALID_MAPPING' });
});

test('a document without anything to lead back needs no table', async () => {
  const { desk, jobId, job, release } = await createReview();
  // Both findings are irreversible, so no pseudonyms are expected, and neither a table nor a token
  // in the text is asked for.
  await recordStatisticsOnce(desk, jobId, { entityCount: 2, irreversibleCount: 2 });
  const view = await release(jobId, '***', { mappingPath: undefined });
  expect(view.sanitizedArtifact).toMatchObject({ restorable: false });
  expect(await job()).not.toHaveProperty('mappingPath');
});

test('a masked picture may stand in for text, in the format that it really has', async () => {
  const { desk, jobId, exportFile, release } = await createReview({ files: ['合同.pdf'] });
  // Nobody has told yet what was found in the scan.
  await expect(release()).rejects.toMatchObject({ code: 'UNVERIFIED_EXPORT' });
  await recordStatisticsOnce(desk, jobId, { entityCount: 1 });
  const { visualFallbackOutputPath: exportPath = '' } = await prepareExportOnce(desk, jobId);
  // The name stays empty because a fallback gets a fixed one, which the view below confirms.
  const fallback = { exportPath, safeName: '', mappingPath: TABLE, visualFallback: true };
  await exportFile(jobId, exportPath, '');
  const view = await releaseExportOnce(desk, jobId, fallback);
  expect(view.sanitizedArtifact).toMatchObject({
    safeDisplayName: '待审查文档_假名备用稿.pdf',
    fallbackReason: 'markdown_unavailable',
  });

  const picture = await createReview({ files: ['合同.png'] });
  await recordStatisticsOnce(picture.desk, picture.jobId, { entityCount: 1 });
  const places = await prepareExportOnce(picture.desk, picture.jobId);
  const path = places.visualFallbackOutputPath!;
  const source = (await picture.job()).sourceIdentity!;
  const releaseBytes = async (bytes: Buffer) => {
    await writeFile(path, bytes);
    picture.desk.dependencies.verifyExportReceipt = (_path, identity) => identity === source;
    return releaseExportOnce(picture.desk, picture.jobId, { ...fallback, exportPath: path });
  };
  await expect(releaseBytes(Buffer.from('%PDF-1.7'))).rejects.toMatchObject({ code: 'UNVERIFIED_EXPORT' });
  // The source is a PNG, but its masked picture starts like a JPEG. The content wins and the
  // artifact is called jpg.
  expect((await releaseBytes(Buffer.from([0xff, 0xd8, 0xff]))).sanitizedArtifact?.format).toBe('jpg');
});

const BATCH = { files: ['甲.docx', '乙.docx'] };

test('a batch of single documents follows them', async () => {
  const { desk, jobId, job, release } = await createReview(BATCH);
  const [first, second] = (await job()).childJobIds!;
  await release(first);
  // The second document is neither released nor failed, so the batch cannot be finished yet.
  await expect(finishBatchExportOnce(desk, jobId)).rejects.toMatchObject({ code: 'BATCH_EXPORT_INCOMPLETE' });
  // A failed child counts as settled. The batch then becomes ready with the one document that was
  // released.
  await desk.save({ ...(await job(second)), state: 'failed' });
  expect(await finishBatchExportOnce(desk, jobId)).toMatchObject({
    status: 'sanitized_artifact_ready',
    documents: [{ status: 'sanitized_artifact_ready' }, { status: 'failed' }],
  });
  await recordStatisticsOnce(desk, jobId, { entityCount: 1 });
  const { userMessage } = await waitForReviewDelivery(desk, CALLER, { jobId });
  expect(userMessage).toContain('本批的文档 2 处理失败，未交付给 AI');
});

test('a combined batch joins what was released, under one table for all its names', async () => {
  const { desk, jobId, job, release } = await createReview({ ...BATCH, batchResultMode: 'combined' });
  const [first, second] = (await job()).childJobIds!;
  await release(first);
  await release(second, '乙方【姓名002】');
  const finish = (table?: string) => finishBatchExportOnce(desk, jobId, table);
  // The table is checked for a combined batch as it is for a single document: a path that does not
  // end in .zir is refused.
  await expect(finish('/假名表/本批.txt')).rejects.toMatchObject({ code: 'INVALID_MAPPING' });
  const view = await finish(TABLE);
  expect(view).toMatchObject({ status: 'sanitized_artifact_ready', sanitizedArtifact: { restorable: true } });
  const { artifactId } = view.sanitizedArtifact!;
  const { exchangePath } = await getArtifactOnce(desk, CALLER, { jobId, artifactId });
  expect(await readFile(exchangePath!, 'utf8')).toBe(
    `## 文档 1\n\n${MASKED_TEXT}\n\n---\n\n## 文档 2\n\n乙方【姓名002】`,
  );
  expect(basename((await job()).sanitizedExports!.markdownOutputPath!)).toMatch(/_v1\.md$/);
  // Finishing again with unchanged documents returns the same artifact, so a repeated call does
  // not hand over a second one.
  expect((await finish(TABLE)).sanitizedArtifact?.artifactId).toBe(artifactId);

  // The assistant must not go on with what the user has corrected.
  await release(second, '乙方【姓名002】，已更正');
  // One document has changed since, so the joined text is made anew under another id.
  const corrected = (await finish(TABLE)).sanitizedArtifact!.artifactId;
  expect(corrected).not.toBe(artifactId);
  const renewed = await getArtifactOnce(desk, CALLER, { jobId, artifactId: corrected });
  expect(await readFile(renewed.exchangePath!, 'utf8')).toContain('已更正');

  // The others keep the numbers by which the user knows them.
  await failOnce(desk, first, undefined);
  await release(second, '乙方【姓名002】');
  const { sanitizedArtifact } = await finish(TABLE);
  const rest = await getArtifactOnce(desk, CALLER, { jobId, artifactId: sanitizedArtifact!.artifactId });
  // Document 1 has dropped out, yet the heading still says 2. With a single document left there is
  // no separator either.
  expect(await readFile(rest.exchangePath!, 'utf8')).toBe('## 文档 2\n\n乙方【姓名002】');
});

test('a refused copy does not stay where assistants read', async () => {
  const { desk, jobId, exportCopies } = await createReview();
  const { outputDir } = await exportCopies();
  // The Word file and the Markdown file are both there before the refusal, so the empty folder
  // afterwards proves a removal.
  expect(await readdir(outputDir)).toHaveLength(2);
  await failOnce(desk, jobId, 'RECOGNITION_INCOMPLETE');
  expect(await readdir(outputDir)).toEqual([]);
});
