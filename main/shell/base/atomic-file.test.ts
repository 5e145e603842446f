import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, expect, it } from 'vitest';
import { replaceFileAtomically, replaceFileAtomicallySync } from './atomic-file.ts';

const folder = mkdtempSync(join(tmpdir(), 'atomic-'));
afterEach(() => rmSync(folder, { recursive: true, force: true }));

it('replaces a file, and leaves nothing behind when it can’t', async () => {
  const name = `${'长'.repeat(80)}.json`;
  const path = join(folder, name);
  await replaceFileAtomically(path, 'old');
  replaceFileAtomicallySync(path, Buffer.from('new'));
  expect(readFileSync(path, 'utf8')).toBe('new');
  mkdirSync(join(folder, 'taken', 'x'), { recursive: true });
  await expect(replaceFileAtomically(join(folder, 'taken'), 'text')).rejects.toThrow();
  expect(() => replaceFileAtomicallySync(join(folder, 'taken'), 'text')).toThrow();
  expect(readdirSync(folder).sort()).toEqual(['taken', name]);
});
