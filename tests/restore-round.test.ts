// Two matters with files of the same names leave with pseudonyms, are renamed and edited elsewhere, and come back: each
// document gets its own people again, in the words in which it had them.
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { TestApp } from './app.ts';
import { editPart, makeDocx, readDocx } from './helpers/documents/docx-fixtures.ts';
import { savedByOffice, workbookOf } from './helpers/documents/xlsx-fixtures.ts';
import { temporaryFolder } from './helpers/temporary-folder.ts';
import { startWithPassword, type User } from './helpers/user.ts';

const PASSWORD = '口令 2026';
const MAIN = 'word/document.xml';
const SHEET = 'xl/worksheets/sheet1.xml';

/**
 * The phones belong to the people by position. The text uses the first phone alone, while the
 * workbook has a row for each person with the matching one.
 */
interface Matter {
  people: [string, string];
  phones: [string, string];
  company: string;
  short: string;
  goods: string;
}

/**
 * The two share no value, so anything of one that turns up in the other shows a mix-up. The goods
 * carry amounts and dates that must come through a round unchanged.
 */
const MATTERS: Matter[] = [
  {
    people: ['王建国', '李小明'],
    phones: ['13812345678', '13987654321'],
    company: '华砺（上海）钢铁有限公司',
    short: '华砺公司',
    goods: '螺纹钢30250公斤（2024年3月5日和2024年4月8日交货）',
  },
  {
    people: ['陈丽娟', '赵志强'],
    phones: ['13712345678', '13612345678'],
    company: '晨曦（杭州）纺织有限公司',
    short: '晨曦公司',
    goods: '棉布20350米（2024年6月7日和2024年7月9日交货）',
  },
];

/**
 * The full company name comes once and defines the short form, which the later lines use. One of
 * those lines loses its mention when the text is edited.
 */
const linesOf = ({ people: [first, second], phones: [phone], company, short, goods }: Matter) => [
  '民事起诉状',
  `原告：${first}，女，电话：${phone}。`,
  `被告：${company}（以下简称“${short}”），法定代表人：${second}。`,
  `原告${first}向${short}订购${goods}，约定于签约后三十日内交货。`,
  `${short}收款后未按约定交货，经多次催告仍拒绝履行。`,
  `现请求判令${short}返还货款，并由${second}承担连带责任。`,
];
const rowsOf = ({ people, phones, goods }: Matter) => [
  ['姓名', '电话', '货物名称和数量', '备注'],
  ...people.map((name, index) => [name, phones[index], goods, index === 0 ? '合同签订时已付定金' : '未付']),
];

/** What the other side does with the text, which knows nothing of the people. One mention of the company goes. */
const edited = (text: string) =>
  text
    .replace(/[^>\n]*收款后未按约定交货，经多次催告/, '经书面催告')
    .replace('合同签订时已付定金', '签约时已付定金');

function workbook(matter: Matter): Uint8Array {
  const rows = rowsOf(matter).map((row, index) => {
    // Column and row give the reference: the first person's phone, at index 1 of the second row,
    // is in B2.
    const cells = row.map(
      (text, at) => `<c r="${'ABCD'[at]}${index + 1}" t="inlineStr"><is><t>${text}</t></is></c>`,
    );
    return `<row r="${index + 1}">${cells.join('')}</row>`;
  });
  return workbookOf({ rows: rows.join('') });
}

/**
 * Paragraph ends become line breaks before the tags go. Without them the text would be one line,
 * and the edit, which removes everything back to the last break, would take the paragraphs before
 * it too.
 */
const wordText = (path: string) =>
  readDocx(readFileSync(path))
    .text(MAIN)
    .replaceAll('</w:p>', '\n')
    .replace(/<[^>]+>/g, '')
    .trim();
const sheetText = async (path: string) => (await savedByOffice(readFileSync(path), 'csv')).toString();

let app: TestApp;
let user: User;

beforeAll(async () => {
  // The parentheses are needed: a statement that starts with a brace would be read as a block.
  ({ app, user } = await startWithPassword(PASSWORD));
});
afterAll(() => app?.stop());

