import { createHash } from 'node:crypto';
import {
  createWriteStream,
  mkdtempSync,
  readdirSync,
  rmSync,
  type WriteStream,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { Readable, Writable } from 'node:stream';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { codedError } from '#shared/errors.ts';
import { SourceRegistry } from './source-registry.ts';

vi.mock('node:fs', async (original) => {
  const fs = await original<typeof import('node:fs')>();
  return { ...fs, createWriteStream: vi.fn(fs.createWriteStream) };
});

let folder: string;
let rootPath: string;
let registry: SourceRegistry;
let original: string;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'source-registry-'));
  rootPath = join(folder, 'managed');
  registry = new SourceRegistry({ rootPath });
  original = join(folder, '合同.md');
  writeFileSync(original, '甲方：张三');
});

afterEach(() => rmSync(folder, { recursive: true, force: true }));

const contentOf = async (id: string) => (await registry.resolve({ sourceRef: { id } })).buffer.toString();

describe('a file registered by path', () => {
  it('has one id, whose name follows the newest registration', async () => {
    const first = await registry.register({ filePath: original, fileBuffer: [1, 2] });
    const second = await registry.register({ filePath: ` ${folder}/./合同.md `, fileName: '新名.md' });
    expect(first).toEqual({ sourceRef: { id: expect.any(String), fileName: '合同.md' }, created: true });
    expect(second).toEqual({ sourceRef: { id: first.sourceRef.id, fileName: '新名.md' }, created: false });
    expect(await contentOf(first.sourceRef.id)).toBe('甲方：张三');
  });

  it('keeps what was registered when the original changes, also after its copy was lost', async () => {
    const { id } = (await registry.register({ filePath: original })).sourceRef;
    rmSync(rootPath, { recursive: true });
    expect(await contentOf(id)).toBe('甲方：张三');

    writeFileSync(original, '甲方：李四');
    expect(await contentOf(id)).toBe('甲方：张三');
    rmSync(registry.managedPaths()[0]);
    await expect(contentOf(id)).rejects.toMatchObject({ code: 'SOURCE_CONTENT_CHANGED' });
    expect(readdirSync(rootPath)).toEqual([]);
    rmSync(original);
    await expect(contentOf(id)).rejects.toMatchObject({ code: 'SOURCE_REF_EXPIRED' });
  });

  it('is gone after its release, with its copy', async () => {
    const { id } = (await registry.register({ filePath: original })).sourceRef;
    expect((await registry.release([id, id, 'unknown'])).map((record) => record.id)).toEqual([id]);
    expect(readdirSync(rootPath)).toEqual([]);
    await expect(contentOf(id)).rejects.toMatchObject({ code: 'SOURCE_REF_EXPIRED' });
    expect((await registry.register({ filePath: original })).created).toBe(true);
  });

  it('is not blamed when the disk of its copy is full', async () => {
    const fullDisk = new Writable({ write: (_piece, _encoding, done) => done(codedError('ENOSPC', 'full')) });
    vi.mocked(createWriteStream).mockReturnValueOnce(fullDisk as WriteStream);
    await expect(registry.register({ filePath: original })).rejects.toMatchObject({ code: 'DATA_DISK_FULL' });
    expect(readdirSync(rootPath)).toEqual([]);
  });
});

describe('ranges', () => {
  const bytes = Buffer.from('0123456789');
  const streamed = () =>
    registry.registerProvider({
      fileName: 'stream.bin',
      size: bytes.length,
      provider: { openReadStream: () => Readable.from([0, 3, 6, 9].map((at) => bytes.subarray(at, at + 3))) },
    });

  it.each([
    ['a file', () => registry.register({ filePath: original })],
    [
      'bytes in a larger buffer',
      () => registry.register({ fileBuffer: Buffer.concat([bytes, bytes]).subarray(10) }),
    ],
    ['a stream', streamed],
  ])('of %s', async (_kind, register) => {
    writeFileSync(original, bytes);
    const { sourceRef } = await register();
    expect((await registry.readRange(sourceRef, 2, 5)).toString()).toBe('23456');
    expect((await registry.readRange(sourceRef.id, 9, 1)).toString()).toBe('9');
    expect(await registry.readRange(sourceRef, 10, 0)).toHaveLength(0);
    await expect(registry.readRange(sourceRef, 11, 0)).rejects.toThrow('sourceRef 读取范围越界');
    await expect(registry.readRange(sourceRef, 4, 7)).rejects.toThrow('sourceRef 读取范围越界');
    await expect(registry.readRange(sourceRef, -1, 1)).rejects.toThrow('sourceRef 读取范围无效');
  });
});

it.each([
  [9, '流式 sourceRef 实际大小超过登记值'],
  [11, '流式 sourceRef 实际大小与登记值不一致'],
])('refuses a stream of 10 bytes declared as %i', async (size, message) => {
  const provider = { openReadStream: () => Readable.from([Buffer.alloc(10)]) };
  const { sourceRef } = await registry.registerProvider({ fileName: 'a', size, provider });
  await expect(contentOf(sourceRef.id)).rejects.toThrow(message);
});

it('closes every provider at the end, whatever fails', async () => {
  const closed: string[] = [];
  for (const name of ['a', 'b']) {
    const provider = {
      openReadStream: () => Readable.from([]),
      close: () => {
        closed.push(name);
        throw new Error('stuck');
      },
    };
    await registry.registerProvider({ fileName: name, size: 0, provider });
  }
  registry.disposeSync();
  expect(closed).toEqual(['a', 'b']);
  expect(registry.size).toBe(0);
});

it('knows the content by its SHA-256', async () => {
  const { sourceRef } = await registry.register({ fileBuffer: [1, 2, 3], fileName: 'a.pdf' });
  const hash = createHash('sha256')
    .update(Buffer.from([1, 2, 3]))
    .digest('hex');
  expect(registry.get(sourceRef.id)?.bufferHash).toBe(hash);
});
