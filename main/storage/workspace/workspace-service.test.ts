/*
 * Runs the workspace service, with recovery points, transfer copies and the recent list, against
 * real files. Each test gets its own set of parts from createTestWorkspaces, so none depends on
 * what another has stored. The usual course is to save a project, disturb its file, its folder or
 * its references, and then compare the error code, the bytes of the sources or the listed paths.
 * Many saves send empty sources with references from an earlier open or save, which shows that the
 * service can still fetch the bytes by itself.
 */
import { randomBytes } from 'node:crypto';
import { access, mkdir, readFile, rename, rm, truncate, writeFile } from 'node:fs/promises';
import { basename } from 'node:path';
import { Readable } from 'node:stream';
import { expect, test, vi } from 'vitest';
import type { OpenedProject } from '#bridge/contract/workspace.ts';
import type { SourceRegistry } from '#main/service/sources/source-registry.ts';
import { keptReviewFile } from '#shared/aicollab/job-ids.ts';
import { codedError } from '#shared/errors.ts';
import {
  MARKDOWN_SOURCE,
  markdownDocument,
  pictureDocument,
  sheetDocument,
  wordDocument,
} from '#tests/helpers/documents/review-documents.ts';
import { TEST_PASSWORD } from '#tests/helpers/keys.ts';
import { plainSources, projectOf, scanDocument, storedProject } from '#tests/helpers/review-files.ts';
import { contentOf, createTestWorkspaces } from '#tests/helpers/workspaces.ts';
import { RecentWorkspaceIndex } from './recent-index.ts';

/**
 * What the default project must give back. Tests compare with it and send parts of it, but don't
 * change it.
 */
const SOURCES = plainSources(storedProject());

test.each(['v1', 'v2', 'v3'] as const)(
  'a project comes back from %s with its sources and recognised pages',
  async (format) => {
    const { service, pathOf, bytesOf, ocrPages } = await createTestWorkspaces();
    const filePath = pathOf('a.qav');
    const project = { ...storedProject(), aiJobId: 'mvj' };
    expect(await service.save({ ...contentOf(project), filePath, format })).toMatchObject({
      format,
      savedRevision: 1,
    });
    const opened = await service.open(filePath);
    expect(opened).toMatchObject({ format, snapshot: project });
    expect(await bytesOf(opened)).toEqual(SOURCES);
    // Recognised pages are filed under the id of the registered source, which is new with each
    // opening, and not under the id of the document.
    expect(ocrPages.get(`source:${opened.sourceRefs.a.id}`)).toEqual(
      opened.snapshot.documents[0].detection.ocrCachePages,
    );
    expect(await service.readReviewProfile(filePath)).toMatchObject({ format, sourceName: '借款纠纷' });
    // The count of corrections isn't stored by this test itself. It comes from the profile that
    // the service builds while it saves, opens or reads the file.
    expect(await service.listRecent()).toMatchObject([
      { filePath, documentCount: 2, reusableCorrectionCount: 1, aiJobId: 'mvj' },
    ]);
  },
);

test.each(['v2', 'v3'] as const)(
  'a locked session saves its %s file in place and elsewhere, in the same layout',
  async (format) => {
    const { service, keys, pathOf, bytesOf, registry } = await createTestWorkspaces();
    const first = pathOf('a.qav');
    let saved = await service.save({ ...contentOf(), filePath: first, format });
    // From here on the bytes can come only from what the first save left open, as the requests
    // send no sources.
    keys.lock();
    // The first round replaces the very file that the references read from, the second writes
    // beside it. Each round uses the references that the one before has returned.
    for (const filePath of [first, pathOf('b.qav')]) {
      saved = await service.save({
        ...contentOf(),
        sources: {},
        sourceRefs: saved.sourceRefs,
        filePath,
        sourceFilePath: first,
      });
      // Two documents, two registered sources: those that a save has replaced must be let go, or
      // the registry would grow with each round.
      expect([saved.format, registry.size, await bytesOf(saved)]).toEqual([format, 2, SOURCES]);
    }
    // Only what was open before the lock goes on working. A fresh opening needs the keys.
    await expect(service.open(first)).rejects.toMatchObject({ code: 'KEY_HIERARCHY_LOCKED' });
  },
);

