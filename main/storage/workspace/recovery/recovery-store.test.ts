/*
 * Runs the recovery store against real files. The tests save projects, then damage, copy or delete
 * what lies in the recovery folder, or call startAgain for a store that has to rely on the disk
 * alone, and check what opening, listing and the next save make of it. cutContentOf and send play
 * the page: they cut a snapshot into an outline and parts, hand over the early groups and save the
 * rest. Session tests chain several starts, so the order of beginSession, save and
 * markSessionClean is what they are about.
 */
import { createReadStream } from 'node:fs';
import { cp, mkdir, readdir, readFile, rename, rm, stat, truncate, writeFile } from 'node:fs/promises';
import { join, parse } from 'node:path';
import { Readable } from 'node:stream';
import { expect, test, vi } from 'vitest';
import { replaceFileAtomically } from '#main/base/atomic-file.ts';
import { ProtectedObjectStore } from '#main/storage/protected-object-store.ts';
import { codedError } from '#shared/errors.ts';
import type { WorkspaceSnapshot } from '#shared/workspace/snapshot.ts';
import { cutSnapshot, groupsOf } from '#shared/workspace/snapshot-parts.ts';
import { MARKDOWN_SOURCE, markdownDocument } from '#tests/helpers/documents/review-documents.ts';
import {
  plainSources,
  projectOf,
  scanDocument,
  sourceBytesOf,
  storedProject,
} from '#tests/helpers/review-files.ts';
import { contentOf, createTestWorkspaces } from '#tests/helpers/workspaces.ts';
import type { WorkspaceRecoveryStore } from './recovery-store.ts';

// With spy the real function still runs, so markers reach the disk as usual. Only the full-disk
// test makes single calls fail.
vi.mock('#main/base/atomic-file.ts', { spy: true });

/**
 * Has to be the project id that storedProject and projectOf give by default: the tests save those
 * projects and then look for them under this id.
 */
const ID = 'project-1';
const STORED = 'tests/documents/stored';
const revision = (contentRevision: number) => contentOf(storedProject({ contentRevision }));
/**
 * A source file has a name of its own, not the document's id, so its path can only be learnt from
 * the point's meta.
 */
const sourceFileOf = async (recovery: WorkspaceRecoveryStore, documentId: string) =>
  `${(await recovery.readCurrent(ID)).meta.sources[documentId].file}.lrs`;
const idsOf = (items: { projectId: string }[]) => items.map(({ projectId }) => projectId).sort();

test('the newest revision wins, and only changed sources are written', async () => {
  const { recovery, pathOf, bytesOf, registry } = await createTestWorkspaces();
  // Both saves start before either has ended. Revision 5 must be judged against the 7 that goes
  // before it, not against the empty folder that it found when it was called.
  const answers = await Promise.all([7, 5].map((number) => recovery.save(revision(number))));
  expect(answers).toMatchObject([{ stale: false }, { stale: true, savedRevision: 7 }]);

  const fileA = await sourceFileOf(recovery, 'a');
  const sourceA = pathOf('recovery', ID, 'sources', fileA);
  // A file that is written anew and moved into place normally gets another inode, so the same
  // number under the same name shows that the source was left alone.
  const { ino } = await stat(sourceA);
  // The same revision again is not stale. Document b is no longer in the project, so its source
  // file has to go while that of a stays.
  await recovery.save(contentOf(projectOf([scanDocument('a')], { contentRevision: 7 })));
  expect([(await stat(sourceA)).ino, await readdir(pathOf('recovery', ID, 'sources'))]).toEqual([
    ino,
    [fileA],
  ]);

  const long = Buffer.alloc(200_000);
  await recovery.save({ ...revision(8), sources: { a: long, b: long } });
  // One byte changes in the middle and the length stays 200,000, so neither the size nor the two
  // ends of the file give the change away. The range read below starts at 99,999 and gives the
  // untouched 0, then the 1.
  const edited = Buffer.from(long).fill(1, 100_000, 100_001);
  await recovery.save({ ...revision(9), sources: { a: edited, b: long }, format: 'v3' });
  const opened = await recovery.open(ID);
  expect(opened).toMatchObject({ format: 'v3', snapshot: { contentRevision: 9 } });
  expect([...(await registry.readRange(opened.sourceRefs.a, 99_999, 2))]).toEqual([0, 1]);

  // The review goes on with the references into the point itself.
  await recovery.save({ ...revision(10), sources: {}, sourceRefs: opened.sourceRefs });
  // The save of revision 10 took its sources from these references, and must not pull the files
  // away from under them.
  expect((await bytesOf(opened)).a.equals(edited)).toBe(true);
  // Discarding also gives back the references that open registered, or the registry would not be
  // empty.
  await recovery.discard(ID);
  expect([registry.size, await readdir(pathOf('recovery'))]).toEqual([0, []]);
});

