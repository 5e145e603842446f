import {
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, expect, it } from 'vitest';
import { removeAbandonedFiles, replaceFileAtomically, replaceFileAtomicallySync } from './atomic-file.ts';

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

it('removes what a killed run left, and nothing else', async () => {
  const left = join(mkdtempSync(join(tmpdir(), 'left-')), '输出');
  mkdirSync(left);
  const id = '0b6f1c2d-1111-4222-8333-944445555666';
  const old = [
    `.tavrin-${id}.tmp`,
    `.markdown-${id}.tmp`,
    `.markdown-probe-${id}.tmp`,
    `.${id}.tmp`,
    '合同.tmp',
  ];
  for (const name of [...old, `.tavrin-${id.replace('0', '1')}.tmp`]) writeFileSync(join(left, name), '');
  for (const name of old) utimesSync(join(left, name), 0, 0);
  await removeAbandonedFiles(left);
  expect(readdirSync(left).sort()).toEqual([`.${id}.tmp`, `.tavrin-${id.replace('0', '1')}.tmp`, '合同.tmp']);
  rmSync(join(left, '..'), { recursive: true });
});
