import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { readdir, readFile } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { text } from 'node:stream/consumers';
import { expect, test } from 'vitest';
import { sleep } from '#shared/sleep.ts';
import { buildProgram } from '#tests/helpers/build-program.ts';
import { createTestTables } from '#tests/helpers/documents/pseudonym-tables.ts';

const saver = await buildProgram('tests/helpers/pseudonym-table-saver.ts');

test('whenever the writer is killed, every table that it called saved is listed and opens', async () => {
  const { keyFile, tableFolder, tables } = await createTestTables();
  const saved: string[] = [];
  for (let round = 0; round < 8; round++) {
    const child = spawn(process.execPath, [saver, keyFile, tableFolder, '20000', '10']);
    child.stdout.on('data', (data) => saved.push(...String(data).split('\n').filter(Boolean)));
    await once(child.stdout, 'data');
    await sleep(round * 8);
    child.kill('SIGKILL');
    await once(child, 'close');
  }
  const listed = (await tables.list()).map(({ filePath }) => filePath);
  expect(listed).toEqual(expect.arrayContaining(saved));
  for (const path of listed)
    expect((await tables.readByPath(path)).mappings['【姓名001】']).toHaveLength(40_000);
  for (const name of await readdir(tableFolder)) {
    expect((await readFile(join(tableFolder, name))).includes('张三')).toBe(false);
  }
});

// The limit is 100 blocks, of 512 or 1024 bytes.
test.skipIf(process.platform === 'win32').each([
  ['a table', '50000', '10'],
  ['the index', '1', '20000'],
])('when %s finds no room, what was saved stays and nothing else', async (_what, ...sizes) => {
  const { keyFile, tableFolder, tables } = await createTestTables();
  const first = await tables.save({ mappings: { '【姓名001】': '李四' } });
  const command = ['-c', 'ulimit -f 100; exec "$@"', 'sh', process.execPath, saver, keyFile, tableFolder];
  const child = spawn('sh', [...command, ...sizes]);
  const [output, failure] = await Promise.all([text(child.stdout), text(child.stderr)]);
  expect(failure).toBe('SECURE_CONTAINER_WRITE_FAILED');
  const saved = [first.filePath, ...output.split('\n').filter(Boolean)].sort();
  expect((await tables.list()).map(({ filePath }) => filePath).sort()).toEqual(saved);
  expect((await readdir(tableFolder)).sort()).toEqual([...saved.map((path) => basename(path)), 'index.lsi']);
  for (const path of saved) await tables.readByPath(path);
});