test('a failed save leaves the last point, and a damaged point stops no save', async () => {
  const { recovery, pathOf, bytesOf, registry } = await createTestWorkspaces();
  await recovery.save(revision(1));
  // Delivers 5 of the 9 bytes announced below and then fails, like a drive that is pulled out
  // during the copy.
  async function* breakingOff() {
    yield Buffer.alloc(5);
    throw new Error('unplugged');
  }
  const { sourceRef } = await registry.registerProvider({
    fileName: 'a',
    size: 9,
    provider: { openReadStream: () => Readable.from(breakingOff()) },
  });
  await expect(
    recovery.save({ ...revision(2), sources: { b: sourceBytesOf('b') }, sourceRefs: { a: sourceRef } }),
  ).rejects.toMatchObject({ code: 'WORKSPACE_SOURCE_MISSING' });
  // Document b has neither bytes nor a reference here. That the last point holds its source does
  // not help: a save must say where each source comes from.
  await expect(recovery.save({ ...revision(2), sources: { a: Buffer.from('new') } })).rejects.toMatchObject({
    code: 'WORKSPACE_SOURCE_MISSING',
  });
  await expect(
    recovery.save(contentOf(storedProject({ schemaVersion: 1, activeDocumentId: 'gone' }))),
  ).rejects.toThrow('activeDocumentId');
  // All three refused saves came after revision 1. The bytes of a are still the old ones, not
  // 'new', so nothing of a failed save has reached the point.
  expect(await bytesOf(await recovery.open(ID))).toEqual(plainSources(storedProject()));

  await writeFile(pathOf('recovery', ID, 'workspace.lrs'), 'damaged');
  await expect(recovery.open(ID)).rejects.toMatchObject({ code: 'WORKSPACE_RECOVERY_INVALID' });
  expect(await recovery.list()).toEqual([]);
  // The damaged point can't tell its revision, so there is nothing to compare 3 with, and the save
  // counts as the first one.
  await recovery.save(revision(3));
  expect(await recovery.list()).toMatchObject([{ lastAutosavedRevision: 3, fileKinds: ['pdf', 'pdf'] }]);
});

test('a point under keys that are gone is replaced, with its sources', async () => {
  const [before, now] = [await createTestWorkspaces(), await createTestWorkspaces()];
  await before.recovery.save(revision(1));
  await cp(before.pathOf('recovery'), now.pathOf('recovery'), { recursive: true });
  // The same documents lie there already, but encrypted under the other workspace's keys. Had the
  // save kept those source files as unchanged, the next line could not read them.
  await now.recovery.save(revision(2));
  expect(await now.bytesOf(await now.recovery.open(ID))).toEqual(plainSources(storedProject()));
});

/** As the page sends it, which leaves out what the last point has, and sends what is long ahead. */
async function cutContentOf(snapshot: WorkspaceSnapshot, stored?: ReadonlySet<string>) {
  const { outline, gaps, parts } = await cutSnapshot(snapshot);
  // Groups hold only the parts whose ids are not in `stored`; without `stored` the page sends
  // everything.
  const groups = [...groupsOf(parts, stored)];
  // The last group travels in the request itself, the others go ahead. If nothing has to be sent
  // there is no group: spreading undefined adds no fields, and size is 0.
  return {
    ahead: groups.slice(0, -1),
    request: { ...contentOf(snapshot), snapshot: outline, gaps, ...groups[groups.length - 1] },
    parts,
    size: groups.reduce((sum, { partBytes }) => sum + partBytes.length, 0),
  };
}

function send(
  recovery: WorkspaceRecoveryStore,
  { ahead, request }: Awaited<ReturnType<typeof cutContentOf>>,
) {
  // The groups have to arrive before the save that needs them, because its gaps name ids whose
  // bytes came only this way.
  for (const group of ahead) recovery.takeParts({ projectId: ID, ...group });
  return recovery.save(request);
}

