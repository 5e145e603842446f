/*
 * Takes whole folders through the app's bridge: a folder is dropped on the page, scanned, given a
 * result folder beside it, and closed with a processing list. The drop leaves its scan on the
 * global object of the page, where the later steps pick it up, so dropFolder has to finish before
 * anything else runs. One test checks the single calls and the bounds of the result folder; the
 * other sends a mixed case folder through detection and export. Both share one app and one
 * temporary folder, which also serves as the place chosen for the results.
 */
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  realpathSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { DetectOnlyResult } from '#bridge/contract/detection.ts';
import type { FolderManifestEntry } from '#bridge/contract/folders.ts';
import { startTestApp, type TestApp } from './app.ts';
import { makeDocx, readDocx } from './helpers/documents/docx-fixtures.ts';
import { dropOnPage } from './helpers/page-calls.ts';

let app: TestApp;
let folder: string;

beforeAll(async () => {
  // The temporary directory can itself be reached through a link, as on macOS. The paths that come
  // back from the app are compared with this one as text, so it is resolved first.
  folder = realpathSync(mkdtempSync(join(tmpdir(), 'tavrin-folder-')));
  // Chinese names have to arrive on a system without a locale, too.
  app = await startTestApp({ env: { LC_ALL: 'C' } });
});

// The app is stopped first so that it no longer holds files in the folder. The retries help where
// the system releases them late, as Windows may.
afterAll(async () => {
  await app?.stop();
  rmSync(folder, { recursive: true, force: true, maxRetries: 10 });
});

/** A folder as cases pile up in: [path, content]; nothing for an empty folder. */
const CASE: readonly (readonly [string, (string | Uint8Array)?])[] = [
  ['起诉状 (最终版) [2].docx', makeDocx({ body: ['原告：张建国，电话13812345678。'] })],
  ['一审/证据 1/微信记录#3.md', '**张建国**：我的电话是13812345678。'],
  ['一审/证据 1/100%确认.MARKDOWN', '证人李小明，电话13912345678。'],
  ['一审/损坏.docx', 'not a document'],
  ['一审/GBK.md', Uint8Array.of(0xd5, 0xc5, 0xc8, 0xfd)],
  ['一审/~$起诉状.docx', 'lock'],
  ['一审/录音.m4a', ''],
  ['一审/空'],
  ['.DS_Store', ''],
];

/** Drops the folder on the page, which asks for its place and has it scanned, as the workbench does. */
async function dropFolder(path: string): Promise<void> {
  await app.page.evaluate(() => {
    // The wait below only asks whether a scan exists, so one left by an earlier test would end it
    // at once with the wrong folder.
    Reflect.deleteProperty(globalThis, 'scan');
    // The listener has to be in place before the drop, and it goes after one event so that a later
    // call does not scan twice.
    addEventListener(
      'drop',
      async (event) => {
        const folderPath = await window.hostBridge!.pathForFile(event.dataTransfer!.files[0]);
        const scan = await window.pelno!.desensitization.scanDroppedFolder({ folderPath: folderPath! });
        // Set only after the scan has finished, which makes its presence the signal to go on. A
        // scan that ended with an error is stored too, so callers check for that first.
        Object.assign(globalThis, { scan });
      },
      { once: true },
    );
  });
  await dropOnPage(app.page, path);
  await app.page.waitForFunction(() => 'scan' in globalThis);
}

