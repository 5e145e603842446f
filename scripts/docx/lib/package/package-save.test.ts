import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { codedError } from '#shared/errors.ts';
import { makeDocx } from '#tests/helpers/documents/docx-fixtures.ts';
import { openPackage } from './package-parts.ts';
import { saveDocxPreservingParts } from './package-save.ts';

// What goes wrong on the disk can't be brought about on every machine, so it is played.
const trouble = vi.hoisted(() => ({ writing: '', renaming: '' }));

vi.mock('node:fs/promises', async (importOriginal) => {
  const real = await importOriginal<typeof import('node:fs/promises')>();
  const failure = (code: string) => codedError(code, code);
  return {
    ...real,
    async open(path: string, flags: string) {
      const file = await real.open(path, flags);
      const write = file.writeFile.bind(file);
      file.writeFile = async (data) => {
        if (!trouble.writing) return write(data);
        await write((data as Buffer).subarray(0, 100));
        throw failure(trouble.writing);
      };
      return file;
    },
    async rename(from: string, to: string) {
      if (trouble.renaming) throw failure(trouble.renaming);
      return real.rename(from, to);
    },
  };
});

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'package-save-'));
});
afterEach(() => rmSync(folder, { recursive: true, force: true }));

test.each([
  ['a full disk', { writing: 'ENOSPC', renaming: '' }, 'DISK_FULL', '磁盘空间不足'],
  ['a file that is open elsewhere', { writing: '', renaming: 'EBUSY' }, 'FILE_LOCKED', '其他程序占用'],
])('%s leaves the file as it was, and nothing half-written', async (_, problem, code, text) => {
  const output = join(folder, 'out.docx');
  writeFileSync(output, 'before');
  Object.assign(trouble, problem);
  const parts = openPackage(makeDocx({ body: ['正文'] }));
  const saving = saveDocxPreservingParts(parts, output);
  await expect(saving).rejects.toMatchObject({ code, message: expect.stringContaining(text) });
  expect(readdirSync(folder)).toEqual(['out.docx']);
  expect(readFileSync(output, 'utf8')).toBe('before');
});