// Each row names the layout on the disk, the change to an otherwise good request, and the expected
// code. The first two ask for another layout under the same path, the third contradicts the
// revision of its snapshot, and the last has a document whose bytes are neither sent, referenced
// nor in the old file.
test.each([
  ['v1', { format: 'v2' }, 'WORKSPACE_LEGACY_SAVE_AS_REQUIRED'],
  ['v2', { format: 'v3' }, 'WORKSPACE_V3_SAVE_AS_REQUIRED'],
  ['v2', { revision: 2 }, 'WORKSPACE_REVISION_MISMATCH'],
  ['v2', { snapshot: projectOf([scanDocument('new')]) }, 'QAV_V2_SOURCE_MISSING'],
] as const)(
  'a refused save leaves the %s file and its references as they were (case %#)',
  async (format, change, code) => {
    const { service, pathOf, bytesOf } = await createTestWorkspaces();
    const filePath = pathOf('a.qav');
    await service.save({ ...contentOf(), filePath, format });
    // Opened again because a plain save returns no references, and the test needs them for each
    // layout.
    const [before, { sourceRefs }] = [await readFile(filePath), await service.open(filePath)];
    await expect(service.save({ ...contentOf(), sourceRefs, filePath, ...change })).rejects.toMatchObject({
      code,
    });
    // A refusal must come before the first byte is written. Compared as bytes, since a file that
    // merely opens could still have been written anew.
    expect((await readFile(filePath)).equals(before)).toBe(true);
    expect(await bytesOf({ sourceRefs })).toEqual(SOURCES);
  },
);

test.each(['v1', 'v2', 'v3'] as const)(
  'a truncated %s file is told plainly, and nothing of it opens',
  async (format) => {
    const { service, pathOf, registry } = await createTestWorkspaces();
    const filePath = pathOf('a.qav');
    await service.save({ ...contentOf(), filePath, format });
    // The save may have registered sources of its own, so the number is compared with this one and
    // not with zero.
    const held = registry.size;
    // A single missing byte at the end is enough. The message must say that the file is damaged,
    // and the failed opening must leave no source registered.
    await writeFile(filePath, (await readFile(filePath)).subarray(0, -1));
    await expect(service.open(filePath)).rejects.toThrow('损坏');
    expect(registry.size).toBe(held);
  },
);

test.each(['v2', 'v3'] as const)(
  'one changed bit of a %s file costs only the documents that are stored there',
  async (format) => {
    const { service, pathOf, bytesOf } = await createTestWorkspaces();
    const filePath = pathOf('a.qav');
    const ids = ['a', 'b', 'c'];
    // Random bytes don't compress, so places in the file can be reckoned: a fills about the first
    // 9 million bytes, b those up to 18 million, c the rest.
    const sources = Object.fromEntries(ids.map((id) => [id, randomBytes(9_000_000)]));
    const project = projectOf(ids.map((id) => scanDocument(id)));
    await service.save({ ...contentOf(project), sources, filePath, format });
    const whole = await readFile(filePath);
    // Starts from the whole file each time, so that the two damages don't add up. The exclusive or
    // with 1 flips the lowest bit of one byte.
    const openWithChange = async (at: number) => {
      const changed = Buffer.from(whole);
      changed[at] ^= 1;
      await writeFile(filePath, changed);
      return service.open(filePath);
    };
    // 14,000,000 lies well inside b, far from both neighbours, so b alone loses its source. Its
    // review is kept, and the snapshot still lists three documents.
    const inSource = await openWithChange(14_000_000);
    const b = { id: 'b', fileName: 'b.pdf', size: 9_000_000 };
    expect(inSource.damagedDocuments).toEqual([{ ...b, isReviewLost: false }]);
    expect(inSource.snapshot.documents.map(({ id }) => id)).toEqual(ids);
    // By their own comparison: the test's would take minutes.
    const read = Object.entries(await bytesOf(inSource));
    expect(read.map(([id, bytes]) => [id, bytes.equals(sources[id])])).toEqual([
      ['a', true],
      ['c', true],
    ]);
    // What follows holds for the second layout only, where a source and the next review may share
    // a chunk.
    if (format === 'v3') return;
    // The end of one source lies in a chunk with the review of the next document.
    const between = await openWithChange(9_000_000);
    // One chunk, two kinds of loss: a can't give its source but keeps its review, while b has lost
    // the review and is therefore absent from the snapshot.
    expect(between.damagedDocuments?.map(({ id, isReviewLost }) => [id, isReviewLost])).toEqual([
      ['a', false],
      ['b', true],
    ]);
    expect(between.snapshot.documents.map(({ id }) => id)).toEqual(['a', 'c']);
  },
);