test('one decision writes little, and a crash at any moment leaves a whole review with its own sources', async () => {
  const { recovery, startAgain, pathOf, bytesOf } = await createTestWorkspaces();
  const document = scanDocument('a', { findings: 6000 });
  const before = projectOf([document, scanDocument('b')]);
  const first = await cutContentOf(before);
  await send(recovery, first);

  // One of 6000 findings goes. The second request may then be at most a twentieth of the first,
  // which it can only be if untouched parts are left out.
  const entities = document.review.entities.filter((_, at) => at !== 3000);
  const changed = { ...document, review: { ...document.review, entities } };
  const after = projectOf([changed, scanDocument('b')], { contentRevision: 2 });
  const second = await cutContentOf(after, new Set(first.parts.keys()));
  expect(second.size).toBeLessThan(first.size / 20);
  // Of the same size, as a corrected document may be.
  const replaced = Buffer.from(String(sourceBytesOf('a')).replace('PDF', 'pdf'));
  second.request.sources = { ...second.request.sources, a: replaced };

  const crashes: string[] = [];
  // The real method is taken before the spy replaces it on the prototype. It needs the store as
  // `this`, hence the function expression and the call below.
  const { write } = ProtectedObjectStore.prototype;
  const writing = vi.spyOn(ProtectedObjectStore.prototype, 'write').mockImplementation(async function (
    this: ProtectedObjectStore,
    object,
  ) {
    // The folder is copied after each finished write and before the save goes on to clean up, so
    // each copy is what a crash at that moment would leave.
    await write.call(this, object);
    crashes.push(pathOf(`crash-${crashes.length}`));
    await cp(pathOf('recovery'), crashes[crashes.length - 1], { recursive: true });
  });
  await recovery.save(second.request);
  writing.mockRestore();
  const found: unknown[] = [];
  for (const crash of crashes) {
    // Each copy takes the place of the real folder and is opened by a fresh store, which knows
    // nothing of the save that was going on.
    await rm(pathOf('recovery'), { recursive: true });
    await rename(crash, pathOf('recovery'));
    const opened = await startAgain().recovery.open(ID);
    expect(opened.damagedDocuments).toBeUndefined();
    found.push([opened.snapshot, String((await bytesOf(opened)).a)]);
  }
  // Two writes, so two crashes. After the first, the new source lies beside the old one under
  // another name, and the old point still leads to the old bytes. The second writes the point,
  // which switches review and source at once. The changed part is far below 1 MiB, so it stands in
  // the point and needs no pack of its own.
  expect(found).toEqual([
    [before, String(sourceBytesOf('a'))],
    [after, String(replaced)],
  ]);
});

test('parts that are gone are asked for, and cost only the documents that they belong to', async () => {
  const { recovery, startAgain, pathOf, bytesOf } = await createTestWorkspaces();
  const project = projectOf([scanDocument('a', { findings: 6000 }), scanDocument('b')]);
  const whole = await cutContentOf(project);
  // Makes sure that the project is big enough for parts to go ahead; otherwise takeParts would
  // never be tried here.
  expect(whole.ahead.length).toBeGreaterThan(1);
  await send(recovery, whole);
  const unchanged = (await cutContentOf(project, new Set(whole.parts.keys()))).request;
  // The request names its parts but carries none of their bytes. A store that has just started
  // must find them through the stored point.
  await startAgain().recovery.save(unchanged);

  // Packs are named by a random UUID, which is 36 hex digits and dashes; workspace.lrs and the
  // sources folder don't match.
  const packOf = async () =>
    (await readdir(pathOf('recovery', ID))).find((name) => /^[\da-f-]{36}/.test(name)) ?? '';
  // Cuts off the end of a pack of more than 1 MiB. None of its parts is used then, not even those
  // that lie before the cut.
  await truncate(pathOf('recovery', ID, await packOf()), 100_000);
  const opened = await startAgain().recovery.open(ID);
  expect(opened.snapshot.documents.map(({ id }) => id)).toEqual(['b']);
  expect(opened.damagedDocuments).toMatchObject([{ id: 'a', isReviewLost: true }]);
  expect(await bytesOf(opened)).toEqual({ b: sourceBytesOf('b') });

  // The page sends all of it again, and what it sends stands for what is damaged.
  await send(recovery, whole);
  // Parts that are sent again are not looked for in the old pack, so the point no longer refers to
  // it and the clean-up deletes it. That is why packOf finds the new pack below.
  expect((await startAgain().recovery.open(ID)).snapshot).toEqual(project);

  await rm(pathOf('recovery', ID, await packOf()));
  const refusal = { code: 'WORKSPACE_RECOVERY_PART_MISSING' };
  // A missing pack must refuse the save. A point written without those parts would replace the
  // review with one full of holes.
  await expect(recovery.save(unchanged)).rejects.toMatchObject(refusal);
  await send(recovery, whole);
  expect((await recovery.open(ID)).snapshot).toEqual(project);
  await recovery.discard(ID);
  // After a discard nothing is stored, so the store must not count on parts that it knew of
  // before.
  await expect(recovery.save(unchanged)).rejects.toMatchObject(refusal);
});

