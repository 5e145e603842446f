import { readdir, truncate, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { buildRestoreMapping } from '#main/storage/pseudonym-tables/restore-mapping.ts';
import { temporaryFolder } from '#tests/helpers/temporary-folder.ts';
import { restoreMarkdownPseudonyms, restoreMarkdownText } from './markdown-restore.ts';

const { mappingData } = buildRestoreMapping({
  mappings: {
    '【A】': '张三',
    '【A】【B】': '张三公司',
    '<C&1>': '$&李四',
    '【D】': '【A】',
    '【E】': '',
    甲_1: '王五',
    甲_12: '赵六',
    '&lt;1&gt;': '孙七',
    '<1>': '周八',
  },
  occurrences: ['甲公司', '甲科技公司'].map((original) => ({ token: '【F】', original })),
});

test.each([
  ['【A】【B】与【A】', '张三公司与张三'],
  ['<C&1> \\<C&1\\> &lt;C&amp;1&gt;', '$&李四 $&李四 $&李四'],
  ['甲_1，甲\\_1，甲&#95;1，甲&#x5F;12', '王五，王五，王五，赵六'],
  ['&lt;1&gt; &#60;1&gt;', '孙七 周八'],
  ['【D】【E】\r\n', '【A】【E】\r\n'],
  ['【F】，【F】', '甲公司，甲科技公司'],
  ['【F】，【F】，【F】', '甲科技公司，甲科技公司，甲科技公司'],
])('restores %j', (source, text) => {
  expect(restoreMarkdownText(source, mappingData).text).toBe(text);
});

test('says which tokens lost their order', () => {
  expect(restoreMarkdownText('【F】', mappingData).stats).toMatchObject({
    total_replacements: 1,
    restore_fallbacks: [
      { token: '【F】', reason: 'occurrence-count-mismatch', documentCount: 1, mappingCount: 2 },
    ],
  });
});

test('refuses a file in another encoding, and one that is too large', async () => {
  const folder = await temporaryFolder();
  await writeFile(join(folder, 'a.md'), Buffer.from('a1be41a1bf', 'hex'));
  await expect(
    restoreMarkdownPseudonyms(join(folder, 'a.md'), join(folder, 'b.md'), mappingData),
  ).rejects.toThrow('UTF-8');
  await truncate(join(folder, 'a.md'), 60 * 1024 ** 2);
  await expect(
    restoreMarkdownPseudonyms(join(folder, 'a.md'), join(folder, 'b.md'), mappingData),
  ).rejects.toThrow('过大');
  expect(await readdir(folder)).toEqual(['a.md']);
});