test('a document that was corrected and added again under its id is saved as it is now', async () => {
  const { service, pathOf, bytesOf, register } = await createTestWorkspaces();
  const filePath = pathOf('a.qav');
  // The second round finds document a in the old file with other bytes. Both texts have four
  // characters and twelve bytes in UTF-8, so neither the id nor the size tells them apart, and the
  // save must go by the reference.
  for (const text of ['原告张三', '原告李四']) {
    await writeFile(pathOf('a.pdf'), text);
    const content = { ...contentOf(projectOf([scanDocument('a')])), sources: {} };
    await service.save({
      ...content,
      sourceRefs: { a: await register({ filePath: pathOf('a.pdf') }) },
      filePath,
    });
    expect(await bytesOf(await service.open(filePath))).toEqual({ a: Buffer.from(text) });
  }
});

test('when the drive of a review has gone, its recovery point has the documents', async () => {
  const { service, recovery, pathOf, bytesOf } = await createTestWorkspaces();
  const stick = pathOf('stick.qav');
  const project = projectOf([scanDocument('a'), scanDocument('b')]);
  // One large source and one of a single byte, as the two may be stored and fetched differently.
  const sources = { a: randomBytes(9_000_000), b: Buffer.from('b') };
  await service.save({ ...contentOf(project), sources, filePath: stick });
  const { sourceRefs } = await service.open(stick);
  const request = { ...contentOf(project), sources: {}, sourceRefs };
  const saveElsewhere = () =>
    service.save({ ...request, filePath: pathOf('local.qav'), sourceFilePath: stick });
  // Made while the file can still be read. After the next line neither the file nor the request
  // has the bytes.
  await recovery.save({ ...request, formalFilePath: stick });
  // An emptied file stands for the missing drive: the path is still there, but no read of the old
  // content succeeds.
  await truncate(stick, 0);
  const read = await bytesOf(await saveElsewhere());
  expect([read.a.equals(sources.a), read.b.equals(sources.b)]).toEqual([true, true]);
});

test('a save makes no second review where the folder was renamed or unplugged', async () => {
  const { service, pathOf } = await createTestWorkspaces();
  const filePath = pathOf('案件', '审查.qav');
  await mkdir(pathOf('案件'));
  const { sourceRefs } = await service.save({ ...contentOf(), filePath });
  // The path that the service knows no longer exists. Its check of the own file passes over a
  // missing file, so the refusal has to come from the write itself.
  await rename(pathOf('案件'), pathOf('案件（二审）'));
  const request = { ...contentOf(), sources: {}, sourceRefs };
  await expect(service.save({ ...request, filePath })).rejects.toMatchObject({ code: 'ENOENT' });
  // The old folder must not be created again, or the user would have two reviews, one in each
  // folder.
  await expect(access(pathOf('案件'))).rejects.toThrow();
  // The same references still serve a save to another place, although the file they came from
  // isn't found under its path any more.
  const local = { ...request, filePath: pathOf('本机.qav'), sourceFilePath: filePath };
  expect(await service.save(local)).toMatchObject({ filePath: local.filePath });
});

