// What the preview showed is what the file holds, and a restore gives the original back.
import { copyFileSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { TestApp } from './app.ts';
import { printDocx, readDocx } from './helpers/documents/docx-fixtures.ts';
import { dropOnPage } from './helpers/page-calls.ts';
import { temporaryFolder } from './helpers/temporary-folder.ts';
import { startWithPassword, type User } from './helpers/user.ts';

/**
 * Set when the app starts, and given again in each restore that needs it.
 */
const PASSWORD = '口令 2026';
const LEASE = join(import.meta.dirname, 'documents/word/租赁合同.docx');
const COMPLAINT = join(import.meta.dirname, 'documents/word/起诉状.docx');
/**
 * The parts are joined by blank lines and cover a heading, a paragraph, a table and a list. 王丽华
 * stands here three times, 李小明 twice, 厂房改造 twice (once in bold) and 二期工程 once; the tests below
 * count on these numbers.
 */
const NOTES = [
  '# 会见记录',
  '原告王丽华，电话13712345678，邮箱 wang@example.cn。王丽华称，厂房改造由被告李小明负责。',
  '| 姓名 | 电话 |\n| --- | --- |\n| 李小明 | 13912345678 |',
  '- 王丽华已付款人民币50,000元，**厂房改造**随后停工，二期工程取消。\n',
].join('\n\n');

let app: TestApp;
let user: User;

beforeAll(async () => {
  ({ app, user } = await startWithPassword(PASSWORD));
});
// If the start failed, app is still undefined, and the optional call keeps that first error from
// being joined by a second one.
afterAll(() => app?.stop());

/** The order of headers, notes and boxes is a matter of layout; a header stands on every page. */
const comparable = (paragraphs: string[]) =>
  [...new Set(paragraphs.map((text) => text.replace(/\s/g, '')))].filter(Boolean).sort();

/**
 * Reads the body, headers, footers and notes as one stream of tags and rebuilds the paragraphs
 * with a stack, because a text box puts paragraphs inside a paragraph. For an outer paragraph with
 * "A", an inner one with "B" and then "C", it gives "B" and "AC".
 */
function wordParagraphs(path: string): string[] {
  const { names, text } = readDocx(readFileSync(path));
  // A text box may be stored a second time as a fallback, and tracked deletions are no longer part
  // of the text, so both are cut out before the paragraphs are read.
  const xml = names
    .filter((name) => /^word\/(?:document|header\d|footer\d|footnotes|endnotes)\.xml$/.test(name))
    .map((name) => text(name).replace(/<mc:Fallback.*?<\/mc:Fallback>|<w:del .*?<\/w:del>/gs, ''));
  const open: string[] = [];
  const paragraphs: string[] = [];
  // A self-closing paragraph tag is not matched: it has no closing tag, so it would leave an entry
  // on the stack and shift all text after it.
  for (const [tag, written] of xml
    .join('')
    .matchAll(/<w:p(?: [^>]*[^/])?>|<\/w:p>|<w:t(?: [^>]*)?>([^<]*)/g)) {
    // The group is undefined for a paragraph tag but an empty string for an empty text run, so the
    // test has to be against undefined. Text goes to the innermost open paragraph.
    if (written !== undefined) open[open.length - 1] += written;
    else if (tag === '</w:p>') paragraphs.push(open.pop()!);
    else open.push('');
  }
  return comparable(paragraphs);
}

/**
 * The counterpart of wordParagraphs for the preview. Headers and footers that are marked for
 * deletion are still in the page but not in the exported file, so their paragraphs are left out
 * here.
 */
async function shownParagraphs(): Promise<string[]> {
  const paragraphs = await app.page.$$eval('.docx-pages section p', (elements) =>
    elements
      .filter((element) => !element.closest('.hf-marked-for-deletion :is(header, footer)'))
      .map((element) => {
        // Works on a copy so that the preview stays as it is. Nested paragraphs are in the list on
        // their own; left in the copy, their text would count for the outer paragraph as well,
        // which wordParagraphs does not do.
        const copy = element.cloneNode(true) as HTMLElement;
        for (const other of copy.querySelectorAll('p, sup')) other.remove();
        return copy.textContent ?? '';
      }),
  );
  return comparable(paragraphs);
}

/**
 * Takes only files whose name has a digit and a space before the rest, such as "1 合同.docx", so a
 * processing list beside them is passed over. The sorting lets tests rely on the number in front.
 */
const filesIn = (folder: string) =>
  readdirSync(folder, { recursive: true, encoding: 'utf8' })
    .filter((name) => /\d [^\\/]*\.(?:docx|md)$/.test(name))
    .sort()
    .map((name) => join(folder, name));

/**
 * Drops white space, backslashes, pipes and the dashes of a table rule, so "| 姓名 | 电话 |" becomes
 * "姓名电话" and "| --- | --- |" becomes nothing. Marks such as # and ** stay and have to agree on
 * both sides.
 */
const withoutMarkup = (markdown: string) => markdown.replace(/[\s\\|]|---/g, '');
const shownMarkdown = async () =>
  withoutMarkup(await app.page.$eval('[role=document]', (element) => (element as HTMLElement).innerText));

/**
 * Expects a document under review. It returns only once a mask is in the page, so that a reading
 * of the preview does not come too early.
 */
async function previews(mode: string): Promise<void> {
  await user.presses('脱敏设置并预览');
  await user.presses(mode);
  await app.page.waitForSelector('.preview-mask');
}

/**
 * Expects an open preview and leaves it, so whatever a test wants to read from the preview has to
 * be read before this call.
 */
async function exportsTo(path: string): Promise<void> {
  await user.presses('返回审查');
  await user.asksForExport({ leavesReadable: true });
  // The path has to be ready before the next press, which brings up the dialog that asks for it.
  app.dialogs.answer([path]);
  await user.presses('确认导出');
  await user.sees('推荐保存审查文件');
  expect(await user.screenText()).not.toMatch(/未能|可能也被脱敏/);
  await user.presses('不保存');
  await user.noLongerSees('保存进度');
}

/**
 * Leaves the lease with one readable place each of 嵇明月, 安然 and 授权代表, with the company readable
 * everywhere, and with two more terms masked. The expectations of the test below follow from these
 * steps.
 */
async function correctsLease(): Promise<void> {
  await user.reviews(LEASE);
  // One in a table, and the second of two in one paragraph.
  await user.deletesMark('嵇明月', 0);
  await user.deletesMark('安然', 1);
  // The company goes through the bulk deletion of the context menu, not mark by mark, so no mark
  // of it may remain afterwards.
  await user.clicksText('上海贝壳鲸网络科技有限公司', 0, 'right');
  await user.presses('批量删除');
  await user.presses('确认删除');
  await user.seesMarks('上海贝壳鲸网络科技有限公司', 0);
  // Added as a text and then taken back at its second place, which must leave the other places
  // masked.
  await user.addsText('授权代表');
  await user.deletesMark('授权代表', 1);
  // It stands only in a table.
  await user.selects('收件人');
  await user.presses('此处添加');
  // It stands twice more in the text.
  await user.selects('租赁期限');
  await user.presses('此处添加');
}

test.each(['半 * 号脱敏', '全 * 号脱敏', '混合脱敏'])(
  'a corrected Word file with tables and a note: %s',
  async (mode) => {
    const output = join(await temporaryFolder(), '合同.docx');
    await correctsLease();
    // One of the modes also removes headers and footers, which puts the filter in shownParagraphs
    // to use; the exported file must lack them as well.
    if (mode === '全 * 号脱敏') {
      await user.presses('元素删除');
      await user.presses('页眉页脚');
      await app.page.keyboard.press('Escape');
    }
    await previews(mode);
    const shown = await shownParagraphs();
    await exportsTo(output);

    expect(wordParagraphs(output)).toEqual(shown);
    const text = shown.join('\n');
    // The characters after a name tell which of its places stayed readable: "安然变更" is 安然 with the
    // two that follow. The matches are sorted because the paragraphs are in sorted order, not in
    // that of the document.
    expect(text.match(/嵇明月|安然.{0,2}|授权代表.{0,3}/g)?.sort()).toEqual([
      '安然变更',
      '嵇明月',
      '授权代表（签字',
    ]);
    expect(text).toContain('上海贝壳鲸网络科技有限公司');
    expect(text).not.toMatch(/收件人|租赁期限|司徒浩然|13588123456/);
  },
);

test('a Word file with text boxes leaves with an edited pseudonym, and comes back', async () => {
  const folder = await temporaryFolder();
  const [output, restored] = [join(folder, '起诉状_已脱敏.docx'), join(folder, '回填.docx')];
  await user.reviews(COMPLAINT);
  await user.deletesMark('韦江南', 0);
  await user.addsText('签收人');
  await previews('假名脱敏');
  // The line break at the end is typed along with the pseudonym and confirms the entry.
  await user.fills('欧阳建国的假名', '【借款人】\n');
  // The preview takes up the new pseudonym with a delay, so the reading that the file is compared
  // with has to wait for it.
  await expect.poll(shownParagraphs).toContainEqual(expect.stringContaining('被告：【借款人】'));
  const shown = await shownParagraphs();
  await exportsTo(output);
  expect(wordParagraphs(output)).toEqual(shown);
  // wordParagraphs drops repeated paragraphs, so it cannot tell how often a name occurs. The
  // printed text can: of the four terms only the one place whose mark was deleted may remain.
  const printed = (await printDocx(readFileSync(output))).text;
  expect(printed.match(/韦江南|欧阳建国|覃玉梅|签收人/g)).toEqual(['韦江南']);

  await user.restores([output], restored, { password: PASSWORD });
  expect(wordParagraphs(restored)).toEqual(wordParagraphs(COMPLAINT));
});

test.each(['半 * 号脱敏', '全 * 号脱敏', '混合脱敏', '假名脱敏'])(
  'a corrected Markdown file: %s',
  async (mode) => {
    const folder = await temporaryFolder();
    const [source, output, restored] = ['记录.md', '记录_已脱敏.md', '回填.md'].map((name) =>
      join(folder, name),
    );
    writeFileSync(source, NOTES);
    await user.reviews(source);
    // Index 1 is the second of three places, the one followed by 称. That is why "王丽华称" is the only
    // match expected in the written file.
    await user.deletesMark('王丽华', 1);
    await user.addsText('厂房改造');
    await user.selects('二期工程');
    await user.presses('此处添加');
    await previews(mode);
    const shown = await shownMarkdown();
    await exportsTo(output);

    const written = readFileSync(output, 'utf8');
    expect(withoutMarkup(written)).toBe(shown);
    expect(written.match(/王丽华.|李小明|厂房改造|二期工程|13712345678/g)).toEqual(['王丽华称']);
    // The way back is tested for the pseudonym mode alone; the other three modes end here.
    if (mode !== '假名脱敏') return;
    await user.restores([output], restored, { password: PASSWORD });
    // The marks of an emphasis went with its text.
    expect(readFileSync(restored, 'utf8')).toBe(NOTES.replaceAll('**', ''));
  },
);

test('two names that were merged leave as one pseudonym', async () => {
  const folder = await temporaryFolder();
  const [source, output] = ['记录.md', '合并.md'].map((name) => join(folder, name));
  writeFileSync(source, NOTES);
  await user.reviews(source);
  await previews('假名脱敏');
  await user.presses('合并实体');
  await user.presses('王丽华');
  await user.presses('李小明');
  // The same words stand on the button pressed at the start of the merge, so the search is limited
  // to the footer of the panel.
  await app.page.locator('.rules-panel footer ::-p-text(合并实体)').click();
  await user.fills('输入新假名', '【当事人】');
  await user.presses('确认合并');
  // Splitting at the pseudonym gives one piece more than it has occurrences. Three places of 王丽华
  // and two of 李小明 make the five.
  await expect.poll(async () => (await shownMarkdown()).split('【当事人】').length - 1).toBe(5);
  const shown = await shownMarkdown();
  await user.asksForExport();
  app.dialogs.answer([output]);
  await user.presses('确认导出');
  await user.presses('不保存');
  await user.noLongerSees('脱敏导出');
  expect(withoutMarkup(readFileSync(output, 'utf8'))).toBe(shown);
});

test('a document that is changed after its export gives nobody the pseudonym of another', async () => {
  const folder = await temporaryFolder();
  const source = join(folder, '笔录.md');
  writeFileSync(source, '李雨晴到场。\n\n原告王丽华诉称，李大山未付款，李小明在场。原告请求付款。\n');
  // Unlike exportsTo, this leaves the offer to save the review file on the screen, and the caller
  // has to deal with it. The trim removes the line break at the end of the source.
  async function exportsAs(name: string): Promise<string> {
    await user.asksForExport();
    app.dialogs.answer([join(folder, name)]);
    await user.presses('确认导出');
    await user.sees('推荐保存审查文件');
    return readFileSync(join(folder, name), 'utf8').trim();
  }
  await user.reviews(source);
  await user.deletesMark('李雨晴');
  await previews('假名脱敏');
  // It would come back as her name wherever it stands.
  await user.fills('王丽华的假名', '原告\n');
  await expect.poll(shownMarkdown).toContain('【原告】');
  // The plain word 原告 stands twice beside the name and must stay without brackets, so that a
  // restore can tell it from the pseudonym 【原告】.
  const rest = '原告【原告】诉称，【李某1】未付款，【李某2】在场。原告请求付款。';
  expect(await exportsAs('一.md')).toBe(`李雨晴到场。\n\n${rest}`);

  // Two steps back with the same button: the first closes the offer to save, the second leaves the
  // preview. Waiting in between keeps the second press from landing on the first view.
  await user.presses('返回审查');
  await user.noLongerSees('推荐保存审查文件');
  await user.presses('返回审查');
  await user.addsText('李雨晴');
  await user.presses('脱敏设置并预览');
  // 李雨晴 stands first in the text but was added last, so she gets number 3. Renumbering by position
  // would give her 【李某1】, which already means 李大山 in the first export.
  expect(await exportsAs('二.md')).toBe(`【李某3】到场。\n\n${rest}`);
  await user.presses('不保存');
  await user.noLongerSees('脱敏导出');
});

test('in a batch a document that was never opened leaves like its twin that was, and comes back', async () => {
  const [sources, outputs, restored] = await Promise.all([1, 2, 3].map(temporaryFolder));
  // Documents 1 and 2 are the same lease, 3 and 4 the same notes. Only 1 and 3 are opened, so 2
  // and 4 show what an export does without a preview.
  copyFileSync(LEASE, join(sources, '1 合同.docx'));
  copyFileSync(LEASE, join(sources, '2 合同.docx'));
  writeFileSync(join(sources, '3 记录.md'), NOTES);
  writeFileSync(join(sources, '4 记录.md'), NOTES);
  await dropOnPage(app.page, sources);
  await user.reviewsBatch();
  // Detection runs on after the review has opened; none of the four may still be waiting or in
  // work when the preview is read.
  await expect.poll(user.screenText).not.toMatch(/识别中|等待/);
  await user.presses('1 合同');
  await user.seesMarks('柴静宜', 1);
  await previews('假名脱敏');
  const shownWord = await shownParagraphs();
  await user.presses('3 记录');
  await user.sees('会见记录');
  // The panel may still be open from the Word file, and then the button is not needed.
  if (!(await app.page.$('.rules-panel'))) await user.presses('脱敏设置并预览');
  await user.presses('假名脱敏');
  const shownNotes = await shownMarkdown();

  await user.presses('导出');
  for (const group of [0, 1]) await user.choosesPseudonyms(group);
  app.dialogs.answer([outputs]);
  await user.presses('导出这 4 份');
  await user.presses('不保存');
  await user.noLongerSees('文档列表');

  const files = filesIn(outputs);
  const [words, notes] = [files.slice(0, 2), files.slice(2)];
  expect(words.map(wordParagraphs)).toEqual([shownWord, shownWord]);
  expect(notes.map((path) => withoutMarkup(readFileSync(path, 'utf8')))).toEqual([shownNotes, shownNotes]);

  // The second lease is the one that was never opened.
  await user.restores([words[1]], join(restored, '合同.docx'), { password: PASSWORD });
  // An address over two paragraphs comes back in the first of them.
  const [first, second] = ['上海市浦东新区张江路665号', '德宏大厦3层'];
  // The expected text is that of the lease with the second address paragraph dropped and its text
  // put behind the first: "上海市浦东新区张江路665号德宏大厦3层".
  expect(wordParagraphs(join(restored, '合同.docx'))).toEqual(
    wordParagraphs(LEASE).flatMap((text) => (text === second ? [] : text.replace(first, first + second))),
  );
});

test('several returned documents are restored with the table of their project', async () => {
  const [returned, restored] = await Promise.all([1, 2].map(temporaryFolder));
  const match = { type: 'name_cn', original: '王丽华', masked: '【原告】', confidence: 1 };
  // Stores the table directly through the bridge, so the restore has no export in this test to
  // draw on. The matches go in as an argument because the function runs in the page and cannot see
  // the variables of the test.
  await app.page.evaluate(
    (matches) => window.pelno!.pseudonym.saveMapping({ matches, tableName: '蓝鲸案', scope: 'project' }),
    [{ ...match, position: { start: 0, end: 3 }, meta: { pseudonym: true } }],
  );
  const paths = ['1 摘要.md', '2 意见.md'].map((name) => join(returned, name));
  for (const [index, path] of paths.entries()) writeFileSync(path, `【原告】的第${index}份\n`);
  await user.restores(paths, restored, { password: PASSWORD, table: '假名表名称' });
  expect(filesIn(restored).map((path) => readFileSync(path, 'utf8'))).toEqual([
    '王丽华的第0份\n',
    '王丽华的第1份\n',
  ]);
});
