/*
 * Holds the reader to one stored file and to forged copies of it. The first test reads the stored
 * file whole, through documents, project mode and source streams, and then checks that a closed
 * reader refuses. The others pass a change to forge, which alters the manifest or the entries, and
 * expect either a certain error code or the reading of an older way of storing. The last one saves
 * a project of its own instead.
 */
import { text } from 'node:stream/consumers';
import { fileURLToPath } from 'node:url';
import { expect, test } from 'vitest';
import { SecureContainerReader } from '#main/storage/container/secure-container-reader.ts';
import {
  type Forgery,
  forge,
  openV3,
  PROJECT_MODE,
  saveAndOpenV3,
} from '#tests/helpers/documents/v3-files.ts';
import {
  FIXED_KEY,
  projectOf,
  SECRET_NAME,
  sourceBytesOf,
  storedProject,
} from '#tests/helpers/review-files.ts';
import { V3_ENTRY_NAMES } from './layout.ts';
import { probeQavLayoutVersion, QavV3SecureReader } from './reader.ts';

/** Written once, from `storedProject` with `PROJECT_MODE`. Users have such files: never write it anew. */
const STORED = fileURLToPath(new URL('../../../../tests/documents/stored/review-v3.qav', import.meta.url));
const SEGMENT = 'documents/a/state/review/entities/segment-000001.jsonl';
const CHUNK = 'documents/a/state/payload/detection-documentText/chunk-000001.bin';
const container = (path: string) => SecureContainerReader.open(path, FIXED_KEY);

test('a file stored by an earlier version still opens whole', async () => {
  // The probe closes the container it is given, so the file is opened a second time for the reader
  // below.
  expect(await probeQavLayoutVersion(await container(STORED))).toBe(3);
  const reader = await openV3(STORED);
  await reader.verifyAllEntries();
  // toMatchObject lets the read document carry more fields than the expected one, but not lack or
  // change any of those.
  for (const document of storedProject().documents)
    expect(await reader.readDocument(document.id)).toMatchObject(document);
  expect(await reader.readProjectMode()).toMatchObject(PROJECT_MODE);
  expect(await text(await reader.openDocumentSource('b'))).toBe(String(sourceBytesOf('b')));
  // Start 1 and length 3 skip the first byte of the source and take the three after it.
  expect(await text(await reader.openDocumentSourceRange('b', 1, 3))).toBe('PDF');
  // A start equal to the size leaves 0 bytes, so even a length of 1 is out of range.
  await expect(reader.openDocumentSourceRange('b', sourceBytesOf('b').length, 1)).rejects.toThrow(
    '源文件读取越界',
  );

  await reader.close();
  await expect(reader.readDocument('a')).rejects.toMatchObject({ code: 'QAV_V3_CLOSED' });
});

// Each row gives a name, the error code without its QAV_V3_ prefix, and the change that must lead
// to it. A change gets the manifest first and the map of entries second, and works on them in
// place.
test.each<[string, string, Forgery]>([
  [
    'a bomb',
    'COMPRESSION_RATIO_EXCEEDED',
    (_, entries) => entries.set(V3_ENTRY_NAMES.rules, Buffer.alloc(2_000_000)),
  ],
  ['a name that leaves the archive', 'UNSAFE_ENTRY', (_, entries) => entries.set('a/@@/b', 'x')],
  ['an entry that nothing declares', 'UNDECLARED_ENTRY', (_, entries) => entries.set('extra', 'x')],
  ['no rules', 'ENTRY_MISSING', (_, entries) => entries.delete(V3_ENTRY_NAMES.rules)],
  ['a longer segment', 'ENTRY_MISSING', (_, entries) => entries.set(SEGMENT, `${entries.get(SEGMENT)}1\n`)],
  [
    'a segment named twice',
    'ENTRY_MISSING',
    ({ global }) => global.auditSegments.push(global.auditSegments[0]),
  ],
  ['a wrong count of documents', 'INDEX_INVALID', (manifest) => manifest.documentCount++],
  ['an id that is a path', 'INVALID_ID', ({ documents }) => Object.assign(documents[0], { id: '../a' })],
  [
    "another document's source",
    'MANIFEST_INVALID',
    ({ documents: [a, b] }) => Object.assign(a, { sourceEntry: b.sourceEntry }),
  ],
  ['a wrong size of a source', 'MANIFEST_INVALID', ({ documents }) => documents[0].sourceBytes++],
  [
    'a packed source',
    'MANIFEST_INVALID',
    ({ documents: [a] }, entries) => {
      // The manifest and the archive agree on the new name and the bytes stay the same, so the
      // refusal can't come from a missing entry or a wrong size.
      entries.delete(a.sourceEntry);
      a.sourceEntry = 'documents/a/source.img';
      entries.set(a.sourceEntry, sourceBytesOf('a'));
    },
  ],
  [
    'a gap in the text',
    'MANIFEST_INVALID',
    ({ documents: [a] }) =>
      Object.assign(a.payloads['detection.documentText']!.chunks![0], { logicalStart: 1 }),
  ],
  ['half a manifest', 'OPEN_FAILED', (manifest) => Object.assign(manifest, { global: null })],
])('a file with %s is refused', async (_name, code, change) => {
  await expect(openV3(await forge(STORED, change))).rejects.toMatchObject({ code: `QAV_V3_${code}` });
});

