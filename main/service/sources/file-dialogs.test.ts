import { existsSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { setUserDataPath } from '#main/base/paths.ts';
import { saveMarkdownDraft } from '../export/markdown-draft.ts';
import { processFiles, saveFilters } from './file-dialogs.ts';

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'file-dialogs-'));
  setUserDataPath(join(folder, 'data'));
});
afterEach(() => rmSync(folder, { recursive: true }));

test('the save dialog offers the format of the document first', () => {
  const namesOf = (fileName: string) => saveFilters(fileName).map(({ name }) => name);
  expect(namesOf(' 合同.PDF ')).toEqual(['PDF 文档', '所有文件']);
  expect(saveFilters('a.markdown')[0].extensions).toEqual(['markdown']);
  expect(namesOf('a.webp')).toEqual(['图片文件', '所有文件']);
  expect(namesOf('a.xyz')).toHaveLength(5);
});

test('files are read in order, and one that fails does not stop the others', async () => {
  const paths = ['a.TXT', 'gone.PDF', 'b.md'].map((name) => join(folder, name));
  writeFileSync(paths[0], 'one');
  writeFileSync(paths[2], 'two');
  const answer = await processFiles({ filePaths: paths, options: { outputDir: folder } });
  expect(answer.results).toEqual([
    { fileName: 'a.TXT', fileType: 'txt', filePath: paths[0], success: true, buffer: Buffer.from('one') },
    { fileName: 'gone.PDF', fileType: 'PDF', filePath: paths[1], success: false, error: expect.any(String) },
    expect.objectContaining({ fileType: 'md', success: true }),
  ]);
  const outputDir = answer.success ? answer.outputDir : '';
  expect(outputDir).toMatch(/[\\/]\d{8}T\d{6}$/);
  expect(existsSync(join(outputDir, '已脱敏'))).toBe(true);
});

test('a draft is marked as one, in its name and in its text', async () => {
  // Somebody may have begun to finish the first one by hand.
  for (const [name, written] of [
    ['合同.MD', '合同_待人工处理稿.md'],
    ['合同_待人工处理稿.md', '合同_待人工处理稿 (2).md'],
  ]) {
    const answer = await saveMarkdownDraft({ outputPath: join(folder, name), content: '# 合同' });
    expect(answer).toEqual({ success: true, outputPath: join(folder, written) });
  }
  expect(readdirSync(folder)).toHaveLength(3);
  expect(readFileSync(join(folder, '合同_待人工处理稿.md'), 'utf8')).toBe(
    '> ⚠️ 本文件未通过自动脱敏安全检查，可能仍有敏感信息。\n> 请逐项检查并完成替换后再使用，不要直接发送或交付。\n# 合同',
  );
  const log = readFileSync(join(folder, 'data', 'markdown-export.log'), 'utf8');
  expect(JSON.parse(log.split('\n')[0])).toMatchObject({ event: 'manual-draft', status: 'degraded' });

  expect(await saveMarkdownDraft({ outputPath: join(folder, 'a.docx'), content: 'x' })).toEqual({
    success: false,
    error: '待人工处理稿保存路径无效',
  });
  expect(await saveMarkdownDraft({ outputPath: join(folder, 'a.md'), content: ' \n' })).toEqual({
    success: false,
    error: '没有可保存的 Markdown 内容',
  });
});
