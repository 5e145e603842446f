/*
 * Runs the store of encrypted tables against real files: the tests save through `save` or
 * `savePseudonymMapping`, then lock the keys or replace, cut short or delete files in the table
 * folder, and check what `list`, `readByPath` and `migrateLegacy` still give. Nearly all of them
 * start from a store of their own out of `createTestTables`, so order between tests doesn't
 * matter, while the steps within one build on the files that the steps before left behind. The
 * shared `mappings` and `matches` describe the same pair, which is why a table made from either
 * can be compared with `mappings`.
 */
import { randomUUID } from 'node:crypto';
import { copyFile, mkdir, readdir, readFile, rm, stat, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { createTestTables, pseudonymAt } from '#tests/helpers/documents/pseudonym-tables.ts';
import { TEST_PASSWORD, TEST_SECRETS } from '#tests/helpers/keys.ts';
import { KeyHierarchy } from '../keys/key-hierarchy.ts';
import { ProtectedObjectStore } from '../protected-object-store.ts';
import { PseudonymMappingStore } from './pseudonym-mapping-store.ts';
import { savePseudonymMapping } from './save-mapping.ts';
import { TableFiles } from './table-files.ts';

const mappings = { '【姓名001】': '张三' };
const matches = [pseudonymAt('张三', '【姓名001】', 0)];

test('tables that are saved at once are all listed, newest first', async () => {
  const { tables } = await createTestTables();
  expect(await tables.list()).toEqual([]);
  // The date that can't be parsed must come first in the list, as the two valid ones are expected
  // in second and third place.
  const dates = ['2024-01-05T06:03:09Z', 'no date', '2024-01-05T16:00:00Z'];
  // None of the three saves waits for another. The store queues them, so that each change of the
  // index starts from the one before; without the queue a record could be lost.
  await Promise.all(
    dates.map((createdAt) => tables.save({ _meta: { createdAt, sourceFile: 'a.md' }, mappings })),
  );
  const [, second, third] = await tables.list();
  // Timestamps are shown eight hours ahead of UTC: 16:00 on the 5th becomes midnight of the 6th,
  // and 06:03:09 becomes 14:03:09.
  expect([second.timestamp, third.timestamp]).toEqual(['2024-01-06 00:00:00', '2024-01-05 14:03:09']);
  expect(third).toMatchObject({
    displayName: '假名表',
    scope: 'single',
    sourceFiles: ['a.md'],
    mappingCount: 1,
  });
});

test('a locked store keeps its books, and shows nothing', async () => {
  const { tables, keys, password } = await createTestTables();
  keys.lock();
  // Saving works while the keys are locked. The name is also tidied: the colon and the slash
  // become underscores, two spaces become one, and the outer ones go.
  const { filePath } = await savePseudonymMapping(tables, { matches, tableName: ' 甲:乙/丙  丁 ' });
  const occurrences = [{ token: '【姓名001】', original: '张 三' }];
  await tables.updateOccurrencesByPath(filePath, occurrences);
  // An empty report returns before the table is touched, so the place noted by the call above must
  // still be there at the end.
  await tables.updateOccurrencesByPath(filePath, []);
  // This reads as 'protected-write', which a locked store allows; `list` and `readByPath` read as
  // 'ordinary' and are refused.
  expect(await tables.readApprovedTokensByPathForProtectedOperation(filePath)).toEqual(['【姓名001】']);
  await expect(tables.list()).rejects.toMatchObject({ code: 'KEY_HIERARCHY_LOCKED' });
  await expect(tables.readByPath(filePath)).rejects.toMatchObject({ code: 'KEY_HIERARCHY_LOCKED' });
  await keys.unlock(password);
  expect(await tables.readByPath(filePath)).toMatchObject({
    _meta: { tableName: '甲_乙_丙 丁' },
    mappings,
    occurrences,
  });
});

test('what was starred or made vague does not get into a table with the report of the masking', async () => {
  const { tables } = await createTestTables();
  const { filePath } = await tables.save({ mappings: { '【姓名001】': '张三' } });
  const name = { token: '【姓名001】', original: '张三' };
  // Places are kept when their token is a key of the table's `mappings`. Neither the stars nor the
  // vague amount is one, so one place of three remains.
  await tables.updateOccurrencesByPath(filePath, [
    { token: '***', original: '李四' },
    name,
    { token: '约10万元', original: '103,500元' },
  ]);
  expect((await tables.readByPath(filePath)).occurrences).toEqual([name]);
});

test('no table is saved before there is a password', async () => {
  const { tables } = await createTestTables({ password: null });
  await expect(savePseudonymMapping(tables, { matches })).rejects.toThrow('请先设置加密密码');
});

test('only the tables of the store are opened, each under its own name', async () => {
  const { tables, tableFolder } = await createTestTables();
  const { filePath } = await tables.save({ mappings });
  // 36 zeros have the form of a table id, so this copy passes the checks of path and name and
  // fails later, when the id stored inside is compared.
  const other = `${'0'.repeat(36)}.zir`;
  await copyFile(filePath, join(tableFolder, other));
  for (const [path, text] of [
    [`${tableFolder}/../${other}`, '假名表路径不受信任'],
    [filePath.replace('.zir', '.json'), '假名表路径不受信任'],
    [join(tableFolder, 'abc.zir'), '假名表标识无效'],
    [join(tableFolder, other), '受保护对象类型或标识不匹配'],
  ]) {
    await expect(tables.readByPath(path)).rejects.toThrow(text);
  }
  // Saving accepts a token of 257 characters; the refusal comes when the approved tokens are read.
  const long = await tables.save({ mappings: { ['长'.repeat(257)]: '张三' } });
  await expect(tables.readApprovedTokensByPathForProtectedOperation(long.filePath)).rejects.toThrow(
    'Token 索引',
  );
});

test('what is too large to be read again is not written', async () => {
  const { tableFolder, keys } = await createTestTables();
  const files = new TableFiles(tableFolder, keys);
  const content = {
    none: undefined,
    list: Array.from({ length: 2500 }, (_, index) => index),
    mappings,
    empty: {},
  };
  // The limit is exactly the size of this content, so what just fits must pass. `none` adds
  // nothing to it, as JSON leaves out undefined values; `more` below adds 13 bytes and must fail.
  const file = { ...files.table(randomUUID()), maxBytes: Buffer.byteLength(JSON.stringify(content)) };
  await files.requireRoom(file, content);
  const tooLarge = { ...content, more: ['x'] };
  for (const attempt of [files.requireRoom(file, tooLarge), files.write(file, tooLarge)])
    await expect(attempt).rejects.toMatchObject({ code: 'PSEUDONYM_MAPPING_TOO_LARGE' });
  // The folder may not exist yet, which counts as empty here: a refused write leaves nothing
  // behind.
  expect(await readdir(tableFolder).catch(() => [])).toEqual([]);
  await mkdir(tableFolder, { recursive: true });
  await files.write(file, content);
  expect(`${await files.read(file, 'protected-write')}`).toBe(JSON.stringify(content));
});

test('an index that an earlier version filled with pseudonyms takes further tables', async () => {
  const { tables, tableFolder, keys } = await createTestTables();
  const first = await tables.save({ mappings });
  // Drops the two fields that `list` adds, to get back a record as the index holds it.
  const [{ filePath: _, legacyDisplayName: __, ...record }] = await tables.list();
  // One token of 16 MiB less 1000 characters makes the index huge. The next save must still read
  // it, keep the first table listed and write `index.lsi` without this ballast.
  const approvedTokens = ['x'.repeat(16 * 1024 ** 2 - 1000)];
  await new ProtectedObjectStore(keys).write({
    filePath: join(tableFolder, 'index.lsi'),
    objectType: 'pseudonym-index',
    objectId: 'pseudonym-mappings:index',
    plaintext: [
      Buffer.from(JSON.stringify({ schemaVersion: 1, records: [{ ...record, meta: { approvedTokens } }] })),
    ],
  });
  const second = await tables.save({ mappings });
  expect((await tables.list()).map(({ filePath }) => filePath)).toEqual([second.filePath, first.filePath]);
  expect((await stat(join(tableFolder, 'index.lsi'))).size).toBeLessThan(100_000);
});

test('the file that a save rewrites stays small, and each part of the index can be lost', async () => {
  const { tables, tableFolder } = await createTestTables();
  // About 900 kB of names spread the index over several files. The leading digit keeps the sorted
  // names in the order of this array.
  const names = Array.from({ length: 9 }, (_, number) => `${number}${'x'.repeat(100_000)}`);
  for (const tableName of names) await tables.save({ _meta: { tableName }, mappings });
  const listed = async () => (await tables.list()).map(({ displayName }) => displayName).sort();
  const parts = async () => (await readdir(tableFolder)).filter((name) => name.endsWith('.lsi')).sort();
  const before = await parts();
  expect(before.length).toBeGreaterThan(2);
  expect(await listed()).toEqual(names);
  // The parts go one after the other, with a listing in between that has to recover the names from
  // what is left.
  for (const part of before) {
    await rm(join(tableFolder, part));
    expect(await listed()).toEqual(names);
  }
  // With nothing lost, a further listing must leave the set of parts as it is.
  const noted = await parts();
  expect(await listed()).toEqual(names);
  expect(await parts()).toEqual(noted);
});

test.each([
  ['damaged', (path: string) => writeFile(path, 'damaged')],
  ['gone', (path: string) => rm(path)],
])('an index that is %s hides no intact table', async (_, harm) => {
  const { tables, tableFolder } = await createTestTables();
  const listed = async () => (await tables.list()).map(({ filePath }) => filePath).sort();
  const first = await tables.save({ mappings });
  // The second table is spoilt as well, so that a listing without the index has one good file to
  // find and one to pass over.
  await writeFile((await tables.save({ mappings })).filePath, 'damaged');
  await harm(join(tableFolder, 'index.lsi'));
  expect(await listed()).toEqual([first.filePath]);
  const next = await tables.save({ mappings });
  expect(await listed()).toEqual([first.filePath, next.filePath].sort());
});

test('a foreign, a newer and a damaged file are named, and the other tables work on', async () => {
  const { tables, tableFolder } = await createTestTables();
  const foreign = await createTestTables();
  const first = await tables.save({
    _meta: { tableName: '甲案', scope: 'project', sourceFile: 'a.md' },
    mappings,
  });
  // A digit repeated 36 times is a valid table id, so these files are turned down for their
  // content and not for their name.
  const placed = async (id: string, bytes: Uint8Array) => {
    await writeFile(join(tableFolder, `${id.repeat(36)}.zir`), bytes);
  };
  await placed('1', await readFile((await foreign.tables.save({ mappings })).filePath));
  const own = await readFile(first.filePath);
  // Latin-1 maps each byte to one character and back, so the version changes while the encrypted
  // bytes stay as they were.
  await placed('2', Buffer.from(own.toString('latin1').replace('"version":1', '"version":9'), 'latin1'));
  await placed('3', own.subarray(0, 100));
  await writeFile(join(tableFolder, '乙案.zir'), own);
  // The index now belongs to other keys too, so the listing can't rely on it.
  await copyFile(join(foreign.tableFolder, 'index.lsi'), join(tableFolder, 'index.lsi'));

  expect((await tables.list()).map(({ filePath }) => filePath)).toEqual([first.filePath]);
  const named = ['1', '2', '3'].map((id) => `${id.repeat(36)}.zir`);
  expect([...tables.unreadableFiles].sort()).toEqual([...named, '乙案.zir']);
  expect(await tables.readByPath(first.filePath)).toMatchObject({ mappings });
  expect(await tables.joinProject('甲案', 'a.md', { mappings })).toMatchObject({ filePath: first.filePath });
  const second = await tables.save({ mappings });
  expect((await tables.list()).map(({ filePath }) => filePath)).toContain(second.filePath);

  await rm(second.filePath);
  expect(await tables.list()).toHaveLength(1);
  // Now the project's own table is cut short. Saving for the same project must still end with a
  // table that can be read.
  await writeFile(first.filePath, own.subarray(0, 100));
  const project = { matches, sourceFile: 'a.md', tableName: '甲案', scope: 'project' } as const;
  const { filePath } = await savePseudonymMapping(tables, project);
  expect(await tables.readByPath(filePath)).toMatchObject({ mappings });
});

test('after the key file was lost, new tables are saved and listed under the new password', async () => {
  const { tables, keys, keyFile } = await createTestTables();
  await tables.save({ mappings });
  // The key file and its copy both go, so the new password starts with new keys. The first table
  // stays on the disk and is counted as unreadable.
  for (const name of [keyFile, `${keyFile}.copy`]) await rm(name);
  await keys.setup('new password');
  const { filePath } = await savePseudonymMapping(tables, { matches });
  expect((await tables.list()).map((table) => table.filePath)).toEqual([filePath]);
  expect(tables.unreadableFiles).toHaveLength(1);
  expect(await tables.readByPath(filePath)).toMatchObject({ mappings });
});

test('a plain table goes only when its content is stored, and is stored once', async () => {
  const { tables, tableFolder } = await createTestTables();
  await mkdir(tableFolder);
  await writeFile(join(tableFolder, 'list.json'), '[]');
  // The second round brings the same content under the same file name: it is recognised, nothing
  // is stored again, and the plain file goes. The third has the same name but another original, so
  // it becomes a second table.
  for (const [name, count] of [
    ['张三', 1],
    ['张三', 1],
    ['李四', 2],
  ] as const) {
    await writeFile(join(tableFolder, 'old.JSON'), JSON.stringify({ mappings: { A: name } }));
    // The total is 2 in each round, because `list.json` holds no table and stays for the next try.
    // The capitals in `old.JSON` don't keep it from being found.
    expect(await tables.migrateLegacy()).toMatchObject({
      total: 2,
      succeeded: 1,
      failures: [{ fileName: 'list.json', code: 'PSEUDONYM_MAPPING_INVALID' }],
    });
    expect(await tables.list()).toHaveLength(count);
  }
  expect((await readdir(tableFolder)).filter((name) => /json$/i.test(name))).toEqual(['list.json']);
});

test('the tables that an earlier build stored still open', async () => {
  const stored = 'tests/documents/stored/pseudonym-tables';
  // Opens stored files with fixed test keys instead of fresh ones, so a change of the format that
  // shuts out existing tables fails here.
  const keys = new KeyHierarchy(join(stored, 'key-hierarchy.v1.json'), TEST_SECRETS);
  await keys.unlock(TEST_PASSWORD);
  const tables = new PseudonymMappingStore(stored, keys);
  const [{ filePath, displayName }] = await tables.list();
  expect(displayName).toBe('对照表');
  expect(await tables.readByPath(filePath)).toMatchObject({ _meta: { version: '0.6' }, mappings });
});
