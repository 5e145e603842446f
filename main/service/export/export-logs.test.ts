import { appendFileSync, mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { setUserDataPath } from '#main/base/paths.ts';
import { describeRestoreFailure } from '../restore/restore-failure.ts';
import {
  appendMarkdownExportOutcome,
  appendMarkdownSourceApplyRecord,
  classifyMarkdownExportFailures,
} from './export-logs.ts';
import { readMarkdownExportStats } from './markdown-export-stats.ts';

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'export-logs-'));
  setUserDataPath(folder);
});
afterEach(() => rmSync(folder, { recursive: true, force: true }));

const report = { status: 'success', diagnosticId: 'AAAA-0001' } as const;

it('counts each export once and keeps drafts apart', async () => {
  expect(await readMarkdownExportStats()).toMatchObject({ counts: { success: 0 }, truncated: false });
  const log = appendMarkdownExportOutcome;
  log(report, { sourceKind: 'docx', candidateFailureCodes: ['empty-output'] });
  log(report, { sourceKind: 'docx' });
  log(report, { event: 'manual-draft' });
  log({ status: 'degraded', diagnosticId: 'AAAA-0002' }, { sourceKind: 'image' });
  log({ status: 'failed', diagnosticId: 'AAAA-0003', issueCode: 'MD-E104' }, { sourceKind: 'text-pdf' });
  log({ status: 'failed', diagnosticId: 'AAAA-0004', issueCode: 'MD-E104' }, { sourceKind: 'docx' });
  log({ status: 'failed', diagnosticId: 'AAAA-0005' }, { cancelled: true });
  log({ status: 'success', diagnosticId: 'AAAA-0006' }, { sourceKind: 'markdown' });
  appendMarkdownSourceApplyRecord({ status: 'success' });
  appendFileSync(join(folder, 'markdown-export.log'), 'not json\n{"event":"old"}\n');
  expect(await readMarkdownExportStats()).toEqual({
    counts: { success: 1, simplified: 1, failed: 2, cancelled: 1, drafts: 1 },
    failures: [
      { sourceKind: 'docx', issueCode: 'MD-E104', count: 1 },
      { sourceKind: 'text-pdf', issueCode: 'MD-E104', count: 1 },
    ],
    recoveredCount: 1,
    ignoredLegacyCount: 1,
    truncated: false,
  });
});

it('reads the end of a long log only, without the line that it cuts', async () => {
  const file = join(folder, 'markdown-export.log');
  appendFileSync(file, `{"event":"old","filler":"${'x'.repeat(3 * 1024 * 1024)}"}\n`);
  appendMarkdownExportOutcome(report, {});
  const stats = await readMarkdownExportStats();
  expect(stats).toMatchObject({ counts: { success: 1 }, ignoredLegacyCount: 0, truncated: true });
});

it('logs nothing of a digest but its beginning', () => {
  appendMarkdownExportOutcome(report, { outputSha256: 'abcdef0123456789' });
  const [line] = readFileSync(join(folder, 'markdown-export.log'), 'utf8').split('\n');
  expect(JSON.parse(line!)).toMatchObject({ outputSha256Prefix: 'abcdef012345', event: 'export-outcome' });
});

it('classifies failed conversions by what came last', () => {
  const renderer = 'safe-flat' as const;
  const candidateFailures = [
    { renderer, errors: [{ code: 'empty-output', message: '' }] },
    { renderer, errors: [{ code: 'page-coverage', message: '' }], reason: 'markitdown_conversion_timeout' },
  ];
  expect(classifyMarkdownExportFailures({ success: false, candidateFailures })).toMatchObject({
    failureCodes: ['page-coverage'],
    renderFailureKinds: ['timeout'],
    candidateFailureCodes: ['empty-output', 'page-coverage'],
  });
  expect(classifyMarkdownExportFailures({ success: true, candidateFailures }).failureCodes).toEqual([]);
});

it.each([
  [{ error: '不可读: /in/a.docx', error_type: 'INPUT_NOT_READABLE' }, '无法读取文档《a.docx》'],
  [{ error: 'bad table', error_type: 'INPUT_NOT_READABLE' }, '无法读取假名表'],
  [{ error: '[Errno 13] Permission denied', error_type: 'EACCES' }, '无法保存回填后的文档《b.docx》'],
  [{ error: 'No such file or directory', error_type: 'ENOENT' }, '找不到保存位置'],
  [{ error: 'x', error_type: 'TIMEOUT' }, '回填超时'],
  [
    { error: '处理 WPS 文档需要安装 WPS Office', error_type: 'LEGACY_OFFICE_CLIENT_MISSING' },
    '需要安装 WPS Office',
  ],
  [{ error: 'Unexpected end', error_type: 'LEGACY_OFFICE_PSEUDONYM_RESTORE_FAILED' }, '回填未完成'],
  [{ error_code: 'ENCRYPTED' }, '《a.docx》设有打开密码'],
  [{ error_code: 'LEGACY_WORD' }, '重新保存为 DOCX'],
  [{}, '回填未完成'],
])('says of a failed restore %j: %s', (answer, text) => {
  expect(describeRestoreFailure(answer, '/in/a.docx', '/out/b.docx')).toContain(text);
});
