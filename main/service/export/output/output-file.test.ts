/*
 * Exercises writing an output and vouching for it afterwards. The first group writes real files to
 * a temporary folder and looks at the names and contents that result, including what happens when
 * the wanted name is taken, locked or leads to the source. The second group checks that a receipt
 * fits one path, one source and one content, and which receipt gives way when the store is full.
 */
import { link, mkdir, mkdtemp, readdir, readFile, rm, symlink, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { basename, join } from 'node:path';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import * as atomicFile from '#main/base/atomic-file.ts';
import { codedError } from '#shared/errors.ts';
import { isSameFile, writeFileWithFallbackName } from './output-file.ts';
import { OutputReceipts, sourceIdentityOf } from './output-receipts.ts';

// With spy the real functions still run, yet a test can make a single call fail.
vi.mock('#main/base/atomic-file.ts', { spy: true });

let folder: string;
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'output-file-'));
});
afterEach(() => rm(folder, { recursive: true, force: true, maxRetries: 10 }));

describe('writing an output', () => {
  it('leaves what is there, unless the user has agreed to lose it', async () => {
    const path = join(folder, '已脱敏', '合同.docx');
    const write = (content: string, replaces = false) =>
      writeFileWithFallbackName(path, content, { replaces });
    // The three writes run at once, so which content gets which name is open; only the set of
    // names is certain.
    const names = (await Promise.all(['a', 'b', 'c'].map((text) => write(text)))).map(({ finalPath }) =>
      basename(finalPath),
    );
    // A blank sorts before a full stop, so the numbered names come first. The sort changes names
    // itself, and the last check of this test relies on that order.
    expect(names.sort()).toEqual(['合同 (2).docx', '合同 (3).docx', '合同.docx']);
    expect(await write('second', true)).toEqual({ finalPath: path, replacedExisting: true });
    expect(await readFile(path, 'utf8')).toBe('second');
    // Nothing but the three outputs is left, so the temporary files are gone too.
    expect((await readdir(join(folder, '已脱敏'))).sort()).toEqual(names);
  });

  it('takes another name rather than writing over the source, by whatever path it is reached', async () => {
    const source = join(folder, '案件', '合同.docx');
    await mkdir(join(folder, '案件'));
    await writeFile(source, 'source');
    await symlink(join(folder, '案件'), join(folder, '快捷方式'));
    // The two paths differ as text, so only the inode and device reveal that both lead to the
    // source. Without that check, replaces would overwrite it.
    const { finalPath } = await writeFileWithFallbackName(join(folder, '快捷方式', '合同.docx'), 'masked', {
      replaces: true,
      keep: source,
    });
    expect(finalPath).toBe(join(folder, '快捷方式', '合同 (2).docx'));
    expect(await readFile(source, 'utf8')).toBe('source');
    await link(source, join(folder, 'other.docx'));
    expect(await isSameFile(source, join(folder, 'other.docx'))).toBe(true);
    expect(await isSameFile(source, finalPath)).toBe(false);
  });

  it('goes round a file that is locked, and passes on what another name would not cure', async () => {
    const path = join(folder, 'a.docx');
    await writeFile(path, 'open in another program');
    // The failure holds for one call. The file then goes through the numbered names: a.docx
    // exists, so it becomes "a (2).docx".
    vi.mocked(atomicFile.replaceFileAtomically).mockRejectedValueOnce(codedError('EBUSY', 'busy'));
    const { finalPath } = await writeFileWithFallbackName(path, 'x', { replaces: true });
    expect(finalPath).toBe(join(folder, 'a (2).docx'));
    // Here a.docx would have to be a folder. Creating it fails before any name is tried, so the
    // error reaches the caller.
    await expect(writeFileWithFallbackName(join(path, 'b.docx'), 'x')).rejects.toThrow();
    expect((await readdir(folder)).sort()).toEqual(['a (2).docx', 'a.docx']);
  });
});

describe('output receipts', () => {
  it('vouch for exactly the bytes that were written for a source', async () => {
    const receipts = new OutputReceipts();
    const [source, output] = [join(folder, 'a.docx'), join(folder, 'b.docx')];
    await writeFile(output, 'masked');
    // This receipt holds the hash of 'masked' and is not stored yet, so the later writing can't
    // change it.
    const earlier = await receipts.prepareFile(output, source);
    await writeFile(output, 'masked again');
    await receipts.recordFile(output, source);
    expect(receipts.verify(output, sourceIdentityOf(source), Buffer.from('masked again'))).toBe(true);
    expect(receipts.verify(output, sourceIdentityOf(source), Buffer.from('masked'))).toBe(false);
    expect(receipts.verify(output, sourceIdentityOf(output), Buffer.from('masked again'))).toBe(false);
    // Storing the earlier receipt replaces the newer one for this path.
    receipts.recordPrepared(output, earlier);
    expect(receipts.verify(output, sourceIdentityOf(source), Buffer.from('masked'))).toBe(true);
  });

  it('forget the oldest output first, and one written again keeps its place', () => {
    const receipts = new OutputReceipts();
    const bytes = Buffer.from('x');
    const isHeld = (index: number) => receipts.verify(`/out/${index}`, sourceIdentityOf('/source'), bytes);
    // These 512 receipts fill the store exactly.
    for (let index = 0; index < 512; index += 1) receipts.record(`/out/${index}`, '/source', bytes);
    // The path is known, so nothing is dropped, and it remains the oldest. That is why number 512
    // pushes out 0 and not 1.
    receipts.record('/out/0', '/source', bytes);
    expect(isHeld(0)).toBe(true);
    receipts.record('/out/512', '/source', bytes);
    expect([isHeld(0), isHeld(1), isHeld(512)]).toEqual([false, true, true]);
  });
});
