/*
 * Mounts RestorePanel.vue in a browser page and plays the back end for it, to check how the panel
 * carries a returned document through its restore. A test opens the panel with or without a job,
 * scripts answers by channel, drives the page through its visible text, and then compares the
 * requests that reached a channel with the events the panel emitted. The fixtures share numbers
 * and paths, so roundOf, success and RESTORED must change together. A pending round starts by
 * itself, while a failed, standalone or hand-picked restore waits for clicks.
 */
import type { Page } from 'puppeteer-core';
import { expect, test } from 'vitest';
import type { HasPasswordAnswer } from '#bridge/contract/auth.ts';
import type { RestoreAnswer, RestoreSuccess } from '#bridge/contract/pseudonym.ts';
import type { AiCollabJobView } from '#shared/aicollab/job-view.ts';
import type { ListedPseudonymTable, RestoreCandidate } from '#shared/pseudonym-table.ts';
import { type Answers, mount } from '../helpers/mount.ts';

const click = (page: Page, text: string) => page.locator(`button::-p-text("${text}")`).click();
const shows = (page: Page, text: string) => page.waitForSelector(`::-p-text("${text}")`);

const FROZEN = `/内部/mvr_0002_${'a'.repeat(64)}`;
const ROUND = { jobId: 'mvj_1', roundId: 'mvr_0002' };
/**
 * Follows from success: its total_replacements of 7 becomes the replacementCount, and its empty
 * residual_tokens become a count of 0.
 */
const RESTORED = { ...ROUND, replacementCount: 7, residualTokenCount: 0 };
const tableOf = (filePath: string, tsForSort: number, sourceFile: string) =>
  ({
    ...{ filePath, displayName: filePath, tsForSort, sourceFiles: [sourceFile], scope: 'single' },
  }) as ListedPseudonymTable;

const candidate = (filePath: string, knownTokens: number, ...names: string[]) =>
  ({ ...tableOf(filePath, 1, '起诉状.md'), names, knownTokens }) as RestoreCandidate;
/**
 * The match is the older of the two tables that opens lists (tsForSort 5 against 9), so a panel
 * that simply took the newest would fail the mappingPath check of the standalone restore.
 */
const FOUND = {
  ...{ success: true as const, tokenCount: 2, matchedPath: '/合同表' },
  tables: [candidate('/合同表', 2, '王建国'), candidate('/最新', 0, '李小明')],
};

/** A round whose returned document waits for its restore. */
function roundOf(extension = 'docx', changes: Partial<AiCollabJobView> = {}): AiCollabJobView {
  // The name has a dot inside and the folder ends in a slash. The expected result is
  // /还原/审查稿.第二版_已回填.docx: only the last dot begins the extension, and the slash is not doubled.
  const pendingRestore = {
    ...{ roundId: ROUND.roundId, suggestedName: `审查稿.第二版.${extension}`, restoredOutputDir: '/还原/' },
    ...{ inputPath: `${FROZEN}.${extension}`, inputPaths: [`${FROZEN}.${extension}`], mappingPath: '/绑定' },
  };
  // The changes come last and override whole fields. A new pendingRestore replaces the old one
  // without merging, so callers spread the old one into it first.
  return {
    ...{ jobId: ROUND.jobId, workflow: 'secure_review', status: 'restoring', pendingRestore },
    ...changes,
  } as AiCollabJobView;
}

/**
 * The explicit undefined matters: laid over roundOf, it wipes out the pendingRestore set there.
 * Leaving the key out would keep the round's input, folder and table on the job.
 */
const STANDALONE = {
  ...{ pendingRestore: undefined, workflow: 'standalone_restore', status: 'waiting_for_restore_approval' },
  ...{ restoredOutputDir: 'D:\\还原', sourceRequest: { paths: ['D:\\回件\\合同_修改.docx'] } },
} as unknown as Partial<AiCollabJobView>;

/**
 * A function, so that every answer has objects of its own. One test writes content_removed into
 * the stats, and a shared constant would carry that into later tests.
 */
const success = () =>
  ({
    success: true,
    outputPath: '',
    stats: { total_replacements: 7, restore_fallbacks: [] as object[], residual_tokens: [] as string[] },
  }) as RestoreAnswer;

/**
 * The answers of a test are spread last and replace the defaults channel by channel. The token is
 * a counter, so no two requests get the same one from the default.
 */