test('what a first save has left that broke off goes at the next start, and no file is called by a document', async () => {
  const { recovery, startAgain, pathOf } = await createTestWorkspaces();
  // Long and odd enough not to turn up by chance in a random name or in encrypted bytes.
  const id = 'batch-doc-1x2y3z4';
  await recovery.save(contentOf(projectOf([scanDocument(id)])));
  const names = await readdir(pathOf('recovery'), { recursive: true });
  const files = names.filter((name) => name.endsWith('.lrs'));
  // Read as latin1, each byte becomes one character, so the id would be found in the clear
  // anywhere in a file.
  const heads = await Promise.all(files.map((name) => readFile(pathOf('recovery', name), 'latin1')));
  expect([files.length, [...names, ...heads].join().includes(id)]).toEqual([2, false]);

  await startAgain().recovery.beginSession();
  expect(await recovery.list()).toHaveLength(1);
  // Without its point the folder looks like a first save that broke off after writing the source.
  // The start before this one left it alone, since the point was there.
  await rm(pathOf('recovery', ID, 'workspace.lrs'));
  await startAgain().recovery.beginSession();
  expect(await readdir(pathOf('recovery'))).toEqual(['.active-session.json']);
});

test('no id leads out of the folder', async () => {
  const { recovery, folder } = await createTestWorkspaces();
  const refused = { code: 'WORKSPACE_RECOVERY_INVALID_PROJECT_ID' };
  // The dots are refused by the lookahead of SAFE_NAME, the empty id by its plus sign, and both
  // slashes because they are not among the allowed characters.
  for (const id of ['..', '.', '', 'a/b', 'a\\b']) {
    await expect(recovery.save(contentOf(storedProject({ projectId: id })))).rejects.toMatchObject(refused);
    await expect(recovery.discard(id)).rejects.toMatchObject(refused);
  }
  // The ids are checked before anything is created, so not even an empty recovery folder is left.
  expect(await readdir(folder)).toEqual([]);
});

test('a page is offered what a crash left, and unfinished scans; locked, it shows nothing of them', async () => {
  const { recovery, startAgain, keys } = await createTestWorkspaces();
  const scan = scanDocument('a');
  // None of the two pages is done. Such a scan is offered even after a session that ended in good
  // order, unlike the project 'closed'.
  Object.assign(scan.detection, {
    pdfOcrProgress: {
      schemaVersion: 1,
      status: 'incomplete',
      totalPages: 2,
      completedPageNumbers: [],
      updatedAt: '',
    },
  });
  await recovery.beginSession();
  await recovery.save(contentOf(projectOf([scan], { projectId: 'scan' })));
  await recovery.save(contentOf(storedProject({ projectId: 'closed' })));
  await recovery.markSessionClean();

  const killed = startAgain().recovery;
  await killed.beginSession();
  expect(idsOf(await killed.listPromptCandidates())).toEqual(['scan']);
  await killed.save(revision(1));
  // Its page has crashed and loads anew.
  expect(idsOf(await killed.listPromptCandidates())).toEqual([ID, 'scan']);
  // The next start breaks off before the user has answered.
  await startAgain().recovery.beginSession();
  const next = startAgain().recovery;
  await next.beginSession();
  // Each start puts the session that it finds marked on the list of those that broke off. So
  // project-1 is still offered, although a whole session without any save lies in between.
  expect(idsOf(await next.listPromptCandidates())).toEqual([ID, 'scan']);
  // He closes the question, works on something else, and leaves in good order.
  await next.save(contentOf(storedProject({ projectId: 'other' })));
  // A clean end removes only this session's own mark and puts the last broken-off one back in its
  // place. Deleting the marker altogether would lose project-1 at the next start.
  await next.markSessionClean();
  const later = startAgain().recovery;
  await later.beginSession();
  expect(idsOf(await later.listPromptCandidates())).toEqual([ID, 'scan']);
  // The application has stayed open after all, and crashes later.
  await later.markSessionClean();
  // This save comes after the clean end, so it has to mark the session again, or the crash would
  // go unnoticed and 'other' would not be offered.
  await later.save(contentOf(storedProject({ projectId: 'other' })));
  const last = startAgain().recovery;
  await last.beginSession();
  expect(idsOf(await last.listPromptCandidates())).toEqual(['other', ID, 'scan']);
  await last.discard('other');

  keys.lock();
  // Three folders are left: project-1, scan and closed. While locked, the points can't be read to
  // tell which are worth offering, so 'closed' appears too, and none shows its name.
  expect(await next.listPromptCandidates()).toMatchObject(
    Array(3).fill({ projectName: '受保护的临时审查', documentNames: [] }),
  );
  await expect(next.open(ID)).rejects.toMatchObject({ code: 'KEY_HIERARCHY_LOCKED' });
});

