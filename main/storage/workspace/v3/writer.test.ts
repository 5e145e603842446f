import { randomUUID } from 'node:crypto';
import { mkdir, readdir, readFile, utimes } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { describe, expect, test } from 'vitest';
import { codedError } from '#shared/errors.ts';
import {
  projectOf,
  SECRET_NAME,
  scanDocument,
  sourceBytesOf,
  sourceOf,
  storedProject,
} from '#tests/helpers/review-files.ts';
import { temporaryFolder } from '#tests/helpers/temporary-folder.ts';
import { newFilePath, openV3, PROJECT_MODE, saveAndOpenV3, saveV3 } from '#tests/helpers/v3-files.ts';
import type { QavV3WriteRequest } from './planning/plan.ts';
import type { QavV3SecureReader } from './reader.ts';
import { checkV3DiskSpace } from './writer.ts';

type More = Partial<QavV3WriteRequest>;

function scanWith(changes: { detection?: object; review?: object }, id = 'a') {
  const document = scanDocument(id);
  return {
    ...document,
    detection: { ...document.detection, ...changes.detection },
    review: { ...document.review, ...changes.review },
  };
}

describe('a full save', () => {
  test('gives back large and odd values exactly, under the longest file name', async () => {
    const canonicalDocument = {
      data: { text: '𠮷甲'.repeat(200_000), numbers: [1e21, -1.5, null], empty: '' },
    };
    const document = scanWith({ detection: { canonicalDocument, documentText: '\ufeff半个\ud840字' } });
    const filePath = join(await temporaryFolder(), `${'案'.repeat(83)}.QAV`);
    const manifest = await saveV3(filePath, projectOf([document]));
    expect(manifest.documents[0].payloads['detection.canonicalDocument']?.chunks).toHaveLength(2);
    const reader = await openV3(filePath);
    expect(reader.manifest).toEqual(manifest);
    expect(await reader.readDocument('a')).toMatchObject(document);
    expect(await reader.readProjectMode()).toBeNull();
  });

  test('holds nothing in the clear on disk, and clears away what a killed save left long ago', async () => {
    const filePath = await newFilePath();
    const folder = dirname(filePath);
    const [old, recent] = [1, 2].map(() => `.案卷.qav.${randomUUID()}.v3tmp.payloads`);
    for (const name of [old, recent]) await mkdir(join(folder, name));
    await utimes(join(folder, old), 0, 0);
    const files: Buffer[] = [];
    async function beforeReplace() {
      for (const entry of await readdir(folder, { recursive: true, withFileTypes: true })) {
        if (entry.isFile()) files.push(await readFile(join(entry.parentPath, entry.name)));
      }
    }
    await saveV3(filePath, storedProject({ projectModeSnapshot: PROJECT_MODE }), { beforeReplace });
    expect(files.length).toBeGreaterThan(2);
    expect(files.some((bytes) => bytes.includes(SECRET_NAME))).toBe(false);
    expect((await readdir(folder)).sort()).toEqual([recent, '案卷.qav']);
  });

  const failingWith = (code: string) => () => Promise.reject(codedError(code, code));
  const changing = scanDocument('a');
  const changeWhileWriting = () => {
    changing.detection.entities[0].id = 'e9';
    return sourceOf(sourceBytesOf('b')).open();
  };

  test.each<[string, { id: string }[], object, More]>([
    ['DUPLICATE_DOCUMENT', [scanDocument('a'), scanDocument('a')], {}, {}],
    ['INVALID_ID', [scanDocument('../a')], {}, {}],
    ['SOURCE_MISSING', [scanDocument('constructor')], {}, { sources: {} }],
    [
      'WRITE_FAILED',
      [scanDocument('a')],
      {},
      { sources: { a: { ...sourceOf(Buffer.alloc(3)), uncompressedBytes: 4 } } },
    ],
    [
      'DISK_SPACE_INSUFFICIENT',
      [scanDocument('a')],
      {},
      { sources: { a: { uncompressedBytes: 1, open: failingWith('ENOSPC') } } },
    ],
    ['WRITE_PERMISSION_DENIED', [], {}, { beforeReplace: failingWith('EPERM') }],
    [
      'SEGMENT_HASH_MISMATCH',
      [scanDocument('b'), changing],
      {},
      {
        sources: {
          a: sourceOf(sourceBytesOf('a')),
          b: { uncompressedBytes: sourceBytesOf('b').length, open: changeWhileWriting },
        },
      },
    ],
  ])('that fails with %s leaves the old file and nothing else', async (code, documents, changes, more) => {
    const filePath = await newFilePath();
    await saveV3(filePath, projectOf([]));
    const before = await readFile(filePath);
    await expect(saveV3(filePath, projectOf(documents, changes), more)).rejects.toMatchObject({
      code: `QAV_V3_${code}`,
    });
    expect(before.equals(await readFile(filePath))).toBe(true);
    expect(await readdir(dirname(filePath))).toEqual(['案卷.qav']);
  });

  test('refuses a wrong extension, a target that stays in the way, and too little space', async () => {
    const filePath = await newFilePath();
    await expect(saveV3(`${filePath}.tmp`, projectOf([]))).rejects.toMatchObject({
      code: 'QAV_V3_EXTENSION_REQUIRED',
    });
    await mkdir(filePath);
    await expect(saveV3(filePath, projectOf([]))).rejects.toMatchObject({ code: 'QAV_V3_REPLACE_FAILED' });
    const huge = {
      ...(await saveV3(await newFilePath(), projectOf([]))),
      sourceBytes: 2_000_000 * 1024 ** 3,
    };
    await expect(checkV3DiskSpace(filePath, huge)).rejects.toThrow('至少需要约 2100000 GiB');
    await checkV3DiskSpace(join(filePath, 'unknown'), huge);
  });
});