async function opens(aiCollabJob?: AiCollabJobView, answers: Answers = {}) {
  let tokens = 0;
  return mount('project/restore/RestorePanel.vue', {
    props: { aiCollabJob },
    answers: {
      'auth:restore-session-token': () => ({ success: true, authToken: `${++tokens}` }),
      'pseudonym:list-mappings': () => ({
        success: true,
        records: [tableOf('/最新', 9, '别的.docx'), tableOf('/合同表', 5, '合同.docx')],
      }),
      'pseudonym:inspect-restore-mapping': () => ({
        ...{ success: true, ambiguities: [], irreversibleAmountCount: 0, authToken: 'spare' },
      }),
      'pseudonym:find-restore-tables': () => FOUND,
      'pseudonym:restore-docx': success,
      ...answers,
    },
  });
}

// The third entry of a row has two uses: it is merged into the job as changes, and its mere
// presence makes the test expect isReport in the request. Rows without it pass undefined, which
// roundOf turns into its empty default.
test.each([
  ['docx', 'pseudonym:restore-docx'],
  ['md', 'pseudonym:restore-markdown'],
  ['csv', 'pseudonym:restore-excel'],
  // A report may name anybody in the batch, also one on a single document.
  ['md', 'pseudonym:restore-markdown', { scope: 'batch' }],
  [
    'md',
    'pseudonym:restore-markdown',
    { pendingRestore: { ...roundOf('md').pendingRestore!, isReport: true } },
  ],
] as const)(
  'a returned %s is restored unasked, with the table and into the folder of its job',
  async (extension, channel, report?) => {
    // The spreadsheet channel answers with a list of results even for one file, so the panel has
    // to take the 7 from inside that list.
    const { calls, emitted } = await opens(roundOf(extension, report), {
      'pseudonym:restore-markdown': success,
      'pseudonym:restore-excel': () => ({ results: [success()] }) as never,
    });
    await expect.poll(() => emitted('restored')).toEqual([[RESTORED]]);
    const request = {
      ...{ inputPath: `${FROZEN}.${extension}`, outputPath: `/还原/审查稿.第二版_已回填.${extension}` },
      ...{ mappingPath: '/绑定', preserveExistingOutput: true },
      ...(report && { isReport: true }),
    };
    expect(calls(channel)).toEqual([[{ ...request, authToken: expect.any(String) }]]);
  },
);

test('a file whose completion could not be saved is only confirmed again', async () => {
  const { page, calls, emitted, setProps } = await opens(roundOf());
  await shows(page, '回填完成');
  await setProps({ completionError: '确认未保存' });
  await shows(page, '文件已生成，等待确认');
  // Comparing the whole list proves that nothing else is offered beside the confirmation, above
  // all no second restore of a file that already exists.
  expect(await page.$$eval('.buttons button', (all) => all.map((button) => button.textContent))).toEqual([
    '重试完成确认',
  ]);
  await click(page, '重试完成确认');
  await expect.poll(() => emitted('restored')).toEqual([[RESTORED], [RESTORED]]);
  expect(calls('pseudonym:restore-docx')).toHaveLength(1);
});

test('after a start with an open confirmation the back end still knows the count, and no table is read', async () => {
  const job = roundOf('docx', { status: 'restore_failed', restoreConfirmationPending: true });
  // The iterator hands out one outcome per call: the first confirmation is refused with this
  // message, the second gets null and succeeds.
  const answers = ['任务记录正忙', null].values();
  const { page, calls, emitted } = await opens(job, {
    'ai-collab:retry-confirmation': () => {
      const error = answers.next().value;
      if (error) return { success: false, error };
      // This panel has restored nothing itself, so the 7 has to come from completion. No residual
      // count is given there, and RESTORED expects it as 0.
      return { success: true, job: { ...job, completion: { replacementCount: 7 } } as AiCollabJobView };
    },
  });
  await click(page, '重试完成确认');
  await shows(page, '任务记录正忙');
  await click(page, '重试完成确认');
  await expect.poll(() => emitted('restored')).toEqual([[RESTORED]]);
  expect(calls('ai-collab:retry-confirmation')).toEqual([[ROUND], [ROUND]]);
  expect(calls('pseudonym:list-mappings')).toEqual([]);
});

