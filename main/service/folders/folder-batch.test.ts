/*
 * Runs a folder batch against real files in a temporary folder: scan, check of a source just
 * before it is processed, and the list written at the end. Each test starts with a fresh, empty
 * root, which serves as the source folder in the scan tests and as the result folder in the list
 * tests. The list tests go the way of the service: rows are checked or marked first, then written,
 * and the HTML is read back from the disk. Expected texts are spelled out, so a changed message or
 * label has to be changed here too.
 */
import {
  mkdirSync,
  mkdtempSync,
  readFileSync,
  realpathSync,
  rmSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { extname, join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import {
  checkManifestEntries,
  type FolderManifest,
  markUnfinished,
  writeFolderManifest,
} from './folder-manifest.ts';
import { findSourceChange, scanFolder } from './folder-scan.ts';

let root: string;
beforeEach(() => {
  // The temporary folder of a system may itself be reached through a link; with the resolved path
  // no such link takes part in the comparisons below.
  root = realpathSync(mkdtempSync(join(tmpdir(), 'folder-batch-')));
});
afterEach(() => rmSync(root, { recursive: true }));

function put(path: string, content = 'x'): void {
  // join folds the '..' away, which leaves the parent: for '乙/合同.PDF' that is 乙, for '甲.docx' the
  // root itself. With recursive an existing folder is no error.
  mkdirSync(join(root, path, '..'), { recursive: true });
  writeFileSync(join(root, path), content);
}

test('a scan lists the documents and says of everything else why it is left out', async () => {
  for (const path of [
    '乙/合同.PDF',
    '甲.docx',
    '流水.csv',
    '甲.txt',
    '~$甲.docx',
    'a.tmp',
    'Thumbs.db',
    '.git/a.md',
  ]) {
    put(path);
  }
  mkdirSync(join(root, '空'));
  symlinkSync(tmpdir(), join(root, 'link'));

  const scan = await scanFolder(root);
  // toEqual also fixes number and order: the paths are sorted by pinyin, jia, liu, yi, so the file
  // in the subfolder comes last. The extension is lower-cased, the path keeps its spelling.
  expect(scan.files).toEqual([
    expect.objectContaining({ relativePath: '甲.docx', relativeDirectory: '', ext: '.docx', size: 1 }),
    expect.objectContaining({ relativePath: '流水.csv' }),
    expect.objectContaining({ relativePath: '乙/合同.PDF', relativeDirectory: '乙', ext: '.pdf' }),
  ]);
  // '.git' stands here without its a.md, because a hidden folder is not entered. '~$甲.docx' has a
  // supported extension and still counts as temporary, since that question is asked first.
  expect(Object.fromEntries(scan.skipped.map((item) => [item.relativePath, item.reasonCode]))).toEqual({
    '甲.txt': 'unsupported_format',
    '~$甲.docx': 'temporary_file',
    'a.tmp': 'temporary_file',
    'Thumbs.db': 'hidden_or_system',
    '.git': 'hidden_or_system',
    空: 'empty_directory',
    link: 'link_or_reparse_point',
  });
  // Ten entries lie in the root, folders and link included, and one in 乙, which makes 11. The
  // three documents hold one byte each.
  expect(scan).toMatchObject({
    totalDiscovered: 11,
    supportedBytes: 3,
    counts: { docx: 1, pdf: 1, excel: 1, image: 0, markdown: 0 },
  });

  // The link leads to a real folder, but the scan looks at the link itself and refuses it as a
  // root.
  await expect(scanFolder(join(root, 'link'))).rejects.toThrow('请选择一个普通文件夹');
  await expect(scanFolder(join(root, '甲.docx'))).rejects.toThrow('请选择一个普通文件夹');
});

test('a source that is no longer what was scanned is told', async () => {
  for (const path of ['same.md', 'longer.md', 'later.md', 'gone.md', 'sub/moved.md']) put(path);
  const scan = await scanFolder(root);
  put('longer.md', 'xy');
  // The size stays 1, so only the time can give this change away; five seconds are far beyond the
  // tolerated millisecond.
  utimesSync(join(root, 'later.md'), new Date(), new Date(Date.now() + 5000));
  rmSync(join(root, 'gone.md'));
  // The folder now leads to the same file somewhere else.
  const elsewhere = `${root}-elsewhere`;
  mkdirSync(elsewhere);
  try {
    writeFileSync(join(elsewhere, 'moved.md'), 'x');
    rmSync(join(root, 'sub'), { recursive: true });
    // Looked at by its old path, moved.md is still a plain file, because only the folder above it
    // is a link. It takes the resolved path to notice that.
    symlinkSync(elsewhere, join(root, 'sub'));

    const changed = '源文件在扫描后发生变化，请重新导入文件夹';
    expect(await findSourceChange(scan, 'same.md')).toBeUndefined();
    expect(await findSourceChange(scan, 'longer.md')).toBe(changed);
    expect(await findSourceChange(scan, 'later.md')).toBe(changed);
    expect(await findSourceChange(scan, 'gone.md')).toBe('源文件已删除或无法读取');
    expect(await findSourceChange(scan, 'sub\\moved.md')).toBe('源文件已不再是普通文件');
    // The path is looked up among the scanned files and not joined to the root, so one that climbs
    // out is merely unknown.
    expect(await findSourceChange(scan, '../same.md')).toBe('文件不在本次文件夹扫描结果中');
  } finally {
    // This folder lies beside the root, where afterEach does not reach it.
    rmSync(elsewhere, { recursive: true });
  }
});

test('the processing list is written once, with every text escaped', async () => {
  const manifest: FolderManifest = {
    batchName: `<i>'"&`,
    completedAt: new Date(2026, 0, 2, 0, 4, 5),
    appVersion: '1.2.3',
    entries: checkManifestEntries(
      [
        {
          sourceRelativePath: 'a/<b>.docx',
          outputRelativePath: 'a/b.docx',
          status: 'success',
          sensitiveCount: 0,
        },
        { sourceRelativePath: '空', entryType: 'empty_directory', status: 'skipped' },
        ...['录音/贺兰芝.m4a', '与举报人通话.M4A', '证言.贺兰芝'].map((sourceRelativePath) => ({
          sourceRelativePath,
          extension: extname(sourceRelativePath),
          status: 'skipped',
        })),
      ],
      root,
    ),
  };
  const path = await writeFolderManifest(root, manifest);
  const html = readFileSync(path, 'utf8');
  expect(html).toContain('&lt;i&gt;&#39;&quot;&amp;');
  // The time was built from local parts, so this holds in every time zone. The first hour of the
  // day has to read 00, not 24.
  expect(html).toContain('2026/01/02 00:04:05');
  // A dot does not match a line break and each row stands on its own line, so all these cells must
  // come from one row. The 0 has to be printed as 0 and not as the dash for a missing value.
  expect(html).toMatch(/a\/&lt;b&gt;\.docx<.*>a\/b\.docx<.*>文档<.*>成功<.*>0</);
  expect(html).toMatch(/>共 1 个<.*>—<.*>空文件夹<.*>已跳过<.*>—</);
  // .m4a and .M4A count as one kind. What extname takes for the extension of the third name is
  // part of a person's name, which the check below would find.
  expect(html).toMatch(/>共 2 个<.*>—<.*>\.m4a<.*>已跳过</);
  // The counter knows all four skipped entries, although they share three rows.
  expect(html).toMatch(/跳过 <\/span><b>4</);
  expect(html).not.toMatch(/贺兰芝|举报人/);
  expect(html).toMatch(/空文件夹未处理 <\/span><b>1</);

  await expect(writeFolderManifest(root, { ...manifest, batchName: 'second' })).rejects.toThrow();
  // The refused second call must leave the first list as it was, byte for byte.
  expect(readFileSync(path, 'utf8')).toBe(html);
  expect(() => checkManifestEntries([{ status: 'success' }], root)).toThrow('处理清单包含无效条目');
  const outside = [{ sourceRelativePath: 'a', outputRelativePath: '../a.docx' }];
  expect(() => checkManifestEntries(outside, root)).toThrow('输出相对路径包含不安全的目录或文件名');
});

test('an output in which a confirmed finding still stands is not listed as a success', async () => {
  const sent = ['a.docx', 'b.docx'].map((name) => ({
    sourceRelativePath: name,
    outputRelativePath: name,
    status: 'success' as const,
  }));
  // The map is keyed by the full path of an output, the rows by the path inside the result folder;
  // markUnfinished has to bring the two together.
  const entries = markUnfinished(sent, root, new Map([[join(root, 'b.docx'), 2]]));
  const path = await writeFolderManifest(root, {
    batchName: '',
    completedAt: new Date(),
    appVersion: '',
    entries,
  });
  const html = readFileSync(path, 'utf8');
  expect(html).toMatch(/成功 <\/span><b>1<.*待人工处理 <\/span><b>1</);
  expect(html).toMatch(/b\.docx<.*>待人工处理<.*仍有 2 处/);
});
