/*
 * Checks the texts a user reads after a restore: which source wins when a failure offers both a
 * code and words, and which notices appear for given stats. The cases call the text functions
 * directly on hand-made failures and results.
 */
import { expect, test } from 'vitest';
import { codedError } from '#shared/errors.ts';
import { mergedNamesNotice, restoreErrorText, unrestoredNotice } from './restore-texts.ts';

// The third error contains a colon, so it does not pass as a sentence for the user and its code
// decides. The fifth contains 请, but its authentication code is tested before the words are.
test.each([
  [{ error: '文档《甲.docx》设有打开密码。请在 Word/WPS 中移除密码后重试。' }, '文档《甲.docx》设有打开密码'],
  [{ error: '假名回填仅支持 Word/WPS 文档。' }, '假名回填仅支持'],
  [
    { error: '输入文件不可读: /tmp/甲.doc', error_type: 'INPUT_NOT_READABLE' },
    '输入文档、假名表或保存目录无法访问',
  ],
  [codedError('EACCES', "EACCES: permission denied, open '/请示.docx'"), '还原文件未能保存'],
  [{ code: 'KEY_HIERARCHY_LOCKED', error: '请检查 csv' }, '身份验证已失效'],
  [{ code: 'CSV_FORMAT_INVALID' }, 'CSV 无法读取'],
  [new Error('socket closed'), '回填未完成'],
])('the text for %o', (failure, start) => {
  // Compares only the beginning, so the advice that follows may be reworded.
  expect(restoreErrorText(failure).slice(0, start.length)).toBe(start);
});

test('a short name that came back as the full one is told, unless its pseudonym was deleted', () => {
  const fallback = (token: string, documentCount: number) => ({ token, documentCount });
  const fileWith = (...restore_fallbacks: { token: string; documentCount: number }[]) =>
    ({
      success: true,
      outputPath: '',
      stats: { total_replacements: 1, restore_fallbacks, residual_tokens: [] as string[] },
    }) as const;
  // Only documentCount differs between the two cases: 3 gives the notice, 0 suppresses it.
  expect(mergedNamesNotice(fileWith(fallback('【机构001】', 3)))).toMatch(/^【机构001】对应多种写法/);
  expect(mergedNamesNotice(fileWith(fallback('【机构001】', 0)))).toBe('');
});

test('nobody is asked to write names into addresses that were refused them', () => {
  const stats = { total_replacements: 1, restore_fallbacks: [], residual_tokens: ['【张某1】'] };
  // The token left over is the same in both cases; only the removed content changes the reason
  // given.
  const noticeOf = (content_removed?: string[]) =>
    unrestoredNotice({ success: true, outputPath: '', stats: { ...stats, content_removed } });
  expect(noticeOf()).toMatch(/^未还原：【张某1】。假名表中没有这些假名/);
  expect(noticeOf(['网址中的假名'])).toContain('网址等处的假名请勿改回');
});