/** What is read from a review file is copied while the user begins to work. */
const copiesOf = async (registry: SourceRegistry, { sourceRefs }: Pick<OpenedProject, 'sourceRefs'>) => {
  // A source that has no copy yet adds nothing to the list, so the lengths agree only when each
  // reference has its copy. Waiting for this keeps the tests that remove or need the copies from
  // running ahead of the copying.
  const copies = () => Object.values(sourceRefs).flatMap(({ id }) => registry.get(id)?.copy?.path ?? []);
  await expect.poll(() => copies().length).toBe(Object.keys(sourceRefs).length);
  return copies();
};

test('without any copy the user learns which originals are needed', async () => {
  const { service, pathOf, registry } = await createTestWorkspaces();
  const stick = pathOf('stick.qav');
  const project = projectOf([scanDocument('a')]);
  await service.save({ ...contentOf(project), sources: { a: randomBytes(13_000_000) }, filePath: stick });
  // No recovery point is saved in this test. Once the copies are deleted and the file is emptied,
  // no place is left that has the document.
  const opened = await service.open(stick);
  // As a clean-up program does.
  for (const path of await copiesOf(registry, opened)) await rm(path);
  await truncate(stick, 0);
  const request = { ...contentOf(project), sources: {}, sourceRefs: opened.sourceRefs };
  // The details name the file and its size, which is what the user needs to find the original
  // again.
  await expect(
    service.save({ ...request, filePath: pathOf('local.qav'), sourceFilePath: stick }),
  ).rejects.toMatchObject({
    code: 'WORKSPACE_SOURCE_UNREADABLE',
    details: [{ id: 'a', fileName: 'a.pdf', size: 13_000_000 }],
  });
});

// The third item makes the foreign content out of the bytes of b.qav. In the first row this is a
// complete file that the same keys open, so only the noted seal shows that it isn't the one that
// was opened.
test.each([
  ['another review', 'WORKSPACE_FILE_CHANGED', (whole: Buffer) => whole],
  ['a part of one', 'SECURE_CONTAINER_TRUNCATED', (whole: Buffer) => whole.subarray(0, -1)],
  ['something else', 'SECURE_CONTAINER_INVALID_MAGIC', () => Buffer.alloc(100)],
] as const)(
  'a review whose file another program overwrites with %s keeps its documents, and is saved elsewhere',
  async (_kind, code, contentFrom) => {
    const { service, pathOf, bytesOf, registry } = await createTestWorkspaces();
    const filePath = pathOf('a.qav');
    await service.save({ ...contentOf(), filePath });
    await service.save({ ...contentOf(), filePath: pathOf('b.qav') });
    const overwrite = async (path: string) => writeFile(path, contentFrom(await readFile(pathOf('b.qav'))));
    const opened = await service.open(filePath);
    // The copies have to be complete before the overwriting, because afterwards the file can't
    // supply what was not yet copied.
    await copiesOf(registry, opened);
    await overwrite(filePath);
    const changed = await readFile(filePath);

    const request = { ...contentOf(), sources: {}, sourceRefs: opened.sourceRefs, sourceFilePath: filePath };
    // In the second and third rows the header can't be read for the comparison, and that error
    // comes out instead of WORKSPACE_FILE_CHANGED. Each of them stops the save.
    await expect(service.save({ ...request, filePath })).rejects.toMatchObject({ code });
    // What the other program has written belongs to someone else, so a refused save must leave it
    // alone.
    expect((await readFile(filePath)).equals(changed)).toBe(true);
    // Allowed without a look at the seal, since the target isn't the file that the review came
    // from.
    const saved = await service.save({ ...request, filePath: pathOf('c.qav') });
    expect(await bytesOf(await service.open(pathOf('c.qav')))).toEqual(SOURCES);
    // Before the first change after a save there is no recovery point either.
    await overwrite(pathOf('c.qav'));
    // These references come from the save and not from an opening, so a save must provide for the
    // loss of its own file as well.
    expect(await bytesOf(saved)).toEqual(SOURCES);
  },
);

