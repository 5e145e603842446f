import { expect, test } from 'vitest';
import { buildRestoreMapping } from '#main/storage/pseudonym-tables/restore-mapping.ts';
import { openTablePackage } from '#main/tables/table-package.ts';
import { pseudonymAt } from '#tests/helpers/pseudonym-tables.ts';
import { alignCellQueues, noteCellForms } from './cell-forms.ts';

const TOKEN = '【机构001】';
const [FULL, SHORT] = ['华砺（上海）钢铁有限公司', '华砺公司'];
const ROWS = [`三月付款,${TOKEN},五万元`, `四月付款,${TOKEN},六万元`, `五月付款,${TOKEN},七万元`];

const bookOf = (rows: string[]) => async () =>
  (await openTablePackage('台账.csv', Buffer.from(rows.join('\r\n')))).book;

test('each row keeps its full or short name when rows come, go and change places', async () => {
  const matches = [FULL, SHORT, FULL].map((original, row) =>
    pseudonymAt(original, TOKEN, 0, { sourceFile: `csv:B${row + 1}:value` }, 'org'),
  );
  const formPlaces = await noteCellForms('台账.csv', matches, bookOf(ROWS));
  const occurrences = matches.map(({ original, meta }) => ({
    token: TOKEN,
    original,
    sourceFile: meta.sourceFile,
  }));
  const { mappingData } = buildRestoreMapping({ mappings: { [TOKEN]: FULL }, occurrences, formPlaces });
  const returned = ['付款,单位,金额', ROWS[1], ROWS[2], ROWS[0], `合计,${TOKEN},`];
  expect(await alignCellQueues(mappingData, bookOf(returned))).toEqual({
    'csv:B2': { [TOKEN]: [SHORT] },
    'csv:B3': { [TOKEN]: [FULL] },
    'csv:B4': { [TOKEN]: [FULL] },
  });
});
