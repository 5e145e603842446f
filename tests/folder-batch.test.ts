import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  realpathSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { startTestApp, type TestApp } from './app.ts';

let app: TestApp;
let folder: string;

beforeAll(async () => {
  folder = realpathSync(mkdtempSync(join(tmpdir(), 'tavrin-folder-')));
  app = await startTestApp();
});

afterAll(async () => {
  await app?.stop();
  rmSync(folder, { recursive: true, force: true });
});

/** Drops the folder on the page, which asks for its place and has it scanned, as the workbench does. */
async function dropFolder(path: string): Promise<void> {
  await app.page.evaluate(() => {
    addEventListener(
      'drop',
      async (event) => {
        const folderPath = await window.hostBridge!.pathForFile(event.dataTransfer!.files[0]!);
        const scan = await window.pelno!.desensitization.scanDroppedFolder({ folderPath: folderPath! });
        Object.assign(globalThis, { scan });
      },
      { once: true },
    );
  });
  const session = await app.page.createCDPSession();
  const data = { items: [], files: [path], dragOperationsMask: 1 };
  for (const type of ['dragEnter', 'dragOver', 'drop'] as const) {
    await session.send('Input.dispatchDragEvent', { type, x: 300, y: 300, data });
  }
  await app.page.waitForFunction(() => 'scan' in globalThis);
}

test('a dropped folder becomes a batch with a result folder and a processing list', async () => {
  const source = join(folder, '张某案');
  mkdirSync(join(source, '一审'), { recursive: true });
  writeFileSync(join(source, '一审', '起诉状.md'), '原告张三，电话13800138000。');
  writeFileSync(join(source, '说明.txt'), '');
  await dropFolder(source);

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
    const outside = await desensitization.resolveFolderOutputPath({
      exportSessionId,
      relativePath: '../张某案/一审/起诉状.md',
    });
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
    return { scan, unchanged, outputRoot, place, outside, manifest };
  });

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
  expect(batch.scan).not.toHaveProperty('sourceRootPath');
  const list = readFileSync(join(outputRoot, '脱敏处理清单.html'), 'utf8');
  expect(list).toContain('一审/起诉状_已脱敏.md');
  expect(list).toContain('格式暂不支持');
  expect(list).not.toContain(folder);
  expect(existsSync(join(source, '脱敏处理清单.html'))).toBe(false);
});
