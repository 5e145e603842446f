/*
 * Pins down small helpers that other parts of the service build on: finding a text again, telling
 * a pseudonym from its original, and naming failures for the user and the log. Each test feeds in
 * plain values and compares the answer, with no files and no shared state. Many cases sit at the
 * edge where a helper must give a fallback or nothing at all, because a wrong guess would be worse
 * than none.
 */
import sharp from 'sharp';
import { expect, it } from 'vitest';
import { pseudonymOf, restoreCandidates, restoreOriginalOf } from '#shared/entities/pseudonym-text.ts';
import { locateIgnoringWhitespace, locateTextLoosely } from '#shared/text-location.ts';
import { describeDocxReadFailure, sanitizeNerRuntimeRecord } from './failures/failure-diagnostics.ts';
import {
  applyFailureCode,
  compactTimestamp,
  estimateImagePages,
  integrityDocumentKind,
  restoreBasisOf,
} from './match-helpers.ts';

it('finds a text in spite of other blanks, and only in one place when it has to be certain', () => {
  // The blank inside the name belongs to the hit: 张 stands at 3, 三 at 5, and end points behind the
  // last character.
  expect(locateIgnoringWhitespace('姓名 张 三，电话', '张三')).toEqual({ start: 3, end: 6 });
  // 哈哈 fits at 0 and at 1. Hits that overlap count as two, so the place is not certain.
  expect(locateIgnoringWhitespace('哈哈哈', '哈哈')).toBeNull();
  // The loose search takes the first of several hits, but a search text of nothing but blanks
  // finds nothing.
  expect(locateTextLoosely('张三、张三', '张 三')).toEqual({ start: 0, end: 2 });
  expect(locateTextLoosely('张三', ' ')).toBeNull();
});

it('knows the pseudonym and the original of a finding', () => {
  // A text in such brackets counts as a pseudonym even where the flag says no; '张*' without a flag
  // doesn't.
  expect(pseudonymOf({ masked: '【姓名001】', meta: { pseudonym: false } })).toBe('【姓名001】');
  expect(pseudonymOf({ masked: ' 甲某 ', meta: { pseudonym: true } })).toBe('甲某');
  expect(pseudonymOf({ masked: '张*', meta: {} })).toBe('');
  // A stored original made of asterisks is no original, so the finding's own text is used,
  // trimmed.
  expect(restoreOriginalOf({ original: ' 张三 ', meta: { restoreOriginal: '***' } })).toBe('张三');
  const meta = { restoreOriginal: '星河（北京）公司' };
  // The original differs from the stored text only in the width of its brackets and a blank, and
  // so it isn't listed a second time.
  expect(restoreCandidates({ original: '星河(北京) 公司', text: '星河', meta })).toEqual([
    '星河（北京）公司',
    '星河',
  ]);
  expect(restoreBasisOf({ meta: { fullName: '北京星河科技有限公司' } }, '星河科技')).toBe('definedAlias');
  expect(restoreBasisOf({ meta: { fullName: '目标公司' } }, '目标')).toBe('original');
});

it.each([
  [Object.assign(new Error('x'), { code: 'EPERM' }), 'EPERM'],
  [new Error('PDF_TEXT_ANCHOR_REQUIRED: 请重新识别'), 'PDF_TEXT_ANCHOR_REQUIRED'],
  [new Error('Oops: x'), 'APPLY_EXCEPTION'],
])('names the failure of an export: %s', (error, code) => {
  // A code on the error is used as it is, otherwise one that leads the message in capitals. 'Oops'
  // has the colon but not the form, and gets the general code.
  expect(applyFailureCode(error)).toBe(code);
});

it('counts a tall picture as the pages that were scrolled together', async () => {
  // One pixel is wide enough, since the cases differ in height alone.
  const create = { width: 1, channels: 3, background: 'white' } as const;
  const png = (height: number) =>
    sharp({ create: { ...create, height } })
      .png()
      .toBuffer();
  expect(await estimateImagePages(await png(9000))).toBe(4);
  expect(await estimateImagePages(await png(4000))).toBe(1);
  // Data that is no picture counts as one page and doesn't throw.
  expect(await estimateImagePages(Buffer.from('no picture'))).toBe(1);
});

// The kind goes by the extension in any case, and one without a kind of its own is 'other'.
it.each([
  ['a.wps', 'docx'],
  ['a.WEBP', 'image'],
  ['a.md', 'other'],
])('checks the places of %s as of a %s', (name, kind) => expect(integrityDocumentKind(name)).toBe(kind));

it('stamps the local time', () => {
  // Months count from 0, so 6 is July and is stamped as 07. The date is built from local parts, so
  // the result is the same in every time zone.
  expect(compactTimestamp(new Date(2026, 6, 31, 9, 5))).toBe('20260731_0905');
});

it('tells the user about a broken document and the log nothing about its place', () => {
  expect(describeDocxReadFailure(new Error('Invalid zip data'))).toMatch(/^无法读取该 Word/);
  expect(describeDocxReadFailure(new Error('document is ENCRYPTED'))).toMatch(/密码保护/);
  const message = `ENOENT '/home/李四/案件.docx'，C:\\案件\\a.docx。\n第二行`;
  // Both paths go, the quoted one and the bare one, while the punctuation around them stays. The
  // second line is dropped, and so is a count of 0.
  expect(sanitizeNerRuntimeRecord({ message, docType: 'docx', cellCount: 0 })).toEqual({
    docType: 'docx',
    message: `ENOENT '[路径已省略]'，[路径已省略]。`,
  });
  // A task that was cancelled is no failure and leaves no record at all.
  expect(sanitizeNerRuntimeRecord({ code: 'TASK_CANCELLED', message: 'x' })).toBeUndefined();
});
