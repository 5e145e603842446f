// The export statistics that the page shows, counted from the end of the local log.
import { open } from 'node:fs/promises';
import { join } from 'node:path';
import type { MarkdownExportStats } from '#bridge/contract/export.ts';
import { getUserDataPath } from '#main/base/paths.ts';
import { codeOf } from '#shared/errors.ts';
import { isRecord } from '#shared/unknown-values.ts';
import { MARKDOWN_EXPORT_LOG } from './export-logs.ts';

const READ_BYTES = 2 * 1024 * 1024;
const DIAGNOSTIC_ID = /^[A-Za-z0-9-]{8,16}$/;
const ISSUE_CODE = /^MD-E\d{3}$/;
const SOURCE_KINDS: readonly unknown[] = [
  'docx',
  'pdf',
  'text-pdf',
  'mixed-pdf',
  'scanned-pdf',
  'image',
  'markdown',
];

type LogRecord = Record<string, unknown>;

export async function readMarkdownExportStats(): Promise<MarkdownExportStats> {
  let text: string;
  let isCut: boolean;
  try {
    const file = await open(join(getUserDataPath(), MARKDOWN_EXPORT_LOG), 'r');
    try {
      const { size } = await file.stat();
      const start = Math.max(0, size - READ_BYTES);
      const { buffer, bytesRead } = await file.read(Buffer.alloc(size - start), 0, size - start, start);
      text = buffer.toString('utf8', 0, bytesRead);
      isCut = start > 0;
    } finally {
      await file.close();
    }
  } catch (error) {
    if (codeOf(error) === 'ENOENT') return summarizeMarkdownExportLog([], false);
    throw new Error('导出统计暂时无法读取，请稍后刷新。', { cause: error });
  }
  const lines = text.split('\n');
  return summarizeMarkdownExportLog(isCut ? lines.slice(1) : lines, isCut);
}

function parseRecord(line: string): LogRecord | undefined {
  try {
    const record: unknown = JSON.parse(line);
    return isRecord(record) ? (record as LogRecord) : undefined;
  } catch {
    return undefined;
  }
}

const isFilledList = (value: unknown): boolean => Array.isArray(value) && value.length > 0;

function summarizeMarkdownExportLog(lines: readonly string[], truncated: boolean): MarkdownExportStats {
  const counts = { success: 0, simplified: 0, failed: 0, cancelled: 0, drafts: 0 };
  const failures = new Map<string, MarkdownExportStats['failures'][number]>();
  const seen = new Set<string>();
  let recoveredCount = 0;
  let ignoredLegacyCount = 0;

  const countFailure = (record: LogRecord) => {
    const sourceKind = SOURCE_KINDS.includes(record.sourceKind) ? String(record.sourceKind) : 'unknown';
    const issueCode = ISSUE_CODE.test(String(record.issueCode)) ? String(record.issueCode) : 'unknown';
    const key = `${sourceKind} ${issueCode}`;
    const failure = failures.get(key) ?? { sourceKind, issueCode, count: 0 };
    failure.count += 1;
    failures.set(key, failure);
  };

  for (const line of lines) {
    const record = parseRecord(line);
    if (!record) continue;
    const { event, status, diagnosticId } = record;
    if (event !== 'export-outcome' && event !== 'manual-draft') {
      if (event !== 'source-apply') ignoredLegacyCount += 1;
      continue;
    }
    if (record.sourceKind === 'markdown') continue;
    if (typeof diagnosticId !== 'string' || !DIAGNOSTIC_ID.test(diagnosticId)) continue;
    const key = `${event} ${diagnosticId}`;
    if (seen.has(key)) continue;
    seen.add(key);

    if (event === 'manual-draft') {
      counts.drafts += 1;
    } else if (status === 'success' || status === 'degraded') {
      counts[status === 'success' ? 'success' : 'simplified'] += 1;
      const hadFailures =
        isFilledList(record.candidateFailureCodes) || isFilledList(record.candidateRenderFailureKinds);
      if (hadFailures) recoveredCount += 1;
    } else if (status === 'cancelled') {
      counts.cancelled += 1;
    } else if (status === 'failed') {
      counts.failed += 1;
      countFailure(record);
    }
  }
  return {
    counts,
    failures: [...failures.values()].sort(
      (a, b) => b.count - a.count || (a.sourceKind < b.sourceKind ? -1 : Number(a.sourceKind > b.sourceKind)),
    ),
    recoveredCount,
    ignoredLegacyCount,
    truncated,
  };
}