describe('a save that copies from the previous file', () => {
  const previousFile = () => saveAndOpenV3(storedProject({ projectModeSnapshot: PROJECT_MODE }));
  const partial = (reader: QavV3SecureReader) =>
    reader.readDocument('a', {
      deferPayloads: true,
      deferCollections: ['review.entities', 'detection.ocrCachePages', 'detection.bboxes'],
    });
  const unloaded = (id: string, origin = 'archive') => ({
    ...scanWith(
      { detection: { entities: [], documentText: '' }, review: { entities: [], maskStyle: 'white' } },
      id,
    ),
    __qavV3Lazy: { unloaded: true, origin },
  });
  async function lazyMode(reader: QavV3SecureReader, overlays: object = {}, changes: object = {}) {
    const mode = await reader.readProjectMode({ lazyProjectCollections: true });
    return { projectModeSnapshot: { ...mode, ...changes, __qavV3Lazy: { ...mode?.__qavV3Lazy, overlays } } };
  }

  test('keeps all that was never loaded, also over the open file itself', async () => {
    const filePath = await newFilePath();
    const before = await saveV3(filePath, storedProject({ projectModeSnapshot: PROJECT_MODE }));
    const fallbackReader = await openV3(filePath);
    const project = projectOf([await partial(fallbackReader), unloaded('b')], await lazyMode(fallbackReader));
    expect(
      await saveV3(filePath, project, { fallbackReader, beforeReplace: () => fallbackReader.close() }),
    ).toEqual(before);
    const reader = await openV3(filePath);
    expect(await reader.readDocument('a')).toMatchObject(scanDocument('a', { pages: 2 }));
    expect(await reader.readDocument('b')).toMatchObject(scanWith({ review: { maskStyle: 'white' } }, 'b'));
    expect(await reader.readProjectMode()).toMatchObject(PROJECT_MODE);
  });

  test('takes findings and lists from outside owners', async () => {
    const fallbackReader = await previousFile();
    const staged = {
      manifest: fallbackReader.documentManifest('b'),
      openEntryStream: (name: string) => fallbackReader.openEntryStream(name),
    };
    const entities = [{ id: 'n1' }, { id: 'n2' }];
    const reader = await saveAndOpenV3(
      projectOf([await partial(fallbackReader), unloaded('b', 'stage')], await lazyMode(fallbackReader)),
      {
        fallbackReader,
        fallbackDocumentReaders: { b: staged },
        reviewEntitySources: { a: { entityCount: 2, entities }, b: { entityCount: 0, entities: [] } },
        projectCollectionSources: { sharedMapping: [['k', '庚']].values() },
      },
    );
    expect((await reader.readDocument('a')).review.entities).toEqual(entities);
    expect(reader.documentManifest('b').reviewEntityCount).toBe(0);
    expect(await reader.readProjectMode()).toMatchObject({ sharedMapping: [['k', '庚']] });
  });

  test('lays changes over the stored lists', async () => {
    const fallbackReader = await previousFile();
    const override = { documentId: 'b', entries: [['k', 't']] };
    const overlays = {
      sharedMapping: {
        upserts: [
          ['新', '1'],
          ['name:李四', '2'],
          ['name:王五', '3'],
        ],
        deletes: ['name:王五'],
      },
      fileOverrides: { upserts: [override] },
    };
    const project = projectOf(
      [],
      await lazyMode(fallbackReader, overlays, { removedFileOverrideDocumentIds: ['a', 'b'] }),
    );
    const mode = await (await saveAndOpenV3(project, { fallbackReader })).readProjectMode();
    expect(mode).toMatchObject({
      sharedMapping: [PROJECT_MODE.sharedMapping[0], ['name:李四', '2'], ['新', '1']],
      fileOverrides: [override],
    });
    expect(Object.keys(mode ?? {}).filter((key) => /^__|^removed/.test(key))).toEqual([]);
  });

  test('is refused where something would be lost', async () => {
    const fallbackReader = await previousFile();
    const members = {
      mergeSnapshotEntries: [{ canonicalKey: 'c', key: 'k', token: 't', canonical: null }],
      fileOverrideEntries: [{ documentId: 'a', key: 'k', token: 't' }],
    };
    const byMember = await saveAndOpenV3(projectOf([], { projectModeSnapshot: members }));
    const [part, lazy] = [await partial(fallbackReader), await lazyMode(fallbackReader)];
    const renamed = (document: { id: string }) => ({ ...document, fileName: 'other.pdf' });
    const cases: [string, { id: string }[], object, More][] = [
      ['PARTIAL_SOURCE_MISSING', [part], {}, {}],
      ['PARTIAL_SOURCE_MISMATCH', [renamed(part)], {}, { fallbackReader }],
      ['LAZY_SOURCE_MISSING', [unloaded('a', 'stage')], {}, { fallbackReader }],
      ['LAZY_SOURCE_MISMATCH', [renamed(unloaded('a'))], {}, { fallbackReader }],
      [
        'REVIEW_STATE_SOURCE',
        [scanDocument('a')],
        {},
        { reviewEntitySources: { a: { entityCount: 2, entities: [{}] } } },
      ],
      ['LAZY_PROJECT_SOURCE_MISSING', [], lazy, {}],
      ['LAZY_PROJECT_SOURCE_MISMATCH', [], { ...lazy, projectId: 'other' }, { fallbackReader }],
      [
        'PROJECT_STATE_MIXED_OWNERSHIP',
        [],
        lazy,
        { fallbackReader, projectCollectionSources: { typeCounters: [] } },
      ],
      [
        'INDEX_DUPLICATE',
        [],
        await lazyMode(fallbackReader, {
          sharedMapping: {
            upserts: [
              ['k', 1],
              ['k', 2],
            ],
          },
        }),
        { fallbackReader },
      ],
      [
        'UNDO_MEMBER_AUTHORITY_REQUIRED',
        [],
        await lazyMode(byMember, {}, { mergeSnapshots: PROJECT_MODE.mergeSnapshots }),
        { fallbackReader: byMember },
      ],
      [
        'OVERRIDE_MEMBER_AUTHORITY_REQUIRED',
        [],
        await lazyMode(byMember, { fileOverrides: { deletes: ['a'] } }),
        { fallbackReader: byMember },
      ],
    ];
    const filePath = await newFilePath();
    for (const [code, documents, changes, more] of cases) {
      await expect(saveV3(filePath, projectOf(documents, changes), more)).rejects.toMatchObject({
        code: `QAV_V3_${code}`,
      });
    }
    expect(await readdir(dirname(filePath))).toEqual([]);
  });
});