test.each(['of another project', 'damaged'])(
  'sources come from their references when the old file is %s',
  async (state) => {
    const { service, pathOf, bytesOf, registry } = await createTestWorkspaces();
    const old = pathOf('old.qav');
    await service.save({ ...contentOf(), filePath: old });
    if (state === 'damaged') await truncate(old, 65_600);
    // The old file has a document a too. Its bytes must not be taken for this one, which belongs
    // to another project or can't be read there.
    const { sourceRef } = await registry.register({ fileName: 'a.pdf', fileBuffer: Buffer.from('mine') });
    const content = {
      ...contentOf(projectOf([scanDocument('a')], { projectId: 'other' })),
      sources: {},
      sourceRefs: { a: sourceRef },
    };
    // Another project may replace the old file itself, which the service has just written and
    // knows by its seal. The damaged file is left alone and the save goes to a new path.
    const saved = await service.save({
      ...content,
      filePath: state === 'damaged' ? pathOf('new.qav') : old,
      sourceFilePath: old,
    });
    expect(await bytesOf(saved)).toEqual({ a: Buffer.from('mine') });
  },
);

test('a project of all kinds stays the same on its way through every store, and is read behind a locked screen', async () => {
  const { service, recovery, transfer, keys, pathOf, bytesOf } = await createTestWorkspaces();
  const entries = [{ key: 'name_cn:乙', token: '某乙', canonical: null }];
  const project = projectOf(
    [
      { ...wordDocument('w'), relativePath: '卷一/w.doc', legacyOffice: { extension: '.doc' } },
      scanDocument('p', { pages: 101, findings: 3 }),
      pictureDocument('i'),
      sheetDocument('s'),
      markdownDocument('m'),
    ].map((document) => ({
      ...document,
      review: { ...document.review, note: '\ud840\u2028\n' },
      detection: { ...document.detection, missingRulePacks: ['金融'], hasOnlyRules: true },
      exportState: { ...document.exportState, keptReadable: ['3-5 大地'] },
    })),
    {
      activeDocumentId: 'i',
      entitySelection: [],
      orgExemptions: { categoryOverrides: { judicial: true }, restoredNames: ['某市人民法院'] },
      folderBatch: { schemaVersion: 1, sourceRootName: '卷', scannedAt: '', skippedItems: [] },
      inheritedPseudonymProfile: { schemaVersion: 1, entries: [], reservedTokens: ['某丙'] },
      rulesetSnapshot: { id: 'rules' },
      reviewDecisionEvents: [{ id: 'd', occurrenceAnchor: { kind: 'image', bbox: {} } }],
      projectModeSnapshot: {
        tableName: '华砺案',
        subjects: [{ key: 'name_cn:甲', subjectId: 's' }],
        sharedMapping: [['name_cn:甲', '某甲']],
        mergeSnapshots: [{ canonicalKey: 'name_cn:甲', entries }],
        fileOverrides: [{ documentId: 'w', entries: [['name_cn:甲', '原告']] }],
      },
    },
  );
  const sources = { ...plainSources(project), m: MARKDOWN_SOURCE };
  // What the last store gave back. Each round saves this and not the original, so a loss in one
  // store would show in all that follow.
  let held: Pick<OpenedProject, 'sources' | 'sourceRefs'> & { snapshot: typeof project } = {
    snapshot: project,
    sources,
    sourceRefs: {},
  };
  // The snapshot is compared first. Then the keys are locked, so that the bytes must come through
  // readers that are already open, and unlocked again because the next store needs them.
  async function expectWhole(opening: Promise<OpenedProject>) {
    held = await opening;
    expect(held.snapshot).toMatchObject(project);
    keys.lock();
    expect(await bytesOf(held)).toEqual(sources);
    await keys.unlock(TEST_PASSWORD);
  }
  for (const format of ['v1', 'v2', 'v3'] as const) {
    const filePath = pathOf(`${format}.qav`);
    // The layout and the path stand last on purpose: after the first round `held` also carries
    // those of the file opened before, and they would win if it were spread later.
    await service.save({ ...contentOf(project), ...held, format, filePath });
    await expectWhole(service.open(filePath));
  }
  // The chain goes on from the third layout: a transfer copy with its own password, opened through
  // a reader, and from that a recovery point.
  const copy = await transfer.createTransferCopy(pathOf('v3.qav'), pathOf('copy.qav'));
  await expectWhole(
    service.openTransientV2Reader(await transfer.openTransferCopy(copy.filePath, copy.transferPassword)),
  );
  await recovery.save({ ...contentOf(project), ...held });
  await expectWhole(recovery.open(project.projectId));
});