test('a failed round waits for the user, who may give it another folder first', async () => {
  const job = roundOf('docx', { status: 'restore_failed' });
  const outcomes = [
    { success: false, error: 'EACCES: permission denied', error_type: 'EACCES' },
    success(),
  ].values();
  const { page, calls, emitted, setProps } = await opens(job, {
    'pseudonym:restore-docx': () => outcomes.next().value as RestoreAnswer,
    'ai-collab:retry-restore': () => ({ success: true, job }),
    'ai-collab:change-restore-directory': () => ({ success: true, job }),
  });
  await shows(page, '本轮还原尚未确认');
  // The text awaited above shows that the panel has settled. Without that wait an empty list could
  // just mean that the panel had not got this far yet.
  expect(calls('pseudonym:restore-docx')).toEqual([]);
  await click(page, '返回重试');
  await shows(page, '还原文件未能保存');
  expect(await emitted('failed')).toEqual([[ROUND]]);

  await click(page, '重新选择还原目录');
  await shows(page, '本次还原目录已更新');
  // The answer to the change of directory still carries the old job. The new folder reaches the
  // panel through its prop, and the next retry has to read it from there.
  const pendingRestore = { ...job.pendingRestore!, restoredOutputDir: '/别处' };
  await setProps({ aiCollabJob: { ...job, pendingRestore } });
  await click(page, '返回重试');
  await expect.poll(() => emitted('restored')).toEqual([[RESTORED]]);
  // Other fields are ignored here, but the length is not: exactly two attempts, with the same file
  // name, first in the old folder and then in /别处.
  expect(calls('pseudonym:restore-docx')).toMatchObject([
    [{ outputPath: '/还原/审查稿.第二版_已回填.docx' }],
    [{ outputPath: '/别处/审查稿.第二版_已回填.docx' }],
  ]);
});

test('a failed round begins anew when the assistant asks again, but not beside a retry or after a success', async () => {
  const failed = roundOf('docx', { status: 'restore_failed' });
  const outcomes = [{ success: false, error: '磁盘已满' }, success()].values();
  // The prop turns to restoring while the retry is still unanswered, which gives the panel two
  // reasons to start. If both counted, the second outcome would be used up at once and the failure
  // would not stand alone.
  const { page, calls, emitted, setProps } = await opens(failed, {
    'pseudonym:restore-docx': () => outcomes.next().value as RestoreAnswer,
    'ai-collab:retry-restore': async () => {
      // The page hears of the job before it has its answer.
      await setProps({ aiCollabJob: roundOf() });
      return { success: true, job: roundOf() };
    },
  });
  await shows(page, '本轮还原尚未确认');
  await click(page, '返回重试');
  await expect.poll(() => emitted('failed')).toEqual([[ROUND]]);
  expect(calls('pseudonym:restore-docx')).toHaveLength(1);

  // In the first pass the change from failed to restoring starts a restore, which takes the second
  // outcome and succeeds. In the second pass the same change must start nothing, so the total
  // stays at 2: one from the retry, one from here.
  for (const _ of ['again', 'after the success']) {
    await setProps({ aiCollabJob: failed });
    await setProps({ aiCollabJob: roundOf() });
    await expect.poll(() => emitted('restored')).toEqual([[RESTORED]]);
  }
  expect(calls('pseudonym:restore-docx')).toHaveLength(2);
});

test('a round without its table fails, and no other table takes its place', async () => {
  // The default answers still list two tables and name a match, so a substitute would be within
  // reach. Taking it could fill in names that belong to another document.
  const { page, calls, emitted } = await opens(
    roundOf('docx', { pendingRestore: { ...roundOf().pendingRestore!, mappingPath: undefined } }),
  );
  await shows(page, '对应假名表未绑定');
  expect(await emitted('failed')).toEqual([[ROUND]]);
  expect(calls('pseudonym:inspect-restore-mapping')).toEqual([]);
});

test('a round goes on by itself once the password is given', async () => {
  // Ties two channels together: token requests are refused until the password has been verified,
  // and then the repeated request succeeds.
  let isProven = false;
  const { page, emitted } = await opens(roundOf(), {
    'auth:restore-session-token': () =>
      isProven ? { success: true, authToken: 'x' } : { success: false, error_type: 'AUTH_REQUIRED' },
    'auth:has-password': () => ({ hasPassword: true }) as HasPasswordAnswer,
    'auth:verify-password': () => {
      isProven = true;
      return { success: true, authToken: 'y' };
    },
  });
  await page.waitForSelector('[name="current"]:focus');
  await page.keyboard.type('password\n');
  await expect.poll(() => emitted('restored')).toEqual([[RESTORED]]);
  expect(await emitted('failed')).toEqual([]);
});

