import { randomBytes } from 'node:crypto';
import { readdir, readFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { Readable } from 'node:stream';
import { buffer } from 'node:stream/consumers';
import { unzipSync, type Zippable, zipSync } from 'fflate';
import { expect, onTestFinished, test, vi } from 'vitest';
import { writeSecureContainer } from '#main/storage/container/secure-container.ts';
import { SecureContainerReader } from '#main/storage/container/secure-container-reader.ts';
import { codedError } from '#shared/errors.ts';
import { FIXED_KEY, ocrPage, sourceOf, v2Request } from '#tests/helpers/review-files.ts';
import { temporaryFolder } from '#tests/helpers/temporary-folder.ts';
import type { QavV2Manifest } from './layout.ts';
import { cutOcrSegments } from './ocr-segments.ts';
import { QavV2SecureReader } from './reader.ts';
import { exceedsJsonEntryLimit } from './snapshot-records.ts';
import { type QavV2WriteRequest, writeQavV2 } from './writer.ts';

const SOURCE = 'documents/a/source.pdf';

async function newPath(): Promise<string> {
  return join(await temporaryFolder(), 'a.qav');
}

async function opened(path: string): Promise<QavV2SecureReader> {
  const reader = await QavV2SecureReader.open(path, FIXED_KEY);
  onTestFinished(() => reader.close());
  return reader;
}

/** As another library reads them. */
async function innerEntries(path: string) {
  const secure = await SecureContainerReader.open(path, FIXED_KEY);
  onTestFinished(() => secure.close());
  return unzipSync(await buffer(secure.createReadStream()));
}

test('entries, ranges across a chunk and OCR pages come back, also what packs like a bomb', async () => {
  const path = await newPath();
  const source = randomBytes(4 * 1024 ** 2 + 5000);
  const request = v2Request(path, sourceOf(source));
  const pages = Array.from({ length: 250 }, (_, index) => ocrPage(index + 1, '一'.repeat(3000)));
  const state = { blank: ' '.repeat(1_000_000) };
  Object.assign(request.documents[0], { state, ocrSegments: cutOcrSegments(pages, () => new Error()) });
  const manifest = await writeQavV2(request);
  expect(manifest.documents[0].ocrSegments.map(({ pageCount }) => pageCount)).toEqual([100, 100, 50]);
  expect(source.equals((await innerEntries(path))[SOURCE])).toBe(true);

  const reader = await opened(path);
  expect(await reader.readDocumentState('a')).toEqual(state);
  expect(await reader.readOcrSegment('a', 2)).toEqual(pages.slice(200));
  expect(await reader.readJsonLinesEntry('project/decisions.jsonl')).toEqual([]);
  const range = async (start: number, length: number) =>
    buffer(await reader.openDocumentSourceRange('a', start, length));
  expect(source.subarray(4e6, 4e6 + 199_000).equals(await range(4e6, 199_000))).toBe(true);
  expect(await range(source.length, 0)).toHaveLength(0);
  await expect(range(source.length, 1)).rejects.toThrow('源文件读取范围越界');
  await reader.close();
  await expect(reader.readDocumentMeta('a')).rejects.toMatchObject({ code: 'QAV_V2_CLOSED' });
});

test('many small entries cost one decryption of their chunk', async () => {
  const path = await newPath();
  await writeQavV2(v2Request(path));
  const readChunk = vi.spyOn(SecureContainerReader.prototype, 'readChunk');
  onTestFinished(() => readChunk.mockRestore());
  const reader = await opened(path);
  await Promise.all(Array.from({ length: 50 }, () => reader.readDocumentMeta('a')));
  expect(readChunk.mock.calls.length).toBeLessThan(5);
});

test.each<[string, string, (request: QavV2WriteRequest) => void]>([
  [
    'an id that leaves its folder',
    'INVALID_ID',
    ({ documents }) => Object.assign(documents[0], { id: '../a' }),
  ],
  [
    'an index of other documents',
    'INDEX_INVALID',
    ({ workspaceIndex }) => workspaceIndex.documentIds.fill('b'),
  ],
  ['a source of another size', 'WRITE_FAILED', ({ documents }) => documents[0].source.uncompressedBytes++],
  ['a state without JSON', 'JSON_INVALID', ({ documents }) => Object.assign(documents[0], { state: 1n })],
  ['what no reader would open', 'MANIFEST_INVALID', (request) => Object.assign(request, { appVersion: ' ' })],
])('a save with %s leaves the old file alone', async (_, code, spoil) => {
  const path = await newPath();
  await writeQavV2(v2Request(path));
  const before = await readFile(path);
  const request = { ...v2Request(path), beforeReplace: vi.fn() };
  spoil(request);
  await expect(writeQavV2(request)).rejects.toMatchObject({ code: `QAV_V2_${code}` });
  expect(request.beforeReplace).not.toHaveBeenCalled();
  expect(before.equals(await readFile(path))).toBe(true);
  expect(await readdir(dirname(path))).toEqual(['a.qav']);
});

test('a folder that refuses the file is named as the reason', async () => {
  const request = v2Request(await newPath());
  request.documents[0].source.open = () => Promise.reject(codedError('EROFS', 'read-only'));
  await expect(writeQavV2(request)).rejects.toMatchObject({ code: 'EROFS' });
});

test.each<[string, string, Zippable, ((manifest: QavV2Manifest) => void)?]>([
  ['a bomb', 'COMPRESSION_RATIO_EXCEEDED', { 'project/rules.json': [new Uint8Array(1e6), { level: 9 }] }],
  ['".." in a name', 'UNSAFE_ENTRY', { 'documents/../x': new Uint8Array(1) }],
  ['an entry too many', 'UNDECLARED_ENTRY', { extra: new Uint8Array(1) }],
  ['a packed source', 'MANIFEST_INVALID', { [SOURCE]: [randomBytes(19), { level: 9 }] }],
  ['a broken index', 'JSON_INVALID', { 'workspace/index.json': Buffer.from('{') }],
  ['a false source size', 'MANIFEST_INVALID', {}, ({ documents }) => documents[0].sourceBytes++],
  ['a false total', 'MANIFEST_INVALID', {}, (manifest) => manifest.ocrPages++],
  ['a false count', 'MANIFEST_INVALID', {}, (manifest) => manifest.documentCount++],
  ['a document that is none', 'INVALID_ID', {}, (manifest) => Object.assign(manifest, { documents: [null] })],
  [
    'a foreign source',
    'MANIFEST_INVALID',
    {},
    ({ documents }) => Object.assign(documents[0], { sourceEntry: 'manifest.json' }),
  ],
])('a file with %s is refused', async (_, code, added, lie) => {
  const path = await newPath();
  const manifest = await writeQavV2(v2Request(path));
  lie?.(manifest);
  const entries = {
    ...(await innerEntries(path)),
    'manifest.json': Buffer.from(JSON.stringify(manifest)),
    ...added,
  };
  const input = Readable.from([zipSync(entries, { level: 0 })]);
  const outputPath = `${path}.forged`;
  await writeSecureContainer({
    outputPath,
    input,
    dek: FIXED_KEY,
    objectType: 'qav-workspace',
    objectId: 'project-1',
  });
  await expect(opened(outputPath)).rejects.toMatchObject({ code: `QAV_V2_${code}` });
});

test.each([[[]], [{}], [{ a: undefined, 名: ['"', undefined, { b: [1.5, null] }], c: { d: {} } }]])(
  'the size of %j is counted to the byte',
  (value) => {
    const bytes = Buffer.byteLength(JSON.stringify(value));
    expect([bytes - 1, bytes].map((limit) => exceedsJsonEntryLimit(value, limit))).toEqual([true, false]);
  },
);