test('a spreadsheet with the checkpoint of a long recognition fits into the third layout', async () => {
  const { service, pathOf } = await createTestWorkspaces();
  const text = '路'.repeat(1000);
  // 1500 matches of 1000 characters, at three bytes each in UTF-8, make 4.5 MB of text in the
  // checkpoint of a single document.
  const matches = Array.from({ length: 1500 }, () => ({ type: 'address', text, start: 0, end: 1000 }));
  const recognitionProgress = {
    schemaVersion: 1,
    status: 'complete',
    processedCells: 1,
    totalCells: 1,
    ranges: [{ sheetId: 's', range: { r1: 0, r2: 0, c1: 0, c2: 0 }, cellCount: 1, status: 'complete' }],
    checkpoint: { fingerprint: 'a'.repeat(64), chunks: [{ index: 0, matches }] },
  };
  const project = projectOf([sheetDocument('s', { recognitionProgress })]);
  await service.save({ ...contentOf(project), filePath: pathOf('a.qav'), format: 'v3' });
  // The snapshot is compared as a whole, so a checkpoint that was cut or dropped to make it fit
  // would fail here.
  expect((await service.open(pathOf('a.qav'))).snapshot).toMatchObject(project);
});

test.each(['open', 'readReviewProfile'] as const)(
  "after %s of a plain file, another scan of the same name doesn't get its recognised pages",
  async (read) => {
    const { service, pathOf, register, ocrPages } = await createTestWorkspaces();
    await service.save({ ...contentOf(), filePath: pathOf('a.qav'), format: 'v1' });
    await service[read](pathOf('a.qav'));
    // The same file name as a stored document, but other bytes. Pages handed over by name would
    // show the text of the wrong scan.
    const other = { fileName: 'a.pdf', fileBuffer: Buffer.from('%PDF other') };
    const { id } = await register(other);
    expect(ocrPages.get(`source:${id}`)).toBeUndefined();
  },
);

test('of saves that overlap the last one stays, and what still names their references is served', async () => {
  const { service, pathOf, bytesOf, registry, register } = await createTestWorkspaces();
  const filePath = pathOf('a.qav');
  // Registered once, before the saves. The second and third save therefore name ids that the first
  // may already have replaced.
  const sourceRefs = {
    a: await register({ fileName: 'a.pdf', fileBuffer: SOURCES.a }),
    b: await register({ fileName: 'b.pdf', fileBuffer: SOURCES.b }),
  };
  // All three are started without waiting. The service has to put them in order, or the file could
  // end with revision 1 or 2.
  const answers = await Promise.all(
    [1, 2, 3].map((contentRevision) => {
      const content = { ...contentOf(storedProject({ contentRevision })), sources: {}, sourceRefs };
      // null isn't replaced by the default as undefined would be, so these saves don't count as
      // saves of a file that was opened from this path.
      return service.save({ ...content, filePath, sourceFilePath: null });
    }),
  );
  // Two sources remain after three saves, and yet the references from before the first one still
  // deliver the bytes.
  expect([registry.size, await bytesOf(answers[2]), await bytesOf({ sourceRefs })]).toEqual([
    2,
    SOURCES,
    SOURCES,
  ]);
  expect((await service.open(filePath)).snapshot.contentRevision).toBe(3);
});