test('the table of a standalone restore is proposed, and the user starts', async () => {
  const { page, calls, emitted } = await opens(roundOf('docx', STANDALONE));
  await shows(page, '已匹配');
  // A match is a proposal. Not even the inspection of the table may run before the user starts.
  expect(calls('pseudonym:inspect-restore-mapping')).toEqual([]);
  await click(page, '检查并开始回填');
  const { jobId } = ROUND;
  await expect
    .poll(() => emitted('restored'))
    .toEqual([[{ jobId, replacementCount: 7, residualTokenCount: 0 }]]);
  expect(calls('pseudonym:restore-docx')).toMatchObject([
    [{ mappingPath: '/合同表', outputPath: 'D:\\还原\\合同_修改_已回填.docx' }],
  ]);
});

test('the user is told of tables that were left out, and of what a returned document would have sent out', async () => {
  const job = roundOf('docx', STANDALONE);
  const restored = success();
  // The condition just narrows the type, as success returns the successful form. The assignment
  // changes restored in place, and the restore channel later returns that same object.
  Object.assign(restored.success ? restored.stats : {}, { content_removed: ['会自动联网的图片'] });
  const { page } = await opens(job, {
    'pseudonym:list-mappings': () => ({
      success: true,
      records: [tableOf('/合同表', 5, '合同.docx')],
      unreadableFiles: ['旧表.zir'],
    }),
    'pseudonym:restore-docx': () => restored,
  });
  await shows(page, '已跳过：旧表.zir');
  await click(page, '检查并开始回填');
  await shows(page, '已移除或停用：会自动联网的图片');
});

test('without a plain proof the user chooses, and is told what was not restored', async () => {
  // Two tables know 2 of the 3 tokens each and no matchedPath is given, so nothing may be chosen
  // in advance. The third knows 0 and stays out of sight until the user asks for other tables.
  const { page, calls } = await opens(roundOf('docx', STANDALONE), {
    'pseudonym:find-restore-tables': () => ({
      ...{ success: true, tokenCount: 3 },
      tables: [candidate('/甲', 2, '王建国'), candidate('/乙', 2, '李小明'), candidate('/丙', 0, '陈丽娟')],
    }),
    'pseudonym:restore-docx': () => {
      const answer = success() as RestoreSuccess;
      return { ...answer, stats: { ...answer.stats, residual_tokens: ['【姓名009】', '[秦某1]'] } };
    },
  });
  await shows(page, '不能确定文档属于哪份假名表');
  const start = await page.waitForSelector('::-p-text(检查并开始回填)');
  expect(await start?.evaluate((button) => button.matches(':disabled'))).toBe(true);
  const text = () => page.evaluate(() => document.body.innerText);
  expect(await text()).toMatch(/王建国[\s\S]*李小明/);
  expect(await text()).not.toContain('陈丽娟');
  await click(page, '选择其他假名表');
  await shows(page, '陈丽娟');
  await page.locator('label::-p-text(/乙)').click();
  await click(page, '检查并开始回填');
  // Both leftover tokens are counted and named, and they must keep the message of a complete
  // restore away.
  await shows(page, '还有 2 处假名未还原');
  await shows(page, '【姓名009】、[秦某1]');
  expect(await text()).not.toContain('回填完成');
  expect(calls('pseudonym:restore-docx')).toMatchObject([[{ mappingPath: '/乙' }]]);
});

/** By hand, up to the choice of a table. */
async function takes(paths: string[], answers: Answers) {
  // No job is passed, so the panel asks for files, and the given paths take the place of the
  // user's pick in the file dialog.
  const mounted = await opens(undefined, {
    'pseudonym:select-input-files': () => ({ success: true, filePaths: paths }),
    ...answers,
  });
  await click(mounted.page, '点击选择需要回填的文档');
  await click(mounted.page, '下一步');
  return mounted;
}

const project = (filePath: string) => ({ ...candidate(filePath, 2, '王建国'), scope: 'project' as const });

