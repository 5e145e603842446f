import { readdir } from 'node:fs/promises';
import { dirname } from 'node:path';
import { expect, test } from 'vitest';
import {
  newFilePath,
  openV3,
  PROJECT_MODE,
  saveAndOpenV3,
  saveV3,
} from '#tests/helpers/documents/v3-files.ts';
import { projectOf, scanDocument, storedProject } from '#tests/helpers/review-files.ts';
import type { QavV3WriteRequest } from './planning/plan.ts';
import type { QavV3SecureReader } from './reader.ts';

const MEMBERS = {
  mergeSnapshotEntries: [{ canonicalKey: 'c', key: 'k', token: 't', canonical: null }],
  fileOverrideEntries: [
    { documentId: 'a', key: 'k', token: 't' },
    { documentId: 'b', key: 'k', token: 't' },
  ],
};

const previousFile = () => saveAndOpenV3(storedProject({ projectModeSnapshot: PROJECT_MODE }));

function scanWith(changes: { detection?: object; review?: object }, id = 'a') {
  const document = scanDocument(id);
  return {
    ...document,
    detection: { ...document.detection, ...changes.detection },
    review: { ...document.review, ...changes.review },
  };
}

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
  expect(await reader.readDocument('b')).toMatchObject({
    detection: { entities: [{}] },
    review: { entities: [] },
  });
  expect(reader.documentManifest('b').reviewEntityCount).toBe(0);
  expect(await reader.readProjectMode()).toMatchObject({ sharedMapping: [['k', '庚']] });
});

test('lays changes over the stored lists', async () => {
  const stored = [...PROJECT_MODE.sharedMapping, ['name:李四', '又']];
  const fallbackReader = await saveAndOpenV3(
    projectOf([], { projectModeSnapshot: { ...PROJECT_MODE, sharedMapping: stored, ...MEMBERS } }),
  );
  const overlays = {
    sharedMapping: {
      upserts: [
        ['新', '1'],
        ['name:李四', '2'],
        ['name:王五', '3'],
      ],
      deletes: ['name:王五'],
    },
    fileOverrideEntries: { upserts: [{ documentId: 'b', key: 'n', token: '4' }] },
    customMapping: { upserts: [['k', '5']] },
  };
  const lazy = await lazyMode(fallbackReader, overlays, { removedFileOverrideDocumentIds: ['a', 'b'] });
  const { unloadedCollections = [], collectionCounts = {} } = lazy.projectModeSnapshot.__qavV3Lazy;
  unloadedCollections.push('customMapping', 'detachedMergedKeys');
  Object.assign(collectionCounts, { customMapping: 0, detachedMergedKeys: 0 });
  const reader = await saveAndOpenV3(projectOf([], lazy), { fallbackReader });
  const mode = await reader.readProjectMode();
  expect(mode).toMatchObject({
    sharedMapping: [PROJECT_MODE.sharedMapping[0], ['name:李四', '2'], ['新', '1']],
    fileOverrides: [{ documentId: 'b', entries: [['n', '4']] }],
    customMapping: [['k', '5']],
    detachedMergedKeys: [],
  });
  expect(Object.keys(mode ?? {}).filter((key) => /^__|^removed/.test(key))).toEqual([]);
});

test('is refused where something would be lost', async () => {
  const fallbackReader = await previousFile();
  const byMember = await saveAndOpenV3(projectOf([], { projectModeSnapshot: MEMBERS }));
  const [part, lazy] = [await partial(fallbackReader), await lazyMode(fallbackReader)];
  const renamed = (document: { id: string }) => ({ ...document, fileName: 'other.pdf' });
  const repeated = [
    ['k', 1],
    ['k', 2],
  ];
  const pageEdits = (entityCount: number) => ({
    reviewEntitySources: { a: { entityCount, entities: [{}] } },
  });
  const cases: [string, { id: string }[], object, Partial<QavV3WriteRequest>][] = [
    ['PARTIAL_SOURCE_MISSING', [part], {}, {}],
    ['PARTIAL_SOURCE_MISMATCH', [renamed(part)], {}, { fallbackReader }],
    ['LAZY_SOURCE_MISSING', [unloaded('a', 'stage')], {}, { fallbackReader }],
    ['LAZY_SOURCE_MISMATCH', [renamed(unloaded('a'))], {}, { fallbackReader }],
    ['REVIEW_STATE_SOURCE', [scanDocument('a')], {}, pageEdits(2)],
    ['REVIEW_STATE_SOURCE', [{ ...scanDocument('a'), fileKind: 'image' } as never], {}, pageEdits(1)],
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
      await lazyMode(fallbackReader, { sharedMapping: { upserts: repeated } }),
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
