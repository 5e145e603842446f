// A finding has one mask, wherever it stands and whoever has found it.
import { readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { unzipSync } from 'fflate';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { TestApp } from './app.ts';
import { makeDocx, readDocx, table } from './helpers/documents/docx-fixtures.ts';
import { workbookOf } from './helpers/documents/xlsx-fixtures.ts';
import { dropOnPage } from './helpers/page-calls.ts';
import { temporaryFolder } from './helpers/temporary-folder.ts';
import { startWithPassword, type User } from './helpers/user.ts';

/**
 * One table with seven kinds of personal data is written as CSV, XLSX, DOCX and Markdown, and the
 * four files are exported together, once in each of two masking modes. The cells are read back
 * from each format and compared with a single list of masks, so a format that masks differently
 * fails. Headings, values and masks belong together by position, and a new column needs an entry
 * in all three lists.
 */
let app: TestApp;
let user: User;

beforeAll(async () => {
  ({ app, user } = await startWithPassword('口令 2026'));
});
afterAll(() => app?.stop());

const HEADINGS = ['姓名', '联系电话', '办公电话', '电子邮箱', '身份证号码', '家庭住址', '专利号'];
const ROW = [
  '覃玉梅',
  '13812345678',
  '0755-86712345',
  'wangli@example.cn',
  '110101199003071233',
  '广东省深圳市南山区海德路8号',
  'ZL201510123456.7',
];
/** Beside an address the end of an identity number would tell whose it is. */
const MASKS = [
  '覃**',
  '138****5678',
  '0755-****-2345',
  'wa***@e***.cn',
  '******************',
  '广东省深圳市****',
  '***专利号***',
];

const ROWS = [HEADINGS, ROW];
/**
 * The text stands inline in the sheet itself, with no table of shared strings. It is not escaped,
 * so a value must not contain "<" or "&".
 */
const cell = (text: string) => `<c t="inlineStr"><is><t>${text}</t></is></c>`;
const SOURCES: Record<string, string | Uint8Array> = {
  '1 名单.csv': ROWS.map((row) => `${row.join(',')}\r\n`).join(''),
  '2 名单.xlsx': workbookOf({ rows: ROWS.map((row) => `<row>${row.map(cell).join('')}</row>`).join('') }),
  '3 名单.docx': makeDocx({ body: [table(...ROWS)] }),
  '4 名单.md': `${HEADINGS.join(' | ')}\n${HEADINGS.map(() => '---').join(' | ')}\n${ROW.join(' | ')}\n`,
};

/** The cells below the headings, in this order in each kind of file. */
function masksIn(path: string): string[] {
  const bytes = readFileSync(path);
  // Markdown escapes its asterisks, and without the backslashes 覃\*\* reads 覃** as in the other
  // formats.
  const written = path.endsWith('.docx')
    ? readDocx(bytes).text('word/document.xml')
    : path.endsWith('.xlsx')
      ? Buffer.from(unzipSync(bytes)['xl/worksheets/sheet1.xml']).toString()
      : bytes.toString().replaceAll('\\', '');
  // Tags separate the cells in XML, and commas, bars and line ends do so in CSV and Markdown. No
  // value or mask may therefore contain one of these characters.
  const cells = written.split(/<[^>]*>|[,|\n\r]/).map((text) => text.trim());
  // Everything up to the last heading is cut off. Should that heading be missing, lastIndexOf
  // gives -1 and the whole list is kept, which then fails the comparison. The rule line of a
  // Markdown table consists of dashes alone and is dropped, while 0755-****-2345 stays.
  return cells.slice(cells.lastIndexOf(HEADINGS.at(-1)!) + 1).filter((text) => text && !/^-+$/.test(text));
}

/** For all types in the list beside the preview; each shows its choices once it is open. */
async function choosesHalfStars(): Promise<void> {
  // Each pass opens what is closed and clicks the choices it finds. Choices that are drawn only
  // after the opening are met by a later pass, which clicks the earlier ones again.
  const chooses = () =>
    app.page.$$eval('.rules-panel', ([panel]) => {
      for (const closed of panel.querySelectorAll<HTMLElement>('[aria-expanded=false]')) closed.click();
      const buttons = [...panel.querySelectorAll<HTMLElement>('.type-actions button')];
      const stars = buttons.filter(({ innerText }) => innerText === '半 * 号');
      for (const button of stars) button.click();
      return stars.length;
    });
  await expect.poll(chooses).toBe(6);
}

test.each(['半 * 号脱敏', '混合脱敏'])(
  'a table leaves with the same masks in each kind of document: %s',
  async (mode) => {
    const [sources, outputs] = await Promise.all([temporaryFolder(), temporaryFolder()]);
    for (const [name, content] of Object.entries(SOURCES)) writeFileSync(join(sources, name), content);
    await user.sees('文档脱敏');
    await dropOnPage(app.page, sources);
    await user.reviewsBatch();
    await expect.poll(user.screenText).not.toMatch(/识别中|等待/);
    for (const name of Object.keys(SOURCES)) {
      // The part from the first dot on is cut off, so 1 名单.csv is pressed as 1 名单.
      await user.presses(name.replace(/\..*/, ''));
      await user.presses('脱敏设置并预览');
      await user.presses(mode);
      if (mode === '混合脱敏') await choosesHalfStars();
      await user.presses('返回审查');
    }
    await user.presses('导出');
    app.dialogs.answer([outputs]);
    await user.presses('导出这 4 份');
    await user.presses('不保存');
    await user.noLongerSees('文档列表');
    const files = readdirSync(outputs, { recursive: true, encoding: 'utf8' })
      .filter((name) => /\d 名单.*\.\w+$/.test(name))
      .sort();
    expect(files.map((name) => masksIn(join(outputs, name)))).toEqual(files.map(() => MASKS));
    // The comparison above takes its length from the files found and would hold for none at all,
    // so their number is checked separately.
    expect(files).toHaveLength(4);
  },
);
