// A reviewed Markdown file stays the file that it was: only the reviewed places change.
import { readFile } from 'node:fs/promises';
import type { MarkdownExportReport } from '#bridge/contract/export.ts';
import type { MarkdownDocument } from '#main/markdown/markdown-input-adapter.ts';
import { MarkdownSourceWriter } from '#main/markdown/markdown-source-writer.ts';
import { readMarkdownDocument, writeMarkdownDocument } from '#main/markdown/markdown-thread.ts';
import type { MarkdownSourceOperation } from '#main/markdown/reviewed-document.ts';
import { findOverlappingSpans } from '#main/markdown/source-mapping.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { isMarkedPseudonym } from '#shared/entities/pseudonym-marks.ts';
import { codedError } from '#shared/errors.ts';
import type { MarkdownSourceWriteReport } from '#shared/markdown/write-report.ts';
import { appendMarkdownSourceApplyRecord } from '../export-logs.ts';
import { exportModeUsesPseudonyms } from '../pseudonym-plan.ts';
import { findUnmaskedTexts } from './confirmed-texts.ts';
import {
  assignPseudonyms,
  hasPseudonym,
  saveMarkdownPseudonymTable,
  withRestoreGroups,
} from './pseudonyms.ts';
import { reviewTargetsOf } from './review-targets.ts';
import { markdownCommitOptions } from './save-dialogs.ts';
import { type ApplyTask, keepTrackOf, type PreparedOutput } from './task.ts';

/** Masked on purpose in a pseudonymised document. */
const MASKED_ON_PURPOSE: readonly unknown[] = ['no-original-mask', 'no-original-star', 'star-fallback'];
/** 【姓名001】 */
const BRACKETED_TOKEN = /【[^】]{1,24}】/;

export async function prepareMarkdownSource(task: ApplyTask): Promise<PreparedOutput> {
  const { request, fileName, source } = task;
  const mode = request.pseudonymExportMode;
  task.report({
    fileName,
    type: 'start',
    stage: 'validate',
    percent: 10,
    message: '正在验证 Markdown 源码与审查状态…',
  });
  const parsed = await readMarkdownDocument(fileName, source.buffer, {
    expectedHash: request.markdownScanTextSha256,
    signal: task.signal,
  });
  const assigns = exportModeUsesPseudonyms(mode, request.enablePseudonymization === true);
  const reviewed =
    assigns && !request.reviewedPseudonymPlan ? assignPseudonyms(request.matches) : request.matches;
  const matches = withRestoreGroups(reviewed, parsed.scanText);
  if (exportModeUsesPseudonyms(mode, false)) assertPseudonymsApplied(matches);
  const pseudonymTable = await saveMarkdownPseudonymTable(task, matches);
  task.report({
    fileName,
    type: 'page',
    stage: 'mask',
    percent: 60,
    message: '正在执行 Markdown 源码安全写回…',
  });

  return {
    matches,
    pseudonymTable,
    async write(outputPath) {
      const written = await new MarkdownSourceWriter().writeFile(
        outputPath,
        {
          ...parsed,
          operations: sourceOperations(matches, parsed),
          fullStar: mode === 'full_star',
          blockerDecisions: request.markdownBlockerDecisions ?? [],
        },
        markdownCommitOptions(task),
        (input) => writeMarkdownDocument(input, task.signal),
      );
      const { report } = written;
      if (!written.success) {
        const issues = report.issues.map(
          ({ code, operationId, message }) => `${code}${operationId ? `(${operationId})` : ''}: ${message}`,
        );
        throw codedError('MARKDOWN_SOURCE_WRITE_BLOCKED', issues.join('；') || 'Markdown 安全写回未通过', {
          markdownSourceWriteReport: report,
          markdownReviewTargets: reviewTargetsOf(
            matches,
            report.issues.flatMap(({ operationId }) => operationId ?? []),
          ),
        });
      }
      const finalPath = written.outputPath || outputPath;
      appendMarkdownSourceApplyRecord({
        status: 'success',
        pseudonymMode: mode ?? 'legacy',
        rendererRequestedPseudonym: request.enablePseudonymization === true,
        mainProcessAppliedPseudonym: assigns,
        inputMatchCount: request.matches.length,
        pseudonymMatchCount: matches.filter(hasPseudonym).length,
        operationCount: report.operationCount,
        appliedOperationCount: report.appliedOperationCount,
        outputSha256: report.outputSha256,
      });
      keepTrackOf(task, finalPath);
      task.report({
        fileName,
        type: 'done',
        stage: 'finalize',
        percent: 100,
        message: 'Markdown 脱敏文件生成完成',
      });
      const unmaskedFindings = await findUnmaskedTexts(task, await readFile(finalPath, 'utf8'), matches);
      return {
        outputPath: finalPath,
        result: {
          markdownReport: reportOf(report, parsed.unreadCount),
          markdownSourceWriteReport: report,
          ...(unmaskedFindings.length > 0 && { unmaskedFindings }),
        },
      };
    },
  };
}

/** A pseudonymised file must not leave with half of its pseudonyms, or with one that no table knows. */
function assertPseudonymsApplied(matches: readonly PIIMatch[]): void {
  const isIncomplete = matches.some((match) =>
    isMarkedPseudonym(match)
      ? !match.masked
      : !MASKED_ON_PURPOSE.includes(match.meta?.pseudonymCoverage) &&
        BRACKETED_TOKEN.test(match.masked ?? ''),
  );
  if (isIncomplete) {
    throw codedError('MARKDOWN_PSEUDONYM_MODE_NOT_APPLIED', 'Markdown 假名化模式未完整应用，本次已停止导出');
  }
}

function sourceOperations(
  matches: readonly PIIMatch[],
  { sidecar }: MarkdownDocument,
): MarkdownSourceOperation[] {
  return matches.map((match, index) => {
    const { id, matchId } = match as { id?: unknown; matchId?: unknown };
    const span = { scanStart: match.position.start, scanEnd: match.position.end };
    const [region] = findOverlappingSpans(sidecar.regions, span);
    return {
      operationId: String(id || matchId || `markdown-operation-${index + 1}`),
      original: match.original || match.text || '',
      replacement: match.masked ?? '',
      ...span,
      region: match.meta?.region ?? region?.kind ?? 'text',
      entityType: match.type ?? '',
    };
  });
}

/** `unreadCount`: places that the reading of an older review had left out. */
function reportOf(report: MarkdownSourceWriteReport, unreadCount = 0): MarkdownExportReport {
  const plainCount = report.plainBlockCount ?? 0;
  const diagnosticId = report.outputSha256.slice(0, 8).toUpperCase();
  const emptied =
    unreadCount > 0
      ? `这份审查由较早的版本完成，当时没有读取代码块名称、注释等 ${unreadCount} 处，其中的内容已移除；如需保留，请重新识别原文件。`
      : '';
  if (report.format === 'plain-text') {
    return {
      status: 'degraded',
      diagnosticId,
      title: 'Markdown 已简化格式导出',
      message: `已按完整审查文本生成简化 Markdown，脱敏结果已核对。${emptied}`,
    };
  }
  const plain = plainCount > 0 ? `其中 ${plainCount} 段未能保留原有格式，已按审查文本写入。` : '';
  return {
    status: emptied ? 'degraded' : 'success',
    diagnosticId,
    title: emptied ? 'Markdown 已导出，部分内容已移除' : 'Markdown 已导出',
    message: `审查结果已写入，图片、非表格 HTML 标签和链接目标已移除。${plain}${emptied}`,
  };
}
