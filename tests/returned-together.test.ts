// The documents of one batch come back: each gets its own names, and on request those of the others too. What is in the
// restored files, LibreOffice says.
import { mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { TestApp } from './app.ts';
import { editPart, makeDocx, printDocx } from './helpers/documents/docx-fixtures.ts';
import { savedByOffice, workbookOf } from './helpers/documents/xlsx-fixtures.ts';
import { dropOnPage } from './helpers/page-calls.ts';
import { temporaryFolder } from './helpers/temporary-folder.ts';
import { startWithPassword, type User } from './helpers/user.ts';

const PASSWORD = '口令 2026';
const COMPLAINT = [
  '民事起诉状',
  '原告：王建国，男，汉族，电话：13812345678。',
  '被告：青州霁川食品有限公司，法定代表人：李小明。',
  '双方于2024年3月5日签订买卖合同，货款38650元，被告至今未付，经多次催告仍拒绝履行。',
];
const LEASE = [
  '房屋租赁合同',
  '出租方：临沂澄海包装有限公司，联系人：陈丽娟，电话：13712345678。',
  '承租方：赵志强。保证人：孙立行，电话：13612345678。',
  '租期自2024年6月7日起，月租金5230元，押金收据编号20230917，逾期每日加收万分之五。',
];
const STAFF = [
  ['姓名', '电话', '工作内容'],
  ['周进', '13512345678', '核对每日到货数量并登记仓库台账'],
  ['吴晓峰', '13412345678', '安排车辆检修以及夜间值班轮换'],
];
const OTHERS = '一并还原同批其他文档的内容';

let app: TestApp;
let user: User;

beforeAll(async () => {
  ({ app, user } = await startWithPassword(PASSWORD));
});
afterAll(() => app?.stop());

/** As LibreOffice reads them. */
const wordText = async (path: string) => (await printDocx(readFileSync(path))).text.replace(/\s/g, '');
const sheetText = async (path: string) => (await savedByOffice(readFileSync(path), 'csv')).toString().trim();

const cell = (text: string, column: number, row: number) =>
  `<c r="${'ABCD'[column]}${row}" t="inlineStr"><is><t>${text}</t></is></c>`;

/** The copies of a batch, in the order of their names. */
async function leaves(root: string, numbering: string): Promise<string[]> {
  const [matter, outputs] = ['案件', '外发'].map((name) => join(root, name));
  for (const folder of [matter, outputs]) mkdirSync(folder);
  writeFileSync(join(matter, '1 起诉状.docx'), makeDocx({ body: COMPLAINT }));
  writeFileSync(join(matter, '2 合同.docx'), makeDocx({ body: LEASE }));
  const rows = STAFF.map((row, at) => {
    const cells = row.map((text, column) => cell(text, column, at + 1));
    return `<row r="${at + 1}">${cells.join('')}</row>`;
  });
  writeFileSync(join(matter, '3 名册.xlsx'), workbookOf({ rows: rows.join('') }));
  await dropOnPage(app.page, matter);
  await user.reviewsBatch();
  await expect.poll(user.screenText).not.toMatch(/识别中|等待/);
  await user.presses(numbering);
  await user.presses('脱敏导出');
  if (numbering === '独立识别') await user.choosesPseudonyms(0);
  app.dialogs.answer([outputs]);
  await user.presses('导出这 3 份');
  await user.sees('批量导出完成');
  await user.presses('不保存');
  await user.noLongerSees('批量导出完成');
  const names = readdirSync(outputs, { recursive: true, encoding: 'utf8' });
  return names
    .filter((name) => /\.(?:docx|xlsx)$/.test(name))
    .sort()
    .map((name) => join(outputs, name));
}

test('documents with tables of their own are restored one by one, and not together', async () => {
  const root = await temporaryFolder();
  const [complaint, lease] = await leaves(root, '独立识别');
  await user.returns([complaint, lease], PASSWORD);
  await user.sees('所选文档分属不同的假名表。请返回上一步，分开选择后回填。');
  await user.sees('对应原文');
  expect(await app.page.$$('input[type=radio]:enabled')).toEqual([]);
  expect(await app.page.$('.buttons [data-variant=primary]:enabled')).toBeNull();
  await app.page.keyboard.press('Escape');
  await user.noLongerSees('分属不同的假名表');

  for (const [copy, table, lines] of [
    [complaint, '1 起诉状_假名表', COMPLAINT],
    [lease, '2 合同_假名表', LEASE],
  ] as const) {
    const restored = join(root, '还原.docx');
    await user.restores([copy], restored, { password: PASSWORD, table });
    expect(await wordText(restored)).toBe(lines.join(''));
  }
});

test('what was taken over from other documents of the batch comes back with one click', async () => {
  const root = await temporaryFolder();
  const [complaint, lease, staff] = await leaves(root, '统一识别');
  const guarantor = /保证人：(【.+?】)/.exec(await wordText(lease))![1];
  const phones = (await sheetText(staff)).match(/【联系\d+】/g)!;
  const [returned, returnedStaff] = ['返回稿.docx', '返回名册.xlsx'].map((name) => join(root, name));
  const quoting = editPart(readFileSync(complaint), 'word/document.xml', (xml) =>
    xml.replace('至今未付', `及保证人${guarantor}（电话${phones[0]}）至今未付`),
  );
  writeFileSync(returned, quoting);
  let row = 0;
  const longer = editPart(readFileSync(staff), 'xl/worksheets/sheet1.xml', (xml) =>
    xml.replace(/<\/row>/g, (end) => cell(row++ === 0 ? '担保人' : guarantor, 3, row) + end),
  );
  writeFileSync(returnedStaff, longer);

  for (const [path, name, read] of [
    [returned, '起诉状', wordText],
    [returnedStaff, '名册', sheetText],
  ] as const) {
    const restored = join(root, `${name}${path.slice(path.lastIndexOf('.'))}`);
    await user.returns([path], PASSWORD);
    await user.presses('统一假名表');
    app.dialogs.answer([restored]);
    await user.presses('回填');
    await user.sees('处假名未还原');
    expect(await read(restored)).toContain(guarantor);
    await user.presses(OTHERS);
    await user.sees('回填完成');
    await app.page.keyboard.press('Escape');
    await user.noLongerSees('回填完成');
  }
  const all = readdirSync(root);
  const second = (name: string) => join(root, all.find((file) => file.startsWith(`${name}_`))!);
  const [before, after] = COMPLAINT.join('').split('至今未付');
  expect(await wordText(second('起诉状'))).toBe(`${before}及保证人孙立行（电话13512345678）至今未付${after}`);
  const guaranteed = STAFF.map((row, at) => [...row, at === 0 ? '担保人' : '孙立行'].join(','));
  expect(await sheetText(second('名册'))).toBe(guaranteed.join('\n'));
});