test('a dropped folder becomes a batch with a result folder and a processing list', async () => {
  const source = join(folder, '张某案');
  mkdirSync(join(source, '一审'), { recursive: true });
  writeFileSync(join(source, '一审', '起诉状.md'), '原告张三，电话13800138000。');
  writeFileSync(join(source, '说明.txt'), '');
  await dropFolder(source);

  // Answers the question for a place that createFolderOutput brings up, so it has to be set before
  // the page code runs.
  app.dialogs.answer([folder]);
  const batch = await app.page.evaluate(async () => {
    const { desensitization } = window.pelno!;
    const { scan } = globalThis as unknown as {
      scan: Awaited<ReturnType<typeof desensitization.scanDroppedFolder>>;
    };
    if ('error' in scan) throw new Error(scan.error);
    const [file] = scan.files;
    const { relativePath } = file!;
    const scanSessionId = scan.sessionId;
    const unchanged = await desensitization.validateFolderSource({ scanSessionId, relativePath });
    const output = await desensitization.createFolderOutput({ scanSessionId });
    if (!output.success || !('exportSessionId' in output)) throw new Error(JSON.stringify(output));
    const { exportSessionId, outputRoot } = output;
    const outputRelativePath = '一审/起诉状_已脱敏.md';
    const place = await desensitization.resolveFolderOutputPath({
      exportSessionId,
      relativePath: outputRelativePath,
    });
    // Seen from the result folder, this path climbs out and leads back to the source document
    // itself. It has to be refused, or an export could overwrite the original.
    const outside = await desensitization.resolveFolderOutputPath({
      exportSessionId,
      relativePath: '../张某案/一审/起诉状.md',
    });
    // The list takes the exported file and whatever the scan passed over, here the text file with
    // the reason that the scan gave.
    const manifest = await desensitization.writeFolderManifest({
      exportSessionId,
      batchName: scan.sourceRootName,
      entries: [
        { sourceRelativePath: relativePath, outputRelativePath, status: 'success', sensitiveCount: 2 },
        ...scan.skipped.map(({ relativePath: sourceRelativePath, reasonText }) => ({
          sourceRelativePath,
          status: 'skipped' as const,
          reason: reasonText,
        })),
      ],
    });
    // Only plain data comes back from the page, so everything that the expectations need is
    // gathered into one object.
    return { scan, unchanged, outputRoot, place, outside, manifest };
  });

  // The result folder is named after the source folder with a suffix and lies in the place that
  // was chosen.
  const outputRoot = join(folder, '张某案_已脱敏');
  expect(batch).toMatchObject({
    scan: {
      sourceRootName: '张某案',
      files: [{ relativePath: '一审/起诉状.md' }],
      skipped: [{ relativePath: '说明.txt', reasonCode: 'unsupported_format' }],
    },
    unchanged: { success: true },
    outputRoot,
    place: { success: true, outputPath: join(outputRoot, '一审', '起诉状_已脱敏.md') },
    outside: { success: false },
    manifest: { success: true, manifestPath: join(outputRoot, '脱敏处理清单.html') },
  });
  // toMatchObject lets additional properties pass, so the absence of the full path needs a check
  // of its own.
  expect(batch.scan).not.toHaveProperty('sourceRootPath');
  const list = readFileSync(join(outputRoot, '脱敏处理清单.html'), 'utf8');
  expect(list).toContain('一审/起诉状_已脱敏.md');
  expect(list).toContain('格式暂不支持');
  // The list names documents by relative path; the absolute place of the case must not appear in
  // it.
  expect(list).not.toContain(folder);
  expect(existsSync(join(source, '脱敏处理清单.html'))).toBe(false);
});

/** Takes every file of the scan through detection and export, as the workbench does for a batch. */
const runBatch = () =>
  app.page.evaluate(async () => {
    const { desensitization } = window.pelno!;
    const { scan } = globalThis as unknown as {
      scan: Awaited<ReturnType<typeof desensitization.scanDroppedFolder>>;
    };
    if ('error' in scan) throw new Error(scan.error);
    const output = await desensitization.createFolderOutput({ scanSessionId: scan.sessionId });
    if (!('exportSessionId' in output)) throw new Error(JSON.stringify(output));
    const { exportSessionId, outputRoot } = output;
    const entries: FolderManifestEntry[] = [];
    for (const { path, relativePath, ext } of scan.files) {
      // Each entry starts out as failed and is listed before any step runs. A step that fails then
      // only adds its reason and moves on, and no document can drop out of the list.
      const entry: FolderManifestEntry = {
        sourceRelativePath: relativePath,
        extension: ext,
        status: 'failed',
      };
      entries.push(entry);
      const registered = await desensitization.registerSource({ filePath: path });
      if (!registered.success) {
        entry.reason = registered.error;
        continue;
      }
      const { sourceRef } = registered;
      const found = (await desensitization.detectOnly({ sourceRef, enabledRules: [] })) as DetectOnlyResult;
      if (!found.success) {
        entry.reason = found.error;
        continue;
      }
      // Puts the suffix before the last dot and keeps the extension as written: "100%确认.MARKDOWN"
      // becomes "100%确认_已脱敏.MARKDOWN".
      const outputRelativePath = relativePath.replace(/(\.[^.]+)$/, '_已脱敏$1');
      const place = await desensitization.resolveFolderOutputPath({
        exportSessionId,
        relativePath: outputRelativePath,
      });
      // A refused place ends the whole run, while a document that cannot be read or exported is
      // only recorded.
      if (!place.success) throw new Error(place.error);
      const answer = await desensitization.apply({
        sourceRef,
        matches: found.matches,
        outputPath: place.outputPath,
        _nonInteractiveSave: true,
      });
      // Without success the status stays as it was set at the start; only a finished export
      // replaces it and adds the output path and the count.
      if (!answer.success) entry.reason = answer.error;
      else
        Object.assign(entry, { outputRelativePath, status: 'success', sensitiveCount: found.matches.length });
    }
    for (const { relativePath, extension, reasonCode, reasonText } of scan.skipped) {
      // An empty folder is listed as its own kind of entry; everything else that was skipped
      // counts as a document.
      const entryType = reasonCode === 'empty_directory' ? reasonCode : 'document';
      const skipped = { sourceRelativePath: relativePath, extension, reasonCode, reason: reasonText };
      entries.push({ ...skipped, entryType, status: 'skipped' });
    }
    const manifest = await desensitization.writeFolderManifest({
      exportSessionId,
      batchName: '张某案',
      entries,
    });
    return { entries, outputRoot, manifest };
  });