test.each([
  ['所选文档分属不同的假名表', { doubt: 'divided', tables: [project('/甲'), project('/乙')] }],
  // Two letters of one form, each with a table of its own.
  ['每次只选一份文档回填', { tables: [candidate('/甲', 2, '王建国'), candidate('/乙', 2, '李小明')] }],
] as const)('%s: no table can be taken, and why stands at the button', async (reason, found) => {
  // The copy of tables after the spread replaces the readonly tuple that "as const" made, because
  // the answer needs an ordinary array.
  const { page } = await takes(['/甲.docx', '/乙.docx'], {
    'pseudonym:find-restore-tables': () => ({
      success: true,
      tokenCount: 2,
      ...found,
      tables: [...found.tables],
    }),
  });
  await shows(page, reason);
  expect(await page.$eval('.buttons', (buttons) => buttons.textContent)).toContain(reason);
  expect(
    await page.$$eval('input[type=radio]:enabled, .buttons [data-variant=primary]:enabled', (all) => all),
  ).toEqual([]);
});

test('of a text that may be joined from several copies the user is told, and may choose a table', async () => {
  const { page, calls } = await takes(['/合同.docx'], {
    'pseudonym:find-restore-tables': () => ({
      ...{ success: true, tokenCount: 2, doubt: 'mixed' },
      tables: [candidate('/甲', 2, '王建国'), candidate('/乙', 2, '李小明')],
    }),
  });
  await shows(page, '由几份合并而成的，请先拆开；否则请在回填后核对');
  // Unlike the divided case, this doubt warns and leaves the choice open, but nothing may be
  // ticked beforehand.
  expect(await page.$('input[type=radio]:checked')).toBeNull();
  await page.locator('label::-p-text(/乙)').click();
  await click(page, '检查并开始回填');
  await shows(page, '回填完成');
  expect(calls('pseudonym:restore-docx')).toMatchObject([[{ mappingPath: '/乙' }]]);
});

test('the names of the batch are not offered for a text with a passage from elsewhere', async () => {
  // The match comes along with the doubt, so the table is still proposed. The difference shows at
  // the end: has_others_tokens is true as in the next test, yet the offer to restore the rest of
  // the batch must not appear.
  const { page } = await takes(['/诉状.docx'], {
    'pseudonym:find-restore-tables': () => ({ ...FOUND, doubt: 'mixed' }),
    'pseudonym:restore-docx': () => {
      const answer = success() as RestoreSuccess;
      const stats = { ...answer.stats, residual_tokens: ['【李某】'], has_others_tokens: true as const };
      return { ...answer, stats };
    },
  });
  await shows(page, '已匹配');
  await click(page, '检查并开始回填');
  await shows(page, '【李某】');
  expect(await page.evaluate(() => document.body.innerText)).not.toContain('一并还原');
});

test('what belongs to the other documents of the batch comes back with one click, beside the first file', async () => {
  // The first result leaves a token that belongs to another document, the second is complete and
  // lies under a new name.
  const answers = [
    { outputPath: '/还原/诉状.docx', residual_tokens: ['【保证人李某】'], has_others_tokens: true as const },
    { outputPath: '/还原/诉状_2.docx', residual_tokens: [] },
  ].values();
  const { page, calls } = await takes(['/诉状.docx'], {
    'pseudonym:restore-docx': () => {
      const { outputPath, ...stats } = answers.next().value!;
      const answer = success() as RestoreSuccess;
      return { ...answer, outputPath, stats: { ...answer.stats, ...stats } };
    },
  });
  await shows(page, '已匹配');
  await click(page, '检查并开始回填');
  await shows(page, '【保证人李某】');
  await click(page, '一并还原同批其他文档的内容');
  await shows(page, '已另存为《诉状_2.docx》');
  await shows(page, '回填完成');
  expect(await page.$('button::-p-text(一并还原)')).toBeNull();
  // The second run starts again from the input, not from the first result. It asks for the path
  // that the first answer returned, but with preserveExistingOutput, so the first file stays and
  // the answer names another, here 诉状_2.docx. The wider restore is requested through isReport.
  expect(calls('pseudonym:restore-docx')).toMatchObject([
    [{ inputPath: '/诉状.docx', preserveExistingOutput: false }],
    [
      {
        inputPath: '/诉状.docx',
        outputPath: '/还原/诉状.docx',
        preserveExistingOutput: true,
        isReport: true,
      },
    ],
  ]);
});