test('who has set no password is offered his review, and opens it with his first one', async () => {
  const { recovery, startAgain, keys, bytesOf } = await createTestWorkspaces({ password: null });
  await recovery.beginSession();
  await recovery.save(revision(1));
  const next = startAgain().recovery;
  await next.beginSession();
  expect(await next.listPromptCandidates()).toMatchObject([{ projectId: ID, documentNames: [] }]);
  // Saving works before there is a password, reading for the user does not. The first password
  // must then open what was saved before it.
  await expect(next.open(ID)).rejects.toMatchObject({ code: 'KEY_HIERARCHY_NOT_CONFIGURED' });
  await keys.setup('口令 2026');
  expect(await bytesOf(await next.open(ID))).toEqual(plainSources(storedProject()));
});

test('a start on a full disk goes on, names the disk, and its points are offered once there is room', async () => {
  const { recovery, startAgain } = await createTestWorkspaces();
  // The two failures are used up in turn: the first hits beginSession, which must not throw, the
  // second the save, which must report the disk.
  for (let time = 1; time <= 2; time++)
    vi.mocked(replaceFileAtomically).mockRejectedValueOnce(codedError('ENOSPC', 'full'));
  await recovery.beginSession();
  await expect(recovery.save(revision(1))).rejects.toMatchObject({ code: 'DATA_DISK_FULL' });
  await recovery.save(revision(1));
  const next = startAgain().recovery;
  await next.beginSession();
  // beginSession could not write its marker, so the project is only offered because the later save
  // made up for it.
  expect(idsOf(await next.listPromptCandidates())).toEqual([ID]);
});

test('a point goes when a review file holds as much, and stays when it holds less', async () => {
  const { recovery, startAgain } = await createTestWorkspaces();
  await recovery.save(revision(5));
  // The file holds revision 4 and the point 5, so deleting the point would lose the last change.
  // At 5 both hold the same.
  await recovery.discardSaved(ID, 4);
  expect(await recovery.list()).toHaveLength(1);
  await recovery.discardSaved(ID, 5);
  expect(await recovery.list()).toEqual([]);

  await recovery.save(revision(5));
  const next = startAgain().recovery;
  await next.beginSession();
  // The user has left the point of the crash alone, and gone on with the file.
  expect(await next.save(revision(4))).toMatchObject({ stale: true });
  await next.discardSaved(ID, 4);
  expect(await next.save(revision(5))).toMatchObject({ stale: false });
});

test('twenty points are kept; a marked one is hidden, starts anew or goes at the next start', async () => {
  const { recovery, pathOf } = await createTestWorkspaces();
  const save = (projectId: string, contentRevision = 5) =>
    recovery.save(contentOf(projectOf([], { projectId, contentRevision })));
  // Saves 21 points, p0 to p20. The last one exceeds the limit of twenty and pushes out the
  // oldest, p0.
  for (let number = 0; number <= 20; number++) await save(`p${number}`);
  expect(await readdir(pathOf('recovery'))).not.toContain('p0');
  for (const id of ['p1', 'p2']) await writeFile(pathOf('recovery', id, '.discarded'), '');
  expect(await recovery.list()).toHaveLength(18);
  // Revision 1 is below the stored 5, yet not stale, because a discarded point no longer counts.
  // The save also removes the marker, so the next start deletes p2 but spares p1.
  expect(await save('p1', 1)).toMatchObject({ stale: false });
  await recovery.beginSession();
  expect(await readdir(pathOf('recovery'))).not.toContain('p2');
  expect((await recovery.list())[0].projectId).toBe('p1');
});

