/*
 * Tests reading in parts: ranges of texts and lists, windows of payloads, streams of records, and
 * their cancellation. Most cases save a small project and open it again; one rewrites a saved file
 * by hand to get layouts that the save did not produce. A spy on the entry streams shows which
 * pieces were really opened, which the results alone would not tell.
 */
import { randomBytes } from 'node:crypto';
import { expect, test, vi } from 'vitest';
import { forge, newFilePath, openV3, saveAndOpenV3, saveV3 } from '#tests/helpers/documents/v3-files.ts';
import { projectOf, scanDocument } from '#tests/helpers/review-files.ts';

async function collect(records: AsyncIterable<unknown>): Promise<unknown[]> {
  const all: unknown[] = [];
  for await (const record of records) all.push(record);
  return all;
}

test('ranges read only the pieces that they touch', async () => {
  const document = scanDocument('a');
  // 400,003 UTF-16 units in all: 400,000 single ones, two for the surrogate pair, and one for the
  // last character.
  const documentText = `${'甲'.repeat(400_000)}𠮷乙`;
  const ocrImageInfos = ['a', 'b', 'c'].map((letter) => letter.repeat(1_500_000));
  const bboxes = Array.from({ length: 10_002 }, (_, n) => n);
  Object.assign(document.detection, { documentText, bboxes, ocrImageInfos });
  const reader = await saveAndOpenV3(projectOf([document]));
  const opened = vi.spyOn(reader, 'openEntryStream');
  // The end of 500,000 is cut to 400,003. The pair takes 400,000 and 400,001, so three visible
  // characters span four units.
  expect(await reader.readDocumentTextRange('a', 399_999, 500_000)).toEqual({
    text: '甲𠮷乙',
    start: 399_999,
    end: 400_003,
    total: 400_003,
  });
  // Nine are asked for, but only three remain from 9999 on, and they lie on both sides of a
  // segment border.
  expect(await reader.readDocumentCollectionRange('a', 'detection.bboxes', 9999, 9)).toEqual({
    items: [9999, 10_000, 10_001],
    total: 10_002,
  });
  // The first chunk and the first segment are absent: skipped pieces must not even be opened.
  expect(opened.mock.calls.map(([name]) => name.split('/').at(-1))).toEqual([
    'chunk-000002.bin',
    'segment-000002.jsonl',
    'segment-000003.jsonl',
  ]);
  expect((await reader.readDocumentTextRange('a', 1, 400_002)).text === documentText.slice(1, -1)).toBe(true);
  // Each string takes 1,500,002 bytes as JSON. Two make 3,000,004, and a third would pass the
  // 4,194,304 allowed in one answer, so two of three come back.
  const large = await reader.readDocumentCollectionRange('a', 'detection.ocrImageInfos', 0, 3);
  expect([large.items.length, large.total]).toEqual([2, 3]);
  expect(await collect(reader.iterateDocumentCollection('a', 'detection.bboxes'))).toEqual(bboxes);
  await expect(reader.readDocumentTextRange('a', 10, 5)).rejects.toThrow('文本读取范围无效');
  // Indexes count from 0, so 2 is already past the end of a payload in two chunks.
  await expect(reader.readDocumentPayloadChunk('a', 'detection.documentText', 2)).rejects.toThrow(
    '载荷分块索引越界',
  );
});

test('a payload in one entry comes in windows, and a list in the base state is read and never deferred', async () => {
  const filePath = await newFilePath();
  await saveV3(filePath, projectOf([scanDocument('a')]));
  // 2,100,000 bytes become 4,200,000 hex digits. With the two quotes the entry is 4,200,002 bytes
  // long, just over one window of 4 MiB.
  const longText = randomBytes(2_100_000).toString('hex');
  const reader = await openV3(
    await forge(filePath, ({ documents: [a] }, entries) => {
      const entry = 'documents/a/state/payload/detection-documentText.json';
      // Left in place, the old chunk would be an entry that no one declares, and checkManifest
      // would refuse the file.
      entries.delete('documents/a/state/payload/detection-documentText/chunk-000001.bin');
      entries.set(entry, `"${longText}"`);
      a.payloads['detection.documentText'] = { entry, uncompressedBytes: longText.length + 2 };
      const base = '{"detection":{"bboxes":[7]},"review":{}}';
      entries.set(a.baseStateEntry, base);
      // Has to follow the new entry's size, or the manifest check fails. The text is ASCII, so its
      // length equals its bytes.
      a.baseStateBytes = base.length;
    }),
  );
  const window = await reader.readDocumentPayloadChunk('a', 'detection.documentText', 1);
  // Windows cut the raw JSON, whose opening quote shifts everything by one. The second window
  // therefore starts at digit 4 MiB - 1 and ends with the closing quote.
  expect([window.chunkCount, String(window.data)]).toEqual([2, `${longText.slice(4 * 1024 ** 2 - 1)}"`]);
  expect((await reader.readDocumentTextRange('a', 2, 6)).text).toBe(longText.slice(2, 6));
  expect(await collect(reader.iterateDocumentCollection('a', 'detection.bboxes'))).toEqual([7]);
  const document = await reader.readDocument('a', {
    deferPayloads: true,
    deferCollections: ['detection.bboxes', 'review.entities'],
  });
  // Both lists were to be deferred, but only the one kept in segments is emptied and counted. The
  // one in the base state has already been read with it.
  expect(document).toMatchObject({
    detection: { bboxes: [7] },
    review: { entities: [] },
    __qavV3Partial: {
      unloadedCollections: ['review.entities'],
      collectionCounts: { 'review.entities': 1 },
      unloadedPayloads: { 'detection.documentText': { chunkCount: 2 } },
    },
  });
  expect(document.detection).not.toHaveProperty('documentText');
});

test('a cancelled read ends, and says so', async () => {
  const reader = await saveAndOpenV3(
    projectOf([scanDocument('a', { findings: 3 })], { projectModeSnapshot: { sharedMapping: [['k', 't']] } }),
  );
  const fired = AbortSignal.abort();
  const aborted = { code: 'QAV_V3_READ_ABORTED' };
  await expect(reader.readProjectMode({ signal: fired })).rejects.toMatchObject(aborted);
  await expect(reader.readProjectCollectionRange('sharedMapping', 0, 1, fired)).rejects.toMatchObject(
    aborted,
  );
  await expect(collect(reader.iterateProjectCollection('sharedMapping', fired))).rejects.toMatchObject(
    aborted,
  );
  // Here the signal fires between two records: the first arrives, and the next request must fail
  // instead of ending the stream quietly.
  const cancel = new AbortController();
  const findings = reader.iterateDocumentCollection('a', 'review.entities', cancel.signal);
  expect((await findings.next()).value).toMatchObject({ id: 'e0' });
  cancel.abort();
  await expect(findings.next()).rejects.toMatchObject(aborted);
  // Opening with a signal that has already fired still succeeds; the query is what rejects.
  // Without a lookup the test would fail too, because rejects demands a promise.
  const lookup = await reader.openReviewLookup('a', cancel.signal);
  await expect(lookup?.getMany('id', ['e0'])).rejects.toMatchObject(aborted);
});