/**
 * Takes one file from opening to export and leaves the review closed, so that the next can follow.
 * A workbook is dropped and started by hand, and its preview needs no choice of pseudonyms.
 */
async function leaves(source: string, output: string): Promise<void> {
  if (source.endsWith('.xlsx')) {
    await user.drops(source);
    await user.presses('开始审查');
    await user.waitsForReview();
    // The preview is opened after recognition has ended, so that it is made from the complete
    // result.
    await user.noLongerSees('停止识别');
    await user.presses('脱敏设置并预览');
  } else {
    await user.reviews(source);
    await user.presses('脱敏设置并预览');
    await user.presses('假名脱敏');
  }
  // An opening bracket in the preview is the sign that tokens are in place before the export is
  // asked for.
  await user.sees('【');
  await user.asksForExport();
  app.dialogs.answer([output]);
  await user.presses('确认导出');
  await user.sees('不保存');
  await user.presses('不保存');
  await user.noLongerSees('保存进度');
}

test('each document gets back its own names, and nothing else', async () => {
  const root = await temporaryFolder();
  const folders = MATTERS.map((_, index) => join(root, `案件${index + 1}`));
  for (const [index, matter] of MATTERS.entries()) {
    const folder = folders[index];
    mkdirSync(folder);
    writeFileSync(join(folder, '起诉状.md'), `# ${linesOf(matter).join('\n\n')}\n`);
    writeFileSync(join(folder, '合同.docx'), makeDocx({ body: linesOf(matter) }));
    writeFileSync(join(folder, '台账.xlsx'), workbook(matter));
    // Each file is exported on its own, three for each matter: "合同.docx" leaves as "合同_已脱敏.docx".
    for (const name of ['起诉状.md', '合同.docx', '台账.xlsx'])
      await leaves(join(folder, name), join(folder, name.replace('.', '_已脱敏.')));
  }

  // The first matter comes back last, so that neither the newest table nor the same name would do.
  for (const index of [1, 0]) {
    const [folder, matter] = [folders[index], MATTERS[index]];
    // Flattening the two pairs gives seven strings to look for: two people, two phones, the
    // company, its short form and the goods.
    const other = Object.values(MATTERS[1 - index]).flat();
    const at = (name: string) => join(folder, name);
    const markdown = readFileSync(at('起诉状_已脱敏.md'), 'utf8');
    // Filtering and comparing with an empty list makes a failure show which names were left.
    expect([matter.short, ...matter.people].filter((name) => markdown.includes(name))).toEqual([]);
    // The new names are the same in both matters and say nothing of the source, so a table can't
    // be found by them.
    writeFileSync(at('回件1.md'), edited(markdown));
    writeFileSync(at('回件2.docx'), editPart(readFileSync(at('合同_已脱敏.docx')), MAIN, edited));
    writeFileSync(at('回件3.xlsx'), editPart(readFileSync(at('台账_已脱敏.xlsx')), SHEET, edited));
    // No table is named: the dialog has to report that it matched one by itself. The Markdown file
    // is dropped, which covers that way in as well.
    for (const name of ['回件1.md', '回件2.docx', '回件3.xlsx'])
      await user.restores([at(name)], at(`还原${name}`), {
        ...{ password: PASSWORD, table: '已匹配' },
        isDropped: name.endsWith('.md'),
      });

    const restored = [
      readFileSync(at('还原回件1.md'), 'utf8'),
      wordText(at('还原回件2.docx')),
      await sheetText(at('还原回件3.xlsx')),
    ];
    // The sources get the same edit as the files that went out. The two agree only if the edit
    // survived and each remaining token was replaced by the exact words it stood for.
    expect(restored).toEqual(
      [
        readFileSync(at('起诉状.md'), 'utf8'),
        wordText(at('合同.docx')),
        await sheetText(at('台账.xlsx')),
      ].map(edited),
    );
    expect(other.filter((text) => restored.join('').includes(text))).toEqual([]);
  }
});