test('every file of a case folder is masked into its place, or listed with the reason', async () => {
  const source = join(folder, '案卷');
  // Undefined content stands for an empty folder and an empty string for an empty file, so the
  // comparison is with undefined and not with any falsy value.
  for (const [name, content] of CASE) {
    mkdirSync(content === undefined ? join(source, name) : dirname(join(source, name)), { recursive: true });
    if (content !== undefined) writeFileSync(join(source, name), content);
  }
  // The link leads to the folder that holds the case itself, so a scan that followed it would come
  // back to where it started.
  symlinkSync(folder, join(source, '快捷方式'));
  await dropFolder(source);
  app.dialogs.answer([folder]);
  const { entries, outputRoot, manifest } = await runBatch();

  expect(manifest).toMatchObject({ success: true });
  // An entry with an output path counts as exported, and the others are known by their reason.
  // Keyed by source path, the comparison does not depend on the order of the scan.
  const outcomes = entries.map(({ sourceRelativePath, outputRelativePath, reason }) => [
    sourceRelativePath,
    outputRelativePath ?? reason,
  ]);
  expect(Object.fromEntries(outcomes)).toEqual({
    '起诉状 (最终版) [2].docx': '起诉状 (最终版) [2]_已脱敏.docx',
    '一审/证据 1/微信记录#3.md': '一审/证据 1/微信记录#3_已脱敏.md',
    '一审/证据 1/100%确认.MARKDOWN': '一审/证据 1/100%确认_已脱敏.MARKDOWN',
    '一审/损坏.docx': '无法读取该 Word/WPS 文档：文件格式无效、扩展名不正确或内容已损坏。',
    '一审/GBK.md': 'Markdown 文件不是有效的 UTF-8 文本。请用记事本等编辑器打开，另存为 UTF-8 编码后再导入。',
    '一审/~$起诉状.docx': '临时文件',
    '一审/录音.m4a': '格式暂不支持',
    '一审/空': '空文件夹未处理，也未在导出结果中创建',
    '.DS_Store': '隐藏或系统条目',
    快捷方式: '快捷方式、符号链接或目录联接不参与扫描',
  });
  const outputs = readdirSync(outputRoot, { recursive: true, withFileTypes: true }).filter((entry) =>
    entry.isFile(),
  );
  // Three masked documents and the processing list. Nothing may have been written for the damaged,
  // skipped or empty entries.
  expect(outputs).toHaveLength(4);
  for (const { name, parentPath } of outputs) {
    const bytes = readFileSync(join(parentPath, name));
    // A Word file is a compressed archive, so a search in its raw bytes would find no name even if
    // one were there.
    const text = name.endsWith('.docx') ? readDocx(bytes).text('word/document.xml') : bytes.toString();
    expect(text, name).not.toMatch(/张建国|李小明|13\d{9}/);
  }
});
