// From a file on the disk to its findings on the screen, with mouse and keyboard.
import { mkdirSync, mkdtempSync, realpathSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import officeCrypto from 'officecrypto-tool';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { startTestApp, type TestApp } from './app.ts';
import { makeDocx } from './helpers/documents/docx-fixtures.ts';
import { makeDocxWithTextPicture } from './helpers/documents/word-pictures.ts';
import { dropOnPage } from './helpers/page-calls.ts';
import { userOf } from './helpers/user.ts';

let app: TestApp;
let folder: string;

beforeEach(async () => {
  // The temporary folder can be a symbolic link, as on macOS; the resolved path is the one that
  // the system reports for the files in it.
  folder = realpathSync(mkdtempSync(join(tmpdir(), 'tavrin-intake-')));
  app = await startTestApp();
  await sees('选择处理任务');
});

afterEach(async () => {
  // The application may not have started, hence the question mark. It stops before its files are
  // removed, and the retries cover files that are released late.
  await app?.stop();
  rmSync(folder, { recursive: true, force: true, maxRetries: 10 });
});

/**
 * Creates the folders in the name as well, so '案件/证据/4 记录.md' needs no preparation.
 */
function file(name: string, content: string | Uint8Array): string {
  const path = join(folder, name);
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, content);
  return path;
}

const sees = (text: string) => userOf(app).sees(text);
const click = (text: string, count = 1) => app.page.locator(`button::-p-text(${text})`).click({ count });

test('a locked Word file is dropped, opened with its password, and the text in its picture is found', async () => {
  const docx = makeDocxWithTextPicture('原告：张建国，电话13912345678。', ['联系电话：13812345678']);
  await dropOnPage(app.page, file('借款合同.docx', officeCrypto.encrypt(docx, { password: 'open' })));
  await sees('开始审查');
  // A double click, as an impatient user makes: the second click must not disturb the start.
  await click('开始审查', 2);
  const { keyboard } = app.page;
  await sees('输入文档打开密码');
  // Goes to whatever has the focus, so the dialog must have taken it by itself.
  await keyboard.type('wrong\n');
  await app.page.waitForSelector('[role=dialog] [role=alert]');
  // Typed only after the alert, when the first attempt has been judged. Nothing is clicked or
  // cleared in between: the field must have kept the focus and must not add this to the wrong
  // password.
  await keyboard.type('open\n');
  await sees('智能识别该文档为 合同与协议');
  await keyboard.press('Enter');
  await sees('检测到 1 张图片');
  await app.page.locator('[role=dialog] button::-p-text(尝试识别)').click();
  // The number in the picture differs from the one in the body, so it counts as a finding of its
  // own.
  await sees('已补充 1 条');
});

test('bad files are named, and the good ones of a folder are reviewed', async () => {
  await click('文档脱敏');
  await sees('点击“+”');
  app.dialogs.answer([file('扫描件.tiff', 'II')]);
  await app.page.locator('[aria-label=导入一个或多个文档]').click();
  await sees('扫描件.tiff使用了当前暂不支持的格式（.tiff）。');
  await app.page.keyboard.press('Escape');

  // One document with a comment, one that only pretends to be a Word file, an empty one, and one
  // in a subfolder.
  file(
    '案件/1 起诉状.docx',
    makeDocx({ body: ['原告：张建国，电话13812345678。'], comments: [{ author: '甲', text: '核对' }] }),
  );
  file('案件/2 损坏.docx', 'not a document');
  file('案件/3 空白.md', '');
  file('案件/证据/4 记录.md', '证人李小明，电话13912345678。');
  await dropOnPage(app.page, join(folder, '案件'));
  await sees('确认导入文件夹');
  await click('进入批量审查');
  await sees('3 空白.md：文件内容为空');
  await click('开始审查');
  await sees('序号');
  // The empty file was already named at the import; the broken one shows its error only once the
  // batch is being read, hence the polling.
  await expect.poll(() => app.page.$$eval('tbody .error', (lines) => lines.length)).toBe(1);
  await click('进入审查');
  await sees('检测到批注内容');
  await click('知道了');
  await sees('张建国');

  // The drop is meant for the page, so the dialog before it has to be gone.
  await app.page.waitForSelector('[aria-modal=true]', { hidden: true });
  await dropOnPage(app.page, file('5 补充.md', '证人王丽华到场。'));
  await sees('5 补充.md');
  await click('进入审查');
  // Three documents of the folder and the one dropped later; the empty file is not counted.
  await sees('4 份');
});
