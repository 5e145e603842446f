import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { TABLE_MEMORY_LIMITS } from '#main/tables/table-limits.ts';
import { workbookOf } from '#tests/helpers/documents/xlsx-fixtures.ts';
import { temporaryFolder } from '#tests/helpers/temporary-folder.ts';
import { readDocumentText } from './document-text.ts';

test('a workbook too large to be held is known by its beginning, if that has a pseudonym', async () => {
  const path = join(await temporaryFolder(), 'a.xlsx');
  const more = '<row><c><v>1</v></c><c><v>2</v></c></row>'.repeat(TABLE_MEMORY_LIMITS.sheetCells / 2);
  const textWith = async (name: string) => {
    const first = `<row><c t="inlineStr"><is><t>${name}</t></is></c></row>`;
    await writeFile(path, workbookOf({ rows: first + more }));
    return readDocumentText(path);
  };
  expect(await textWith('【姓名001】')).toMatch(/^\n【姓名001】\n1\t2\n/);
  expect(await textWith('姓名')).toBeUndefined();
});
