/*
 * Exercises the plain archive through real files in temporary folders: saving and reopening,
 * opening stored files, merging recognised pages, and refusing what is too large, damaged or
 * altered. Valid projects go through `saved`, which uses the writer itself. Broken files are
 * packed by hand and put on disk by `fileOf`, since they need entries and manifests spoiled on
 * purpose.
 */
import { readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { unzipSync, zipSync } from 'fflate';
import { expect, test } from 'vitest';
import { MarkdownInputAdapter } from '#main/markdown/markdown-input-adapter.ts';
import type { WorkspaceSnapshot } from '#shared/workspace/snapshot.ts';
import {
  ocrPage,
  oldestEntries,
  plainSources,
  projectOf,
  scanDocument,
  storedProject,
} from '#tests/helpers/review-files.ts';
import { temporaryFolder } from '#tests/helpers/temporary-folder.ts';
import { WorkspaceArchive } from './workspace-archive.ts';

/**
 * A new page cache for each call, so no test sees pages that another archive object recognised or
 * read.
 */
const archive = () => new WorkspaceArchive(new Map());

async function saved(
  snapshot: WorkspaceSnapshot,
  writer = archive(),
  sources = plainSources(snapshot),
): Promise<string> {
  // The folder `new` isn't created here, so `write` has to make it.
  const filePath = join(await temporaryFolder(), 'new', 'a.qav');
  await writer.write({ filePath, snapshot, sources, appVersion: '1.0.0' });
  return filePath;
}

async function fileOf(bytes: Uint8Array): Promise<string> {
  const path = join(await temporaryFolder(), 'a.qav');
  await writeFile(path, bytes);
  return path;
}

test('a project comes back as it was saved, in an archive that others can read', async () => {
  const path = await saved(storedProject({ schemaVersion: 1 }));
  // The order matters as well as the names: the manifest and the snapshot come before the sources.
  expect(Object.keys(unzipSync(await readFile(path))).slice(0, 3)).toEqual([
    'manifest.json',
    'workspace.json',
    'documents/a/source.pdf',
  ]);
  // The same file is read both ways: `readV2` gives the upgraded project, `read` the one in the
  // first schema.
  const { snapshot, sources } = await archive().readV2(path);
  expect([snapshot, sources]).toEqual([storedProject(), plainSources(snapshot)]);
  expect((await archive().read(path)).snapshot).toEqual(storedProject({ schemaVersion: 1 }));
});

// These files are kept in the repository rather than written by the test, so a change made to
// writer and reader alike can't hide that older files no longer open.
test.each([
  ['review-v1-oldest.qav', true],
  ['review-v1.qav', false],
])('the stored file %s still opens', async (name, migratedFromV1) => {
  const snapshot = storedProject();
  expect(await archive().readV2(`tests/documents/stored/${name}`)).toMatchObject({
    snapshot,
    sources: plainSources(snapshot),
    migratedFromV1,
  });
});

test('pages recognised since are saved with their progress, but never those of a namesake', async () => {
  // Page 3 stands before page 1 to show that the result is sorted, and the new page 1 must replace
  // the saved one.
  const cache = new Map([['a.pdf', [ocrPage(3), ocrPage(1, '新')]]]);
  // The same archive object writes and reads here. Reading marks the cached pages with the hash of
  // this source, and the second half of the test depends on that.
  const writer = new WorkspaceArchive(cache);
  const document = scanDocument('a', { pages: 2 });
  const pdfOcrProgress = {
    schemaVersion: 1,
    status: 'incomplete',
    totalPages: 3,
    completedPageNumbers: [1],
    updatedAt: '',
  };
  Object.assign(document.detection, { pdfOcrProgress });
  const { snapshot } = await writer.readV2(await saved(projectOf([document]), writer));
  // The document brought pages 1 and 2 and the cache 3 and 1, so all three of `totalPages` are
  // there and the progress turns complete.
  expect(snapshot.documents[0].detection).toMatchObject({
    ocrCachePages: [ocrPage(1, '新'), ocrPage(2), ocrPage(3)],
    pdfOcrProgress: { status: 'complete', controlState: 'complete', completedPageNumbers: [1, 2, 3] },
  });

  // The file name is the same but the bytes differ, so the pages cached under that name must stay
  // out.
  const other = await saved(projectOf([scanDocument('a')]), writer, { a: Buffer.from('another client') });
  // Read with a separate archive, so what is seen comes from the file and not from the first
  // cache.
  expect((await archive().readV2(other)).snapshot.documents[0].detection).not.toHaveProperty('ocrCachePages');
});

test('a Markdown document opens only with the source that was reviewed', async () => {
  const source = Buffer.from('# 起诉状\n\n原告张三。\n');
  const choices = { pseudonymTableName: '对照表', kind: 'markdown' };
  // The sidecar is made by the real adapter from the same bytes, so its hashes and offsets fit the
  // source.
  const document = {
    ...scanDocument('m'),
    fileName: 'm.md',
    fileKind: 'markdown',
    sourceEntry: 'documents/m/source.md',
    detection: {
      entities: [],
      bboxes: [],
      markdownSourceSidecar: new MarkdownInputAdapter().parse('m.md', source).sidecar,
    },
    review: { ...choices, schemaVersion: 2, entities: [], blockerDecisions: [], exportMode: 'default_star' },
    exportState: { ...choices, mode: 'default_star', sourceExtension: '.md' },
  };
  // Saving accepts any bytes as the source; a source that doesn't fit the sidecar is found on
  // reading.
  const savedWith = (m: Buffer) => saved(projectOf([document]), archive(), { m });
  expect((await archive().readV2(await savedWith(source))).sources).toEqual({ m: source });
  // A file with Markdown can't be given in the first schema, so the older `read` refuses what
  // `readV2` opens.
  await expect(archive().read(await savedWith(source))).rejects.toMatchObject({
    code: 'WORKSPACE_RUNTIME_V2_REQUIRED',
  });
  await expect(archive().readV2(await savedWith(Buffer.from('原告李四。')))).rejects.toMatchObject({
    code: 'WORKSPACE_MARKDOWN_SOURCE_HASH_MISMATCH',
  });
});

/**
 * A name of 67,108,864 characters makes the snapshot exceed what this layout writes.
 */
const LONG = { projectName: 'x'.repeat(64 * 1024 ** 2) };

// The projects are wrapped in functions, so each is built when its case runs rather than when the
// cases are listed.
test.each<[string, () => WorkspaceSnapshot]>([
  ['too many entries', () => projectOf(Array.from({ length: 666 }, (_, index) => scanDocument(`d${index}`)))],
  ['a long snapshot', () => storedProject(LONG)],
])('a project with %s is handed on to the next layout', async (_, project) => {
  await expect(saved(project())).rejects.toMatchObject({ code: 'WORKSPACE_V1_REQUIRES_V2' });
});

const OLDEST = storedProject({ schemaVersion: 1 });
/**
 * `added` is spread last and replaces entries of the same name, while the manifest still holds the
 * checksums of the originals.
 */
const packed = (manifest: object, added = {}) =>
  Buffer.from(zipSync({ ...oldestEntries(OLDEST, manifest), ...added }));

// The limit for writing is stricter than the one for reading: the name that is refused above has
// to open here.
test('a file with a long snapshot, as earlier versions wrote it, still opens', async () => {
  const entries = oldestEntries(storedProject({ ...LONG, schemaVersion: 1 }));
  const { snapshot } = await archive().readV2(await fileOf(zipSync(entries, { level: 1 })));
  expect(snapshot.projectName).toHaveLength(LONG.projectName.length);
});

/**
 * Overwrites the unpacked size in the ZIP's central directory. `PK\x01\x02` starts each record
 * there and the size lies 24 bytes in; the last record is that of `bomb`, which was added last.
 * The real size is 1,000,000 bytes, so 2 ** 30 overstates it and 10 understates it.
 */
function declaring(size: number): Buffer {
  const bytes = packed({}, { bomb: new Uint8Array(1e6) });
  bytes.writeUInt32LE(size, bytes.lastIndexOf('PK\x01\x02') + 24);
  return bytes;
}

test.each<[string, Buffer, string]>([
  ['a bomb', declaring(2 ** 30), 'ENTRY_TOO_LARGE'],
  ['a bomb that lies about its size', declaring(10), 'INVALID_ZIP'],
  ['".." in a name', packed({}, { 'a\\..\\..\\b': new Uint8Array(1) }), 'UNSAFE_ENTRY'],
  ['a changed source', packed({}, { 'documents/a/source.pdf': new Uint8Array(1) }), 'CHECKSUM_MISMATCH'],
  ['a checksum of nothing', packed({ checksums: { gone: null } }), 'CHECKSUM_MISMATCH'],
  [
    'an entry without checksum',
    packed({ schemaVersion: '2' }, { extra: new Uint8Array(1) }),
    'CHECKSUM_MISSING',
  ],
  ['a newer version', packed({ schemaVersion: '3' }), 'REQUIRES_UPGRADE'],
  ['a false count', packed({ documentCount: 1 }), 'MANIFEST_MISMATCH'],
  ['a cut end', packed({}).subarray(0, -30), 'INVALID_ZIP'],
])('a file with %s is refused', async (_, bytes, code) => {
  // The table leaves out the prefix that the codes share, so `INVALID_ZIP` stands for
  // `WORKSPACE_INVALID_ZIP`.
  await expect(archive().readV2(await fileOf(bytes))).rejects.toMatchObject({ code: `WORKSPACE_${code}` });
});

test('enabled corrections are counted, and a damaged file has none', async () => {
  // Two of the three are enabled, hence the count of 2.
  const workspaceCorrections = [true, false, true].map((enabled) => ({ enabled }));
  expect(await archive().countReusableCorrections(await saved(storedProject({ workspaceCorrections })))).toBe(
    2,
  );
  // Two bytes are no archive, yet the count answers 0 instead of rejecting.
  expect(await archive().countReusableCorrections(await fileOf(Buffer.from('PK')))).toBe(0);
});
