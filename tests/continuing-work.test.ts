// What a review file brings along: to the same review another day, and to the next document of the case.
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { startTestApp, type TestApp } from './app.ts';
import { makeDocx, readDocx } from './helpers/documents/docx-fixtures.ts';
import { dropOnPage } from './helpers/page-calls.ts';
import { temporaryFolder } from './helpers/temporary-folder.ts';
import { type User, userOf } from './helpers/user.ts';

const PASSWORD = '口令 2026';
const COURT = '杭州市西湖区人民法院';
const OTHER_COURT = '宁波市中级人民法院';

let app: TestApp;
let user: User;
let folder: string;

beforeEach(async () => {
  folder = await temporaryFolder();
  app = await startTestApp();
  user = userOf(app);
});
afterEach(() => app?.stop());

function wordFile(name: string, ...body: string[]): string {
  writeFileSync(join(folder, name), makeDocx({ body }));
  return join(folder, name);
}

async function saveAndLeave(): Promise<string> {
  const saved = join(folder, '审查.qav');
  await user.savesAndLeaves(saved, PASSWORD);
  return saved;
}

const previewMarks = () => app.page.$$eval('.preview-mask', (marks) => marks.map((mark) => mark.textContent));

test('the next document takes over additions, deletions and pseudonyms', async () => {
  await user.reviews(
    wordFile(
      '起诉状.docx',
      '原告：张建国，电话13812345678。',
      '被告：李小明，电话13912345678。涉及降价方案。',
    ),
  );
  await user.deletesMark('13912345678');
  await user.addsText('降价方案');
  await user.presses('脱敏设置并预览');
  await user.presses('假名');
  await user.fills('张建国的假名', '【甲方】\n');
  await expect.poll(previewMarks).toContain('【甲方】');
  const [, phone, defendant, project] = await previewMarks();
  expect(defendant).toBe('【李某】');
  await user.presses('返回审查');
  await user.presses('脱敏设置并预览');
  await expect.poll(previewMarks).toEqual(['【甲方】', phone, defendant, project]);
  const saved = await saveAndLeave();

  await dropOnPage(
    app.page,
    wordFile(
      '答辩状.docx',
      '证人：李大海，电话13712345678。',
      '被告：李小明，电话13912345678。',
      '原告：张建国，电话13812345678。关于降价方案。',
    ),
  );
  await user.presses('脱敏高级设置');
  app.dialogs.answer([saved]);
  await user.presses('选择 QAV 文件');
  await user.sees('沿用假名表');
  await user.presses('开始审查');
  await user.presses('进入精细审查');
  await user.waitsForReview();
  await expect
    .poll(user.marks)
    .toEqual(['李大海', '13712345678', '李小明', '张建国', '13812345678', '降价方案']);
  await user.presses('脱敏设置并预览');
  // Within one matter the role stays: here 李大海 would read like the defendant.
  await expect
    .poll(async () => (await previewMarks()).slice(2))
    .toEqual(['【被告李某】', '【甲方】', phone, project]);
  expect(new Set(await previewMarks()).size).toBe(6);
});

test('opened by the system, a review leaves the same organisations readable, on screen and in the export', async () => {
  await app.page.evaluate(async () => {
    const { profiles } = window.pelno!;
    const created = await profiles.create({ name: '保留法院', description: '' });
    if (!created.success) throw new Error(created.error.message);
    const orgExemption = { judicial: true, government: false, financial: false, institution: false };
    await profiles.update({ profile: { ...created.data, orgExemption } });
    await profiles.setDefault({ id: created.data.id });
  });
  await user.reviews(
    wordFile(
      '判决书.docx',
      `本案由${COURT}审理，${COURT}已经立案。`,
      `如不服本判决，可上诉于${OTHER_COURT}。`,
    ),
  );
  await user.presses('恢复遮蔽');
  await expect.poll(user.marks).toEqual([COURT, COURT]);
  const saved = await saveAndLeave();

  // Another profile for new reviews changes nothing in this one.
  await app.page.evaluate(() => window.pelno!.profiles.setDefault({ id: 'system-default' }));
  await app.stop({ keepData: true });
  app = await startTestApp({ userData: app.userData, args: [saved] });
  user = userOf(app);
  await user.entersPassword(PASSWORD);
  await expect.poll(user.marks).toEqual([COURT, COURT]);
  const output = join(folder, '已脱敏.docx');
  await user.presses('脱敏导出');
  app.dialogs.answer([output]);
  await user.presses('确认导出');
  await user.sees('导出成功');
  const written = readDocx(readFileSync(output)).bytes('word/document.xml')!.toString();
  expect([written.includes(COURT), written.includes(OTHER_COURT)]).toEqual([false, true]);
});
