/*
 * Tests the dropdown, the password dialogs, the profile manager and the batch restore against
 * scripted back end answers. Input is mostly given by keyboard, so the order of focus is part of
 * what is tested. The results are read from the emitted events, the recorded calls or, for
 * profiles, from the store inside the page, which lives longer than the component that uses it.
 */
import type { KeyInput, Page } from 'puppeteer-core';
import { expect, test } from 'vitest';
import type { HasPasswordAnswer } from '#bridge/contract/auth.ts';
import type { ProfileSummary } from '#bridge/contract/profiles.ts';
import type { BatchRestoreAnswer } from '#bridge/contract/pseudonym.ts';
import { SYSTEM_PROFILE } from '#main/shell/profiles/system-profile.ts';
import type * as profilesStore from '#renderer/shell/profiles/profiles-store.ts';
import type { ListedPseudonymTable, RestoreCandidate } from '#shared/pseudonym-table.ts';
import { mount } from '../helpers/mount.ts';

const click = (page: Page, text: string) => page.locator(`button::-p-text("${text}")`).click();
const shows = (page: Page, text: string) => page.waitForSelector(`::-p-text("${text}")`);
/**
 * The weak key store is set in both states, so the warning can show whether or not a password
 * exists.
 */
const status = (hasPassword: boolean) => ({ hasPassword, weakSecretStorage: true }) as HasPasswordAnswer;

/**
 * Waiting for the focus also waits for the step that owns the field. Typed earlier, the keys would
 * land in the step before.
 */
async function enter(page: Page, field: string, text: string): Promise<void> {
  await page.waitForSelector(`[name="${field}"]:focus`);
  await page.keyboard.type(`${text}\n`);
}

test('a dropdown works with the keyboard alone, and Escape closes only the menu', async () => {
  const { page, emitted } = await mount('shell/dropdown/RuleDropdown.vue', {
    props: {
      modelValue: 1,
      options: [
        { value: 1, label: '甲' },
        { value: 2, label: '乙', disabled: true },
        { value: 3, label: '丙' },
      ],
    },
  });
  // A listener on the document hears Escape only if the menu lets it bubble. Then a surrounding
  // dialog would close as well, so it is reported as an error in the page.
  await page.evaluate(() =>
    document.addEventListener(
      'keydown',
      ({ key }) => key === 'Escape' && reportError(new Error('It went on.')),
    ),
  );
  // The first Enter opens the menu and Escape closes it without a choice. After the second Enter
  // the arrows pass over the disabled 2 and end on 3, which is the single value emitted.
  for (const key of ['Tab', 'Enter', 'Escape', 'Enter', 'ArrowDown', 'ArrowDown', 'Enter'] as const)
    await page.keyboard.press(key);
  expect(await emitted('update:modelValue')).toEqual([[3]]);
  // After the choice the focus must be back on the closed button, or a keyboard user would lose
  // their place.
  expect(await page.$('[aria-expanded="false"]:focus')).not.toBeNull();
});

test('a first password is confirmed, set and proved, under a warning when the key store is weak', async () => {
  const { page, emitted, calls } = await mount('shell/auth/AuthDialog.vue', {
    answers: {
      'auth:has-password': () => status(false),
      'auth:set-password': () => ({ success: true }),
      'auth:verify-password': () => ({ success: true, authToken: 'token' }),
    },
  });
  await shows(page, '系统密钥环');
  // Each fill replaces the one before, so the hint has to come, go and come again. The last
  // password, abcd, stays in the field and goes on: the hint warns but does not forbid it.
  for (const [password, isEasy] of [
    ['20240315', true],
    ['春江花月 2024', false],
    ['abcd', true],
  ] as const) {
    await page.locator('[name="next"]').fill(password);
    expect((await page.$('::-p-text(可能被逐个试出)')) !== null).toBe(isEasy);
  }
  await page.keyboard.press('Enter');
  await enter(page, 'confirmation', 'abce');
  await shows(page, '两次密码不一致');
  // Typed without clearing the field, so the dialog must have dropped the wrong abce itself. The
  // first, mismatched try must not reach the back end, as the single call below shows.
  await enter(page, 'confirmation', 'abcd');
  await expect.poll(() => emitted('success')).toEqual([['password_set', 'token']]);
  expect(calls('auth:set-password')).toEqual([['abcd']]);
});

