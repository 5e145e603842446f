import { link, mkdir, mkdtemp, readdir, readFile, rm, symlink, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import * as atomicFile from '#main/base/atomic-file.ts';
import { codedError } from '#shared/errors.ts';
import { isSameFile, writeFileWithFallbackName } from './output-file.ts';
import { OutputReceipts, sourceIdentityOf } from './output-receipts.ts';

vi.mock('#main/base/atomic-file.ts', { spy: true });

let folder: string;
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'output-file-'));
});
afterEach(() => rm(folder, { recursive: true, force: true }));

describe('writing an output', () => {
  it('creates its folder, replaces an earlier output whole and leaves nothing else behind', async () => {
    const path = join(folder, '已脱敏', '合同.docx');
    const first = await writeFileWithFallbackName(path, 'first');
    expect(first).toEqual({ finalPath: path, replacedExisting: false });
    const second = await writeFileWithFallbackName(path, Buffer.from('second'));
    expect(second).toEqual({ finalPath: path, replacedExisting: true });
    expect(await readFile(path, 'utf8')).toBe('second');
    expect(await readdir(join(folder, '已脱敏'))).toEqual(['合同.docx']);
  });

  it('takes another name rather than writing over the source, by whatever path it is reached', async () => {
    const source = join(folder, '案件', '合同.docx');
    await mkdir(join(folder, '案件'));
    await writeFile(source, 'source');
    await symlink(join(folder, '案件'), join(folder, '快捷方式'));
    const { finalPath } = await writeFileWithFallbackName(join(folder, '快捷方式', '合同.docx'), 'masked', {
      keep: source,
    });
    expect(finalPath).toBe(join(folder, '快捷方式', '合同 (1).docx'));
    expect(await readFile(source, 'utf8')).toBe('source');
    await link(source, join(folder, 'other.docx'));
    expect(await isSameFile(source, join(folder, 'other.docx'))).toBe(true);
    expect(await isSameFile(source, finalPath)).toBe(false);
  });

  it('goes round names that are locked', async () => {
    const locked = new Set(['a.docx', 'a (1).docx'].map((name) => join(folder, name)));
    const { replaceFileAtomically } = await vi.importActual<typeof atomicFile>('#main/base/atomic-file.ts');
    vi.mocked(atomicFile.replaceFileAtomically).mockImplementation((path, data) =>
      locked.has(path) || locked.size === 0
        ? Promise.reject(codedError('EBUSY', 'busy'))
        : replaceFileAtomically(path, data),
    );
    const write = () => writeFileWithFallbackName(join(folder, 'a.docx'), 'x');
    expect(await write()).toMatchObject({ finalPath: join(folder, 'a (2).docx') });
    for (const count of [2, 3, 4, 5]) locked.add(join(folder, `a (${count}).docx`));
    expect((await write()).finalPath).toMatch(/a-\d{4}-\d\d-\d\dT[\d-]+Z\.docx$/);
    locked.clear();
    await expect(write()).rejects.toThrow('busy');
    vi.mocked(atomicFile.replaceFileAtomically).mockRestore();
  });

  it('passes on a failure that another name would not cure', async () => {
    await writeFile(join(folder, 'file'), '');
    await mkdir(join(folder, 'a.docx'));
    await expect(writeFileWithFallbackName(join(folder, 'a.docx'), 'x')).rejects.toThrow(/EISDIR/);
    await expect(writeFileWithFallbackName(join(folder, 'file', 'a.docx'), 'x')).rejects.toThrow();
    expect((await readdir(folder)).sort()).toEqual(['a.docx', 'file']);
  });
});

describe('output receipts', () => {
  it('vouch for exactly the bytes that were written for a source', async () => {
    const receipts = new OutputReceipts();
    const [source, output] = [join(folder, 'a.docx'), join(folder, 'b.docx')];
    await writeFile(output, 'masked');
    const earlier = await receipts.prepareFile(output, source);
    await writeFile(output, 'masked again');
    await receipts.recordFile(output, source);
    expect(receipts.verify(output, sourceIdentityOf(source), Buffer.from('masked again'))).toBe(true);
    expect(receipts.verify(output, sourceIdentityOf(source), Buffer.from('masked'))).toBe(false);
    expect(receipts.verify(output, sourceIdentityOf(output), Buffer.from('masked again'))).toBe(false);
    receipts.recordPrepared(output, earlier);
    expect(receipts.verify(output, sourceIdentityOf(source), Buffer.from('masked'))).toBe(true);
  });

  it('forget the oldest output first, and one written again keeps its place', () => {
    const receipts = new OutputReceipts();
    const bytes = Buffer.from('x');
    const isHeld = (index: number) => receipts.verify(`/out/${index}`, sourceIdentityOf('/source'), bytes);
    for (let index = 0; index < 512; index += 1) receipts.record(`/out/${index}`, '/source', bytes);
    receipts.record('/out/0', '/source', bytes);
    expect(isHeld(0)).toBe(true);
    receipts.record('/out/512', '/source', bytes);
    expect([isHeld(0), isHeld(1), isHeld(512)]).toEqual([false, true, true]);
  });
});