test('a point opens without the sources that are damaged, missing or of another state, and names them', async () => {
  const { recovery, pathOf, bytesOf } = await createTestWorkspaces();
  const documents = ['a', 'b', 'c', 'd'].map((id) => scanDocument(id));
  const project = projectOf([...documents, markdownDocument('m')]);
  // This file is stored intact, but its text begins with two characters that the review's own
  // source doesn't have, so it must be named with the damaged ones.
  const m = Buffer.from(`前言${MARKDOWN_SOURCE}`);
  await recovery.save({ ...contentOf(project), sources: { ...plainSources(project), m } });
  const [a, b, c] = await Promise.all(
    ['a', 'b', 'c'].map(async (id) => pathOf('recovery', ID, 'sources', await sourceFileOf(recovery, id))),
  );
  const bytes = await readFile(a);
  // Flips a single bit and keeps the length, so only the check of the encrypted content can notice
  // it.
  bytes[bytes.length - 1] ^= 1;
  await writeFile(a, bytes);
  await rm(b);
  await truncate(c, 100);
  const opened = await recovery.open(ID);
  expect(opened.damagedDocuments?.map(({ id }) => id)).toEqual(['a', 'b', 'c', 'm']);
  // A lost source costs no review: all five documents stay in the snapshot, but only d still has
  // bytes to read.
  expect([opened.snapshot.documents.length, await bytesOf(opened)]).toEqual([5, { d: sourceBytesOf('d') }]);
});

test('a point that an early version left in the clear is not opened', async () => {
  const { recovery, pathOf } = await createTestWorkspaces();
  await mkdir(pathOf('recovery', 'old'), { recursive: true });
  // There is only the plain file and no workspace.lrs. Opening must answer with a code of its own
  // instead of calling the point damaged.
  await writeFile(pathOf('recovery', 'old', 'workspace.json'), '{}');
  await expect(recovery.open('old')).rejects.toMatchObject({
    code: 'WORKSPACE_RECOVERY_LEGACY_MIGRATION_REQUIRED',
  });
});

// Each row gives the stored point, the name of its source file and the ids of the findings
// expected in its only document. The first source is named after the document's id, the second is
// not.
test.each([
  ['recovery-point.json', 'a.lrs', []],
  ['recovery-point-in-parts.json', 'source.lrs', ['e1', 'e2', 'e3']],
])('%s, as an earlier build stored it, still opens', async (point, source, findings) => {
  const { recovery, keys, pathOf, bytesOf } = await createTestWorkspaces();
  const objects = new ProtectedObjectStore(keys);
  // Types and ids must be those that ProjectFolder builds, as the store asks for an object by them
  // when it reads. For a.lrs that is recovery-source and recovery:project-1:source:a.
  const store = (name: string, objectId: string, plaintext: Readable) =>
    objects.write({
      filePath: pathOf('recovery', ID, name),
      plaintext,
      objectType: name.startsWith('sources') ? 'recovery-source' : 'recovery-snapshot',
      objectId: `recovery:${ID}:${objectId}`,
    });
  await store('workspace.lrs', 'snapshot', createReadStream(join(STORED, point)));
  await store('pack.lrs', 'parts:pack', createReadStream(join(STORED, 'recovery-pack.json')));
  await store(`sources/${source}`, `source:${parse(source).name}`, Readable.from([Buffer.from('%PDF')]));
  expect(await recovery.list()).toMatchObject([{ documentNames: ['a.pdf'], hasFormalFile: true }]);
  const opened = await recovery.open(ID);
  expect(await bytesOf(opened)).toEqual({ a: Buffer.from('%PDF') });
  const [{ review }] = opened.snapshot.documents;
  // The `in` check narrows the type, and gives false where a review has no entities at all, which
  // fails the comparison even if the list expected is empty.
  expect('entities' in review && review.entities.map(({ id }) => id)).toEqual(findings);
});