test("a save counts although an old source can't be closed", async () => {
  const { service, pathOf, bytesOf, registry } = await createTestWorkspaces();
  // This source gives no bytes and refuses to close. The bytes sent along with the request have to
  // be used, and the error from closing must not reach the caller.
  const { sourceRef } = await registry.registerProvider({
    fileName: 'a.pdf',
    size: 1,
    provider: { openReadStream: () => Readable.from([]), close: () => Promise.reject(new Error('EIO')) },
  });
  const saved = await service.save({
    ...contentOf(),
    sourceRefs: { a: sourceRef },
    filePath: pathOf('a.qav'),
  });
  expect(await bytesOf(saved)).toEqual(SOURCES);
});

test('a document that LibreOffice converted keeps its origin', async () => {
  const { service, pathOf } = await createTestWorkspaces();
  const legacyOffice = { extension: '.doc', engine: 'libreoffice', normalizationVersion: 3 };
  const document = { ...wordDocument('a'), legacyOffice };
  await service.save({
    ...contentOf(projectOf([document], { schemaVersion: 1 })),
    filePath: pathOf('a.qav'),
  });
  // The origin has to come back on the reference too, and with all three fields, not merely the
  // extension.
  expect((await service.open(pathOf('a.qav'))).sourceRefs.a.legacyOffice).toEqual(legacyOffice);
});

test('a saved review is listed by the name that its user chose, else by its documents', async () => {
  const { service, pathOf } = await createTestWorkspaces();
  // The first name is a chosen one. The other two have the form of proposals, with a count or a
  // number in brackets, so the list shows the documents instead.
  for (const name of ['张三案二审', '批量审查（3份）', '脱敏审查文件 (2)'])
    await service.save({ ...contentOf(), filePath: pathOf(`${name}.qav`), format: 'v1' });
  const names = (await service.listRecent()).map(({ displayName }) => displayName);
  const [{ fileName }] = storedProject().documents;
  const byDocuments = `${fileName} 等 2 份文档`;
  // Both sides are sorted, since the order of the list isn't the matter here.
  expect(names.sort()).toEqual(['张三案二审', byDocuments, byDocuments].sort());
});

test('the recent list takes over a plain one, keeps the newest twenty, and outlives damage', async () => {
  const { keys, pathOf } = await createTestWorkspaces();
  // Locked from the start: the recent list has to work before the user has entered the password.
  keys.lock();
  const index = new RecentWorkspaceIndex(pathOf('recent.lri'), keys, pathOf('recent.json'));
  const remember = (filePath: string) =>
    index.remember(filePath, () => ({ displayName: '张三', lastOpenedAt: 'now', documentCount: 1 }));
  // Gives the paths whose files are there, or with false those whose files have gone but which are
  // still listed.
  const listed = async (isThere = true) =>
    (await index.list()).flatMap(({ filePath, fileExists }) => (fileExists === isThere ? filePath : []));
  const paths = Array.from({ length: 21 }, (_, number) => pathOf(`${number}.qav`));
  for (const path of paths) await writeFile(path, '');
  // The older, unencrypted list, with one entry that has a time no later call supplies.
  await writeFile(
    pathOf('recent.json'),
    JSON.stringify({ schemaVersion: 1, items: [{ filePath: paths[0], lastSavedAt: 'then' }] }),
  );

  await remember(paths[0]);
  // `remember` sends no lastSavedAt, so 'then' can come only from the plain list, which must be
  // gone once it has been taken over.
  expect(await index.list()).toMatchObject([{ displayName: '张三', lastSavedAt: 'then' }]);
  await expect(readFile(pathOf('recent.json'))).rejects.toThrow('ENOENT');
  await Promise.all(paths.map(remember));
  await rm(paths[20]);
  await index.forget(paths[19]);
  // Of 0 to 20 the oldest, 0, falls out and 19 is forgotten. That leaves 18 down to 1 with their
  // files, and 20, whose file was deleted, as an entry without one.
  expect([await listed(), await listed(false)]).toEqual([paths.slice(1, 19).reverse(), [paths[20]]]);

  // Held by another program for a moment, it is no empty list.
  vi.spyOn(keys, 'unwrapLocalCmkSlotForProtectedWrite').mockImplementationOnce(() => {
    throw codedError('EBUSY', '');
  });
  // The failure has to reach the caller. If it passed for an empty list, the next `remember` would
  // replace the good one.
  await expect(index.list()).rejects.toThrow();
  // Real damage is treated otherwise: the list begins anew with the entry that is being
  // remembered.
  await writeFile(pathOf('recent.lri'), 'damaged');
  await remember(paths[1]);
  expect(await listed()).toEqual([paths[1]]);
});