test('whoever only needs that there is a password is not asked for it', async () => {
  const { emitted } = await mount('shell/auth/AuthDialog.vue', {
    props: { mode: 'setup' },
    answers: { 'auth:has-password': () => status(true) },
  });
  // The event comes without a token, since no password was verified and there is nothing to prove
  // in this mode.
  await expect.poll(() => emitted('success')).toEqual([['password_set', undefined]]);
});

test('a wrong password is asked again; a recovery resumes at the import and ends at the password', async () => {
  const { page, calls } = await mount('shell/auth/AuthDialog.vue', {
    answers: {
      'auth:has-password': () => status(true),
      'auth:verify-password': () => ({ success: false, code: 'KEY_HIERARCHY_AUTH_FAILED', error: '' }),
      'auth:create-recovery-request': () => ({ success: true, exported: true, request: {} as never }),
      'auth:import-recovery-file': () => ({ success: true, expiresAt: '' }),
      'auth:complete-recovery': () => ({ success: true }),
    },
  });
  await enter(page, 'current', 'wrong');
  await shows(page, '密码未通过验证');
  await click(page, '忘记密码？');
  // The import can be clicked straight after the link, without going through a new request. That
  // lets somebody return later with the file they were sent.
  await click(page, '导入恢复文件');
  await enter(page, 'next', 'fresh');
  await enter(page, 'confirmation', 'fresh');
  await shows(page, '密码已安全重置');
  // The old password is not part of the call; the imported file takes its place.
  expect(calls('auth:complete-recovery')).toEqual([[{ nextPassword: 'fresh' }]]);
});

test('no Tab after a password leads to the way for those who forgot it', async () => {
  const { page, emitted, calls } = await mount('shell/auth/ChangePasswordDialog.vue', {
    answers: {
      'auth:check-password': () => ({ success: true }),
      'auth:change-password': () => ({ success: true }),
    },
  });
  const presses = async (...keys: KeyInput[]) => {
    for (const key of keys) await page.keyboard.press(key);
  };
  await page.waitForSelector('[name=current]:focus');
  await page.keyboard.type('old1');
  // A single Tab and Enter must lead on to the new password, so the button to continue has to come
  // before the link for a forgotten one.
  await presses('Tab', 'Enter');
  await page.waitForSelector('[name=next]:focus');
  await page.keyboard.type('abc');
  // The new password was typed but not confirmed. Wherever the two Tabs end, Enter must neither
  // open the way for a forgotten password nor change anything.
  await presses('Tab', 'Tab', 'Enter');
  expect([await emitted('forgotten'), calls('auth:change-password')]).toEqual([[], []]);
});

test('neither a browsed profile nor given-up edits outlive the profile manager', async () => {
  // Copies of the system profile that can be edited; the list gets summaries of them and
  // profile:get looks up the full one by its id.
  const profiles = ['甲方案', '乙方案'].map((name) => ({
    ...SYSTEM_PROFILE,
    id: name,
    name,
    readonly: false,
  }));
  const items = profiles.map(
    ({ id, name }) => ({ id, name, docxDefaultMode: 'default_star' }) as ProfileSummary,
  );
  const { page, show, hide, storeModule } = await mount('workbench/settings/profiles/ProfileManager.vue', {
    answers: {
      'profile:list': () => ({
        success: true,
        data: { items, preferences: { defaultProfileId: '甲方案' } as never },
      }),
      'profile:get': ({ id }) => ({ success: true, data: profiles.find((profile) => profile.id === id)! }),
    },
  });
  const store = await storeModule<typeof profilesStore>('shell/profiles/profiles-store.ts');
  // Reads the store and not the screen, so it still works while the manager is hidden.
  const current = () =>
    store.evaluate(({ useProfilesStore }) => [useProfilesStore().current?.id, useProfilesStore().dirty]);

  await click(page, '清空');
  expect(await current()).toEqual(['甲方案', true]);
  await hide();
  // Hiding throws the cleared rules away and clears the dirty mark. Otherwise other parts of the
  // app that read the current profile would work with edits nobody saved.
  expect(await current()).toEqual(['甲方案', false]);

  await show();
  await page.locator('[title="乙方案"]').click();
  await expect.poll(current).toEqual(['乙方案', false]);
  await hide();
  // Polled, because going back from 乙方案 to the default may need to load 甲方案 first.
  await expect.poll(current).toEqual(['甲方案', false]);
});

