import { mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { setUserDataPath } from '#main/base/paths.ts';
import type {
  MarkdownExportRequest,
  MarkdownExportResult,
} from '#main/markdown/copy/records/export-request.ts';
import { markdownFailedReport } from '#main/markdown/markdown-commit.ts';
import type { MessageBoxOptions } from '#platform/types.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { exportAsMarkdown, type MarkdownExport } from './markdown-export.ts';
import type { ApplyTask } from './task.ts';

const { answers, asked } = vi.hoisted(() => ({ answers: [] as string[], asked: [] as string[] }));

vi.mock('#platform/dialogs.ts', () => ({
  showMessageBox: async ({ title, buttons }: MessageBoxOptions) => {
    asked.push(title!);
    return buttons.indexOf(answers.shift()!);
  },
}));

let folder: string;
let outputPath: string;
let requests: MarkdownExportRequest[];
let cleanupPaths: string[];

beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'markdown-export-'));
  setUserDataPath(folder);
  outputPath = join(folder, '合同.md');
  requests = [];
  cleanupPaths = [];
  asked.length = 0;
});
afterEach(async () => {
  await rm(folder, { recursive: true, force: true, maxRetries: 10 });
});

const report = { status: 'success', diagnosticId: 'AAAA-0001', title: '', message: '' } as const;
const converted: MarkdownExportResult = {
  success: true,
  report,
  markdown: '甲方张*',
  candidateFailures: [],
  durationMs: 5,
};
const unfinished: MarkdownExportResult = {
  success: false,
  report: markdownFailedReport('MD-E104', '转换未能完成'),
  candidateFailures: [],
  durationMs: 5,
};
const blocked: MarkdownExportResult = {
  ...unfinished,
  report: markdownFailedReport('MD-E101', '仍无法确认'),
  reviewOperationIds: ['m2'],
  draftMarkdown: '草稿',
};

function exportWith(...results: (MarkdownExportResult | Error)[]): MarkdownExport {
  return {
    export: async (request: MarkdownExportRequest) => {
      requests.push(request);
      const result = results.shift()!;
      if (result instanceof Error) throw result;
      return result;
    },
  };
}

function taskWith(request: Partial<ApplyTask['request']> = {}): ApplyTask {
  return {
    request: { matches: [], ...request },
    page: { isGone: true },
    signal: new AbortController().signal,
    fileName: '合同.docx',
    replacedFiles: new Set(),
    log: {},
    report: () => undefined,
    addCleanupPath: (path: string) => cleanupPaths.push(path),
  } as unknown as ApplyTask;
}

const match = (id: string) =>
  ({
    id,
    type: 'name_cn',
    original: '张三',
    masked: '张*',
    position: { start: 2, end: 4 },
  }) as unknown as PIIMatch;
const input = {
  sourceKind: 'docx' as const,
  sourceBuffer: Buffer.from('docx'),
  originalText: '甲方张三',
  matches: [match('m1'), match('m2')],
};

it('tries again as long as the user wants, and replaces the file that the user chose', async () => {
  await writeFile(outputPath, 'earlier');
  const markdownExport = exportWith(new Error('worker lost'), unfinished, converted);
  answers.push('重试 Markdown', '重试 Markdown');
  const task = taskWith({ replaceExisting: true });
  const written = await exportAsMarkdown(task, outputPath, input, markdownExport);
  expect(written).toMatchObject({ outputPath, result: { markdownReport: report } });
  expect(await readFile(outputPath, 'utf8')).toBe('甲方张*');
  expect(asked).toEqual(['Markdown 转换未完成', 'Markdown 转换未完成']);
  expect(requests).toHaveLength(3);
  expect([...task.replacedFiles]).toEqual([outputPath]);
  expect(cleanupPaths).toEqual([]);
});

it('asks before the source itself is replaced, and never replaces a file that nobody chose', async () => {
  await writeFile(outputPath, 'earlier');
  answers.push('返回审查');
  const task = { ...taskWith({ replaceExisting: true }), sourcePath: outputPath };
  await expect(exportAsMarkdown(task, outputPath, input, exportWith(converted))).rejects.toMatchObject({
    code: 'MARKDOWN_SAVE_CANCELLED',
  });
  expect(asked).toEqual(['文件已存在']);
  const beside = await exportAsMarkdown(taskWith(), outputPath, input, exportWith(converted));
  expect(beside.outputPath).toBe(join(folder, '合同 (2).md'));
  expect(await readFile(outputPath, 'utf8')).toBe('earlier');
});

it.each([
  ['an export that failed its checks', blocked, { code: 'MARKDOWN_EXPORT_BLOCKED', markdownDraft: '草稿' }],
  ['a writer that is not there', new Error('lost'), { markdownReport: { issueCode: 'MD-E104' } }],
  ['a name that is taken', converted, { code: 'EEXIST', markdownReport: { issueCode: 'MD-E105' } }],
])('asks nothing in a run without a user and fails for %s', async (_case, result, failure) => {
  await writeFile(outputPath, 'earlier');
  const markdownExport = exportWith(result);
  const exported = exportAsMarkdown(
    taskWith({ _nonInteractiveSave: true, outputPath }),
    outputPath,
    input,
    markdownExport,
  );
  await expect(exported).rejects.toMatchObject(failure);
  expect(asked).toEqual([]);
  expect(await readFile(outputPath, 'utf8')).toBe('earlier');
});

it('names the matches that stopped the export', async () => {
  const markdownExport = exportWith(blocked);
  await expect(exportAsMarkdown(taskWith(), outputPath, input, markdownExport)).rejects.toMatchObject({
    markdownReviewTargets: [{ entityId: 'm2', start: 2, end: 4 }],
  });
});
