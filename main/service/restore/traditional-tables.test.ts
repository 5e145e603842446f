import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { writeRestoredTable } from '#main/tables/output/write-output.ts';
import { openTablePackage } from '#main/tables/table-package.ts';
import { workbookOf } from '#tests/helpers/documents/xlsx-fixtures.ts';
import { temporaryFolder } from '#tests/helpers/temporary-folder.ts';

const TEXT = '由【機構001】、【帳號001】付款，【範某1】簽字。【範鍾】';
const mappings = {
  ...{ '【机构001】': '红公司', '【账号001】': '622', '【范某1】': '范仲', '【範某1】': '範青' },
  // It may be either of the two.
  ...{ '【范鍾】': '甲', '【範钟】': '乙' },
};

test.each([
  ['a.csv', Buffer.from(TEXT)],
  ['a.xlsx', workbookOf({ rows: `<row r="1"><c r="A1" t="inlineStr"><is><t>${TEXT}</t></is></c></row>` })],
])('%s in traditional characters gets its names back', async (name, bytes) => {
  const path = join(await temporaryFolder(), name);
  await writeRestoredTable(await openTablePackage(name, bytes), path, mappings);
  const { book } = await openTablePackage(name, await readFile(path));
  expect(book.sheets[0].cells[0].text).toBe('由红公司、622付款，範青簽字。【範鍾】');
});
