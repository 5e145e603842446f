/*
 * Checks how a buffer is saved to disk: without callbacks an existing target is refused or gets a
 * numbered name, and with them the answers decide what happens next. The tests work on real files
 * in a temporary folder made anew for each, and compare the folder's whole content afterwards, so
 * a leftover temporary file would fail them too.
 */
import * as fs from 'node:fs/promises';
import { mkdtemp, readdir, readFile, rm, symlink, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { codeOf } from '#shared/errors.ts';
import {
  commitMarkdownBuffer,
  defaultMarkdownOutputPath,
  preflightMarkdownDestination,
} from './markdown-commit.ts';

// Keeps the real functions but lets a single test replace one, as is done with link below.
vi.mock('node:fs/promises', { spy: true });

let folder: string;
let target: string;
const text = Buffer.from('新');
const failureCodeOf = async (work: Promise<unknown>) =>
  work.then(
    () => 'none',
    (error) => error.code,
  );

beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'markdown-commit-'));
  target = join(folder, '合同.md');
});
afterEach(() => rm(folder, { recursive: true, force: true, maxRetries: 10 }));

async function files(): Promise<Record<string, string>> {
  const names = (await readdir(folder)).sort();
  // Reading follows symbolic links, so a dangling one in the folder would make this reject.
  return Object.fromEntries(
    await Promise.all(names.map(async (name) => [name, await readFile(join(folder, name), 'utf8')])),
  );
}

it('names the masked copy', () => {
  expect(defaultMarkdownOutputPath('/a/合同.MD')).toBe('/a/合同_已脱敏.MD');
  expect(defaultMarkdownOutputPath('/a.b/合同')).toBe('/a.b/合同_已脱敏');
});

describe('without dialogs', () => {
  it('writes a new file and leaves nothing else', async () => {
    expect(await commitMarkdownBuffer(join(folder, '合同.md'), text)).toBe(target);
    expect(await files()).toEqual({ '合同.md': '新' });
  });

  it('does the same on a disk without links', async () => {
    // Stands for a file system that can't make hard links. The refusal to overwrite has to hold
    // there as well.
    vi.mocked(fs.link).mockRejectedValue(Object.assign(new Error(), { code: 'EPERM' }));
    await commitMarkdownBuffer(target, text);
    expect(await failureCodeOf(commitMarkdownBuffer(target, Buffer.from('另一份')))).toBe('EEXIST');
    expect(await files()).toEqual({ '合同.md': '新' });
    vi.mocked(fs.link).mockRestore();
  });

  it('refuses or numbers an existing one', async () => {
    await writeFile(target, '旧');
    // A dangling link takes its name although nothing is behind it. A check that follows links
    // would find "(2)" free; the expected result is "(3)".
    await symlink('nowhere', join(folder, '合同 (2).md'));
    expect(await failureCodeOf(commitMarkdownBuffer(target, text))).toBe('EEXIST');
    expect(await failureCodeOf(preflightMarkdownDestination(target, { rejectExisting: true }))).toBe(
      'EEXIST',
    );
    const written = await commitMarkdownBuffer(target, text, { existingDestination: 'stable-suffix' });
    expect(written).toBe(join(folder, '合同 (3).md'));
    await rm(join(folder, '合同 (2).md'));
    expect(await files()).toEqual({ '合同.md': '旧', '合同 (3).md': '新' });
  });

  it('passes on what the disk says', async () => {
    await writeFile(join(folder, 'file'), '旧');
    // 2 ** 60 bytes is about a million terabytes, more than the disk under the test has free.
    expect(await failureCodeOf(preflightMarkdownDestination(target, { minimumBytes: 2 ** 60 }))).toBe(
      'ENOSPC',
    );
    // Here a plain file stands where a folder is needed. Which of the two codes comes up depends
    // on the call that fails first.
    expect(await failureCodeOf(commitMarkdownBuffer(join(folder, 'file', 'a.md'), text))).toMatch(
      /^E(NOTDIR|EXIST)$/,
    );
    expect(await files()).toEqual({ file: '旧' });
  });
});

describe('with dialogs', () => {
  it('replaces only the file that the user saw', async () => {
    await writeFile(target, '旧');
    let asked = 0;
    await commitMarkdownBuffer(target, text, {
      onConflict: async () => {
        // The file changes while the first question is open, so that answer was about content no
        // longer there. It must be asked again, and only the second "replace" counts.
        if (asked++ === 0) await writeFile(target, '别人的');
        return 'replace';
      },
    });
    expect(asked).toBe(2);
    expect(await files()).toEqual({ '合同.md': '新' });
  });

  it('goes on with the path of each answer until the user gives up', async () => {
    await writeFile(target, '旧');
    const errors: unknown[] = [];
    // Both of the next two calls draw on this list. Each meets the existing file, is sent to b.txt
    // and fails on the extension; the first then gets b.md and succeeds, the second gets undefined
    // and is cancelled.
    const answers = [join(folder, 'b.md'), undefined];
    const options = {
      requiredExtension: '.md',
      onConflict: () => join(folder, 'b.txt'),
      onWriteError: (error: unknown) => {
        errors.push(codeOf(error));
        return answers.shift();
      },
    };
    expect(await commitMarkdownBuffer(target, text, options)).toBe(join(folder, 'b.md'));
    expect(await failureCodeOf(commitMarkdownBuffer(target, text, options))).toBe('MARKDOWN_SAVE_CANCELLED');
    expect(errors).toEqual(['MARKDOWN_EXTENSION_MISMATCH', 'MARKDOWN_EXTENSION_MISMATCH']);
    // An answer of false to the conflict cancels at once, with no write error to handle.
    expect(await failureCodeOf(commitMarkdownBuffer(target, text, { onConflict: () => false }))).toBe(
      'MARKDOWN_SAVE_CANCELLED',
    );
    expect(await files()).toEqual({ 'b.md': '新', '合同.md': '旧' });
  });
});