// Covers both ways to hand over a container: the probe and openSecureReader each have to close it
// when they refuse.
test('a later layout and another kind of container are refused, and the container is closed', async () => {
  const later = await container(
    await forge(STORED, (manifest) => Object.assign(manifest, { schemaVersion: 4 })),
  );
  await expect(probeQavLayoutVersion(later)).rejects.toMatchObject({ code: 'QAV_V3_SCHEMA_UNSUPPORTED' });
  const local = await container(STORED);
  await expect(QavV3SecureReader.openSecureReader(local, 'qav-transfer')).rejects.toMatchObject({
    code: 'QAV_V3_CONTAINER_TYPE_INVALID',
  });
  // A closed container refuses to read even its first chunk, which shows that the failures above
  // have released it.
  for (const secure of [later, local])
    await expect(secure.readChunk(0)).rejects.toMatchObject({ code: 'SECURE_CONTAINER_CLOSED' });
});

// Such a file still opens, because the digests of segments and chunks are compared only when the
// content is read.
test.each([
  [SEGMENT, 'SEGMENT_HASH_MISMATCH'],
  [CHUNK, 'PAYLOAD_HASH_MISMATCH'],
])('a change in %s is found when it is read', async (prefix, code) => {
  const reader = await openV3(
    await forge(STORED, (_, entries) => {
      // Setting a key that the map already holds adds no entry, so the loop may write while it
      // walks.
      for (const [name, bytes] of entries)
        if (name.startsWith(prefix)) entries.set(name, String(bytes).replace(SECRET_NAME, '司马相如'));
    }),
  );
  await expect(reader.readDocument('a')).rejects.toMatchObject({ code: `QAV_V3_${code}` });
  // The full check has to report the same code as the single read, so it mustn't wrap these errors
  // in one of its own.
  await expect(reader.verifyAllEntries()).rejects.toMatchObject({ code: `QAV_V3_${code}` });
  // Damage in one document leaves the others readable.
  expect((await reader.readDocument('b')).id).toBe('b');
});

test('payloads in one entry and lists in the base state are still read', async () => {
  const reader = await openV3(
    await forge(STORED, ({ documents: [a] }, entries) => {
      const entry = 'documents/a/state/payload/detection-documentText.json';
      // The payload moves from its chunk to an entry of its own. The old chunk has to go, since an
      // entry that nothing declares is refused.
      entries.delete(CHUNK);
      entries.set(entry, '"text"');
      // The six bytes are the four letters and the two quotation marks of the JSON string.
      a.payloads['detection.documentText'] = { entry, uncompressedBytes: 6 };
      const base = '{"detection":{"bboxes":[7]},"review":{"maskStyle":"white","old":1}}';
      entries.set(a.baseStateEntry, base);
      // The length in characters serves as the length in bytes because the text is plain ASCII.
      a.baseStateBytes = base.length;
    }),
  );
  // The mask style comes out black although the base state says white, since the shell state is
  // laid over it. The member old is found only in the base state and survives, bboxes come from
  // there too, and entities come from their segments.
  expect(await reader.readDocument('a')).toMatchObject({
    detection: { documentText: 'text', bboxes: [7] },
    review: { maskStyle: 'black', old: 1, entities: [{}] },
  });
});

// Flat entries name their group in each record. A new canonicalKey is expected as a new group
// after those already there.
test('members stored one by one are folded into their groups', async () => {
  const projectModeSnapshot = {
    ...PROJECT_MODE,
    mergeSnapshotEntries: [{ canonicalKey: 'name:王五', key: 'k', token: 't', canonical: null }],
    fileOverrideEntries: [
      { documentId: 'a', key: 'name:李四', token: null },
      { documentId: 'a', key: 'k', token: 't' },
    ],
  };
  const mode = await (await saveAndOpenV3(projectOf([], { projectModeSnapshot }))).readProjectMode();
  expect(mode?.mergeSnapshots).toEqual([
    ...PROJECT_MODE.mergeSnapshots,
    { canonicalKey: 'name:王五', entries: [{ key: 'k', token: 't', canonical: null }] },
  ]);
  // The entry with a null token leaves no pair behind in the group of document a, while k is kept.
  // The group that no flat entry names comes through unchanged.
  expect(mode?.fileOverrides).toEqual([
    { documentId: 'a', entries: [['k', 't']] },
    PROJECT_MODE.fileOverrides[1],
  ]);
  expect(mode).not.toHaveProperty('fileOverrideEntries');
});