test('a batch restore names what failed and tries that alone again, each request with a token of its own', async () => {
  // Numbers the tokens in the order of the requests for them, so the calls below show which
  // request used which.
  let tokens = 0;
  const { page, calls } = await mount('project/restore/RestorePanel.vue', {
    answers: {
      'auth:restore-session-token': () => ({ success: true, authToken: `token${++tokens}` }),
      'pseudonym:list-mappings': () => ({
        success: true,
        records: [
          {
            filePath: '/表',
            displayName: '表',
            scope: 'project',
            sourceFiles: ['甲.docx'],
          } as ListedPseudonymTable,
        ],
      }),
      'pseudonym:select-input-files': () => ({ success: true, filePaths: ['/甲.docx', '/乙.docx'] }),
      'pseudonym:inspect-restore-mapping': () => ({
        success: true,
        ambiguities: [],
        irreversibleAmountCount: 0,
        authToken: 'spare',
      }),
      'pseudonym:find-restore-tables': () => ({
        success: true,
        tables: [
          { filePath: '/表', displayName: '表', sourceFiles: [], names: [] } as unknown as RestoreCandidate,
        ],
        matchedPath: '/表',
      }),
      'pseudonym:select-restore-dir': () => ({ canceled: false, outputDir: '/出' }),
      'pseudonym:restore-docx-batch': () =>
        ({
          success: false,
          partial: true,
          stats: { successful_files: 1, failed_files: 1, total_replacements: 9 },
          results: [
            {
              ...{ inputPath: '/甲.docx', outputPath: '/出/甲_已回填.docx', success: true },
              stats: {
                total_replacements: 9,
                restore_fallbacks: [],
                residual_tokens: ['[秦某1]', '[秦某1]'],
              },
            },
            {
              inputPath: '/乙.docx',
              success: false,
              error: '文档《乙.docx》设有打开密码。请移除密码后重试。',
            },
          ],
        }) as BatchRestoreAnswer,
      'pseudonym:restore-docx': () => ({ success: false, canceled: true }),
    },
  });
  await page.locator('.pick').click();
  await click(page, '下一步');
  await click(page, '检查并开始回填');
  await shows(page, '设有打开密码');
  // The same leftover token occurs twice in the result and is shown once with its count.
  await shows(page, '《甲_已回填.docx》[秦某1]（2 处）');
  // One file is left, so the retry goes through the channel for a single document and not through
  // the batch.
  await click(page, '仅重试未完成文件');
  await click(page, '开始回填');
  await shows(page, '已取消保存');
  // Two tokens were used up before the inspection, which therefore has the third. The restore
  // takes the fourth and ignores the spare one that the inspection returned. The retry takes the
  // fifth, and the single entry here shows that it does not inspect the table again.
  expect(calls('pseudonym:inspect-restore-mapping')).toEqual([[{ mappingPath: '/表', authToken: 'token3' }]]);
  expect(calls('pseudonym:restore-docx-batch')).toMatchObject([[{ outputDir: '/出', authToken: 'token4' }]]);
  expect(calls('pseudonym:restore-docx')).toMatchObject([[{ inputPath: '/乙.docx', authToken: 'token5' }]]);
});
