/*
 * Reads documents through a real thread and checks what a caller gets: the error codes for a
 * limit, a cancellation, refused bytes and a changed review, the scanned text of good input, and
 * no new thread for reads in a row.
 */
import { expect, test, vi } from 'vitest';
import { readMarkdownDocument } from './markdown-thread.ts';

test('a document that would hold up the application is given up, by itself or by the user', async () => {
  // Without limitMs these 200,000 bytes would have 20,000 + 200,000 × 0.06 = 32,000 ms.
  const hostile = Buffer.from('*a_ '.repeat(50_000));
  const read = (options: object) => readMarkdownDocument('合同.md', hostile, options);
  await expect(read({ limitMs: 500 })).rejects.toMatchObject({
    code: 'MARKDOWN_PARSE_FAILED',
    message: expect.stringContaining('请简化格式或拆分文件'),
  });
  await expect(read({ signal: AbortSignal.timeout(500) })).rejects.toMatchObject({ code: 'TASK_CANCELLED' });
});

test('what the reader refuses comes back as it said it', async () => {
  // 0xd5 opens a two-byte character, but 0xc5 can't continue one.
  await expect(readMarkdownDocument('合同.md', Buffer.from([0xd5, 0xc5]))).rejects.toMatchObject({
    code: 'MARKDOWN_INVALID_UTF8',
    message: 'Markdown 文件不是有效的 UTF-8 文本。请用记事本等编辑器打开，另存为 UTF-8 编码后再导入。',
  });
  const bytes = Buffer.from('甲**张三**  \n乙');
  const { scanText } = await readMarkdownDocument('合同.md', bytes);
  expect(scanText).toBe('甲张三\n乙');
  // These bytes were just read and kept, yet a hash that differs must bypass the kept document.
  await expect(readMarkdownDocument('合同.md', bytes, { expectedHash: 'x' })).rejects.toMatchObject({
    code: 'MARKDOWN_REVIEW_CHANGED',
  });
});

test('a row of documents shares a thread, and giving up one read leaves the others alone', async () => {
  const read = (text: string, options = {}) => readMarkdownDocument('记录.md', Buffer.from(text), options);
  await read('第0份');
  // Node emits "worker" for a new thread. The first read comes before the listener, so a start of
  // its own isn't counted, and the texts differ so that no kept document answers.
  const onThread = vi.fn();
  process.on('worker', onThread);
  for (const text of ['第1份', '第2份', '第3份']) expect((await read(text)).scanText).toBe(text);
  process.off('worker', onThread);
  expect(onThread).not.toHaveBeenCalled();

  const [hostile, beside] = await Promise.allSettled([
    read('*a_ '.repeat(50_000), { limitMs: 1 }),
    read('第4份'),
  ]);
  expect([hostile.status, beside.status]).toEqual(['rejected', 'fulfilled']);
  const later = await Promise.all([read('第5份'), read('第6份')]);
  expect(later.map(({ scanText }) => scanText)).toEqual(['第5份', '第6份']);
});
