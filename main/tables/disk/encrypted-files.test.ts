import { randomBytes } from 'node:crypto';
import { readFile, truncate, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { Readable } from 'node:stream';
import { expect, test } from 'vitest';
import { temporaryFolder } from '#tests/helpers/temporary-folder.ts';
import { DiskRecords } from './disk-records.ts';
import { EncryptedSourceSpool } from './source-spool.ts';

test('a record is bound to its place, and a file that was cut is noticed', async () => {
  const path = join(await temporaryFolder(), 'records');
  const records = new DiskRecords<string>(path, 0);
  expect(['张三', '张三', '张三'].map((value) => records.get(records.append(value)))).toEqual(
    Array(3).fill('张三'),
  );
  for (const number of [-1, 1.5, 3]) expect(() => records.get(number)).toThrow('索引无效');
  const bytes = await readFile(path);
  const first = bytes.subarray(0, bytes.length / 3);
  await writeFile(path, Buffer.concat([first, first]));
  expect(records.get(0)).toBe('张三');
  expect(() => records.get(1)).toThrow('已损坏');
  expect(() => records.get(2)).toThrow('不完整');
  records.close();
});

test('what was read is kept in memory until it is forgotten', async () => {
  const path = join(await temporaryFolder(), 'records');
  const records = new DiskRecords<string>(path, 1000);
  const number = records.append('张三');
  records.write();
  await truncate(path);
  expect(records.get(number)).toBe('张三');
  records.forget();
  expect(() => records.get(number)).toThrow('不完整');
  records.close();
});

test('the spool reads across pages, and refuses a source of another size', async () => {
  const folder = await temporaryFolder();
  const bytes = randomBytes(2 * 65_536 + 1);
  const spooled = (name: string, size: number) =>
    EncryptedSourceSpool.spool(
      join(folder, name),
      Readable.from([bytes.subarray(0, 9), bytes.subarray(9)]),
      size,
    );
  await expect(spooled('longer', bytes.length - 1)).rejects.toThrow('发生变化');
  await expect(spooled('shorter', bytes.length + 1)).rejects.toThrow('读取不完整');
  const spool = await spooled('whole', bytes.length);
  expect(bytes.subarray(65_000).equals(await spool.read(65_000, bytes.length - 65_000))).toBe(true);
  await expect(spool.read(bytes.length, 1)).rejects.toThrow('范围读取无效');
  await truncate(join(folder, 'whole'), 70_000);
  await expect(spool.read(65_536, 1)).rejects.toThrow('不完整');
  await spool.close();
  await expect(spool.read(0, 1)).rejects.toThrow('已关闭');
});