test('a review that an automatic run has stored takes no place from those that the user has saved', async () => {
  const { keys, pathOf } = await createTestWorkspaces();
  const index = new RecentWorkspaceIndex(pathOf('recent.lri'), keys, pathOf('recent.json'));
  // 21 runs, one more than the list has places, in the folder for automatic reviews and with names
  // of 32 digits.
  const ofRuns = Array.from({ length: 21 }, (_, number) =>
    pathOf('private-review', 'automatic', `mvj_${String(number).padStart(32, '0')}.qav`),
  );
  await mkdir(pathOf('private-review', 'automatic'), { recursive: true });
  const own = pathOf('张三案.qav');
  const save = async (path: string) => {
    await writeFile(path, '');
    const entry = { displayName: '', lastOpenedAt: '', documentCount: 1, aiJobId: basename(path) };
    await index.remember(path, () => entry);
  };
  const listed = async () => (await index.list()).map(({ filePath }) => filePath);
  // One after the other, with the user's own review first. By age alone it would be the first to
  // fall out.
  for (const path of [own, ...ofRuns]) await save(path);
  // Its job has been forgotten.
  await rm(ofRuns[20]);
  // The own review and the runs 2 to 20 make twenty. Run 20 has lost its file and isn't shown,
  // which leaves 18 runs.
  expect(await listed()).toEqual([own, ...ofRuns.slice(2, 20).reverse()]);
  // The user has corrected the oldest.
  const corrected = keptReviewFile(ofRuns[2]);
  await save(corrected);
  // The corrected file counts as the user's own and goes to the front. Run 2, from which it was
  // made, is no longer listed.
  expect(await listed()).toEqual([corrected, own, ...ofRuns.slice(3, 20).reverse()]);
  // Nor do his own take the place of the last one.
  await save(ofRuns[20]);
  const more = Array.from({ length: 19 }, (_, number) => pathOf(`${number}.qav`));
  for (const path of more) await save(path);
  // The 19 new ones and the corrected file fill the twenty places, so the older own review falls
  // out. The last run stays as an entry beyond them.
  expect(await listed()).toEqual([...more.reverse(), corrected, ofRuns[20]]);
});

test('a file opens although the recent list can not be written', async () => {
  const { service, pathOf } = await createTestWorkspaces();
  // A folder with something in it, at the path where the list belongs, can neither be read as a
  // file nor be replaced by one.
  await mkdir(pathOf('recent.lri', 'held'), { recursive: true });
  await service.save({ ...contentOf(), filePath: pathOf('a.qav') });
  expect(await service.open(pathOf('a.qav'))).toMatchObject({ snapshot: storedProject() });
  expect(await service.readReviewProfile(pathOf('a.qav'))).toMatchObject({ sourceName: '借款纠纷' });
});

test('an encrypted file stays encrypted when a save names no format', async () => {
  const { service, pathOf } = await createTestWorkspaces();
  const filePath = pathOf('a.qav');
  await service.save({ ...contentOf(), filePath, format: 'v2' });
  // Nothing in the request asks for encryption. The service must see from the file on the disk
  // that a plain one may not replace it.
  await service.save({ ...contentOf(), filePath, format: undefined });
  expect(await service.open(filePath)).toMatchObject({ format: 'v2' });
});
