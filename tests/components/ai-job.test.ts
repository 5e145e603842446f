import { expect, test } from 'vitest';
import { SYSTEM_PROFILE } from '#main/shell/profiles/system-profile.ts';
import { mount } from '../helpers/mount.ts';
import { profilesBackEnd } from '../helpers/profiles-back-end.ts';

const DIALOG = 'workbench/ai-job/AuthorisationDialog.vue';

const job = {
  callerDisplayName: '千问办公',
  sourceRequest: { paths: Array.from({ length: 100 }, (_, index) => `/${index}/${'案'.repeat(300)}.docx`) },
  redactionOptions: { executionMode: 'human_review' },
  namedSettings: { profiles: ['涉外'], ruleSets: ['甲案', '乙案'] },
  requestedOutputDirectories: { sanitizedOutputDir: `/脱敏/${'x'.repeat(300)}`, restoredOutputDir: '/还原' },
};

test('the question for a yes shows all that it is about, and no stray key or click answers it', async () => {
  const dialog = await mount(DIALOG, { props: { job, error: '本地授权失败' }, isShown: false });
  const { page } = dialog;
  // Somebody was about to press what stood here a moment ago.
  await page.evaluate(() => {
    const press = () => document.querySelector<HTMLButtonElement>('footer button:last-child')?.click();
    new MutationObserver(press).observe(document.body, { childList: true, subtree: true });
  });
  await dialog.show();
  for (const key of ['Enter', 'Space', 'Escape'] as const) await page.keyboard.press(key);
  await page.mouse.click(5, 5);
  expect([await dialog.emitted('authorise'), await dialog.emitted('reject')]).toEqual([[], []]);

  await page.waitForSelector('::-p-text(AI 指定按脱敏方案“涉外”、黑白名单“甲案”、黑白名单“乙案”处理。)');
  const layout = await page.$eval('[role="dialog"]', (panel) => {
    const list = panel.querySelector('ul')!;
    const { bottom } = panel.getBoundingClientRect();
    return {
      overflows: [panel, list].map((box) => box.scrollWidth > box.clientWidth),
      listScrolls: list.scrollHeight > list.clientHeight,
      isWhole: panel.scrollHeight <= panel.clientHeight && bottom <= innerHeight,
    };
  });
  expect(layout).toEqual({ overflows: [false, false], listScrolls: true, isWhole: true });

  const consequence = '（能读取该目录的人和 AI 都能看到真实姓名）';
  await page.locator(`::-p-aria(本轮还原目录改为 /还原${consequence})`).click();
  expect(await dialog.emitted('update:allowRestoredOutput')).toEqual([[true]]);
  expect(await dialog.emitted('update:allowSanitizedOutput')).toEqual([]);
  await page.locator('::-p-aria(允许本次协作)').click();
  expect(await dialog.emitted('authorise')).toHaveLength(1);

  await dialog.setProps({ busy: true });
  expect(await page.$$('footer button:enabled')).toHaveLength(0);
});

test('before an automatic run the question names what the user’s own profile leaves readable', async () => {
  const unsought = ['id_card', 'address', 'phone', 'email', 'bank_card'];
  const profile = {
    ...{ ...SYSTEM_PROFILE, id: 'own', name: '日常', orgExemption: { financial: true } },
    enabledEntityTypeIds: SYSTEM_PROFILE.enabledEntityTypeIds.filter((type) => !unsought.includes(type)),
  };
  const automatic = { ...job, redactionOptions: { executionMode: 'automatic' } };
  const { page, setProps } = await mount(DIALOG, {
    props: { job: automatic },
    answers: profilesBackEnd([profile as never], 'own') as never,
  });
  const said =
    '脱敏方案：日常（金融机构保留原文）；识别范围：已选 16 类，不含地址、身份证号、手机号/座机、银行卡/账号、邮箱。不含的类别和保留原文的内容，会以原文交给 AI。';
  await page.waitForSelector(`::-p-text(${said})`);
  await setProps({ job });
  expect(await page.$('::-p-text(脱敏方案：日常)')).toBeNull();
});

test('the question names how the documents are masked', async () => {
  const { page, setProps } = await mount(DIALOG, { props: { job } });
  for (const [executionMode, askedMasks, said] of [
    ['automatic', ['pseudonym'], '交付假名化稿。'],
    ['automatic', ['default_mask'], '交付脱敏稿（全 * 号脱敏）。'],
    ['human_review', ['purple_overlay'], '交付脱敏稿（半 * 号脱敏）。'],
    ['human_review', ['pseudonym', 'full_star'], '交付脱敏稿（假名脱敏、全 * 号脱敏）。'],
  ]) {
    await setProps({ job: { ...job, redactionOptions: { executionMode }, askedMasks } });
    await page.waitForSelector(`::-p-text(${said})`);
  }
  const scan = { ...job, sourceRequest: { paths: ['/扫描.pdf', '/照片.png'] } };
  await setProps({ job: { ...scan, askedMasks: ['purple_overlay'] } });
  await page.waitForSelector('::-p-text(交付脱敏稿（仅遮罩脱敏）。)');
  const ofProfile = { executionMode: 'automatic', taskMode: 'ai_process', useProfileModeDefault: true };
  await setProps({ job: { ...job, redactionOptions: ofProfile, askedMasks: ['pseudonym'] } });
  await page.waitForSelector('::-p-text(交付脱敏稿（按方案设置，半 * 号改为全 * 号）。)');
});

test('the question about a restore promises the assistant nothing', async () => {
  const restore = { callerDisplayName: '千问办公', workflow: 'standalone_restore' };
  const { page } = await mount(DIALOG, { props: { job: restore } });
  const text = await page.$eval('[role="dialog"]', (panel) => panel.textContent);
  expect(text).toContain('还原你随后选择的文档中的假名');
  expect(text).not.toMatch(/向 AI 交付|自动脱敏/);
});

test('the list of tasks says how each can be gone on with, and follows the back end', async () => {
  const task = (jobId: string, more: object) => ({ ...job, jobId, message: '', ...more }) as never;
  let tasks: never[] = [];
  const panel = await mount('workbench/ai-job/AiCollabTasksPanel.vue', {
    answers: { 'ai-collab:list-pending': () => tasks },
  });
  const { page } = panel;
  await page.locator('summary').click();
  await page.waitForSelector('::-p-text(暂无可继续的协作任务)');
  const restorable = { validation: { valid: true }, sanitizedArtifact: { restorable: true } };
  tasks = [
    task('mvj_1', { status: 'failed' }),
    task('mvj_2', { status: 'completed', ...restorable }),
    task('mvj_3', { status: 'completed' }),
  ];
  await panel.send('ai-collab:open-job', tasks[0]);
  await page.waitForSelector('li');
  expect(await page.$$eval('li button', (all) => all.map(({ textContent }) => textContent))).toEqual([
    '重新接入失败文件',
    '还原已保存的审查稿',
    '打开任务',
  ]);
  await page.locator('li button').click();
  expect(await panel.emitted('openTask')).toEqual([[tasks[0]]]);
});
