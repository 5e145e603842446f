// What an export has brought about, for one document or many, and the headline that sums it up.
import type { TableExportResult, TableFailure } from '#bridge/contract/excel.ts';
import type { MarkdownExportReport, MarkdownReviewTarget } from '#bridge/contract/export.ts';
import type { FileResult } from '#bridge/contract/reports.ts';
import type { TableOperationFailure } from '#renderer/review/model/units/table-operation.ts';
import type { EntityStat } from '#renderer/workbench/kinds/export/export-plan.ts';
import { COPY_FORMATS, type CopyFormat } from '#renderer/workbench/kinds/export/text-copies.ts';
import type { ExportMode, MaskStyle } from '#shared/profiles/desensitization-profile.ts';
import type { TableOutputFormat } from '#shared/tables/workbook.ts';
import type { PartyFreeNames } from '../write/party-free-names.ts';
import { type ManualDraftOutcome, type MarkdownDraft, manualDraftStatusLabel } from './draft-outcome.ts';
import { type ExportNotice, leavesReadableText, needsChecking } from './export-notices.ts';

export interface ExportedDocument {
  id: string;
  fileName: string;
  outputPath: string;
  /** Of the texts that left beside it. */
  copyPaths?: string[];
  /** Of the pseudonym table that was saved with it. */
  mappingPath?: string;
  mode: ExportMode;
  modeLabel: string;
  /** Of a document whose findings were painted over. */
  maskStyle?: MaskStyle;
  sensitiveCount: number;
  entityStats: EntityStat[];
  notices: ExportNotice[];
  markdownReport?: MarkdownExportReport;
  starMaskedNonCoveredNotice?: string;
  /** What the masking report says of this document. */
  report: FileResult;
}

export interface BatchExportFailure {
  /** Of a document, or `MANIFEST_ID`. */
  id: string;
  fileName: string;
  /** Absent when the document's own format failed. */
  copy?: CopyFormat;
  /** Which of several in its own format. */
  version?: string;
  code: string;
  reason: string;
  /** Of a target that could not take the file; no paper names it. */
  place?: string;
  diagnostic?: string;
  markdownReport?: MarkdownExportReport;
  markdownReviewTargets?: MarkdownReviewTarget[];
  markdownDraft?: MarkdownDraft;
  tableFailure?: TableOperationFailure;
  tableFormat?: TableOutputFormat;
  tableIssue?: TableFailure['issue'];
  /** Of a write whose answer was lost. */
  tableRequestId?: string;
  tableHelp?: string;
  /** Should that write turn out to have succeeded. */
  rowOfReceipt?(receipt: TableExportResult): ExportedDocument;
}

export const MANIFEST_ID = 'folder-manifest';

export interface ExportResult {
  exportTime: string;
  outputDir: string;
  items: ExportedDocument[];
  failedItems: BatchExportFailure[];
  names?: PartyFreeNames;
  manualDraftOutcome?: ManualDraftOutcome;
}

export interface Headline {
  tone: 'success' | 'warning' | 'error';
  title: string;
}

export interface ResultDialogProps {
  result: ExportResult;
  /** The review is in no review file, and the dialog asks whether it should be. */
  reviewFileActionRequired: boolean;
  /** What the buttons wait for. */
  saving: 'review-file' | 'report' | 'drafts' | 'leaving' | null;
}

export interface ResultDialogEvents {
  close: [];
  'open-folder': [];
  'save-review-file': [];
  'skip-review-file': [];
  'return-to-review': [];
  'write-report': [];
  'export-drafts': [];
}

/** What has to be said about the copy is said of its document, what must not be overlooked first. */
export function withCopy(own: ExportedDocument, copy: ExportedDocument): ExportedDocument {
  const unsaid = copy.notices.filter(({ title }) => !own.notices.some((said) => said.title === title));
  const isError = ({ tone }: ExportNotice) => Number(tone === 'error');
  return {
    ...own,
    copyPaths: [...(own.copyPaths ?? []), copy.outputPath],
    // A copy saves a table only for tokens that its document's own lacks.
    mappingPath: copy.mappingPath ?? own.mappingPath,
    notices: [...own.notices, ...unsaid].sort((a, b) => isError(b) - isError(a)),
    markdownReport: copy.markdownReport ?? own.markdownReport,
    report: {
      ...own.report,
      processingTime: (own.report.processingTime ?? 0) + (copy.report.processingTime ?? 0),
      ...(copy.report.unmaskedFindings && {
        unmaskedFindings: [...(own.report.unmaskedFindings ?? []), ...copy.report.unmaskedFindings],
      }),
    },
  };
}

/** "主文件已导出；Markdown 未完成：…" */
export function failureTextOf(
  { items, manualDraftOutcome }: ExportResult,
  failure: BatchExportFailure,
): string {
  const { id, copy, version, place = '' } = failure;
  const reason = failure.reason + place;
  if (!copy) return version ? `${version} 未完成：${reason}` : reason;
  const draft = manualDraftOutcome?.drafts[id];
  if (draft && failure.markdownDraft) return `脱敏 Markdown 未生成；${manualDraftStatusLabel(draft.status)}`;
  const isOwnWritten = items.some((item) => item.id === id);
  return `${isOwnWritten ? '主文件已导出；' : ''}${COPY_FORMATS[copy].name} 未完成：${reason}`;
}

const CHECK_LABELS: Readonly<Record<string, string>> = {
  privacy: '脱敏结果',
  content: '内容完整性',
  stability: '结果稳定性',
};

export const markdownFailedCheckLabels = (checks: readonly string[]) =>
  checks.flatMap((check) => CHECK_LABELS[check] ?? []).join('、');

export const hasMarkdownIssue = ({ markdownReport: report }: ExportedDocument) =>
  report !== undefined && (report.status !== 'success' || report.issueCode !== undefined);

/** What somebody has to look at, for those who don't see the dialog: papers and assistants. */
export function openPointsOf(item: ExportedDocument): string[] {
  const titles = item.notices.flatMap(({ tone, title }) => (tone === 'warning' ? title : []));
  const issue = hasMarkdownIssue(item) ? item.markdownReport?.title : undefined;
  return issue ? [...titles, issue] : titles;
}

export function singleHeadline({ items: [item], failedItems }: ExportResult): Headline {
  if (!item) return { tone: 'error', title: '文档尚未导出，审查进度已保留' };
  if (leavesReadableText(item.notices)) return { tone: 'error', title: '文件已生成，但仍有内容未脱敏' };
  if (failedItems.some(({ copy }) => copy !== 'markdown'))
    return { tone: 'warning', title: '部分格式导出失败' };
  if (failedItems.length > 0) {
    const isPdf = item.outputPath.toLowerCase().endsWith('.pdf');
    const title = isPdf ? 'PDF 已导出，脱敏 Markdown 未生成' : '导出完成，Markdown 文档未生成';
    return { tone: 'warning', title };
  }
  if (needsChecking(item.notices)) return { tone: 'warning', title: '导出完成，部分内容需人工核查' };
  if (hasMarkdownIssue(item)) return { tone: 'warning', title: '导出完成，Markdown 文档需注意' };
  return { tone: 'success', title: '导出成功' };
}

export function batchHeadline({ items, failedItems }: ExportResult): Headline {
  const readable = items.filter(({ notices }) => leavesReadableText(notices)).length;
  const unchecked = items.filter(({ notices }) => needsChecking(notices)).length;
  const failed = failedItems.length > 0 ? `${failedItems.length} 项未完成` : '';
  if (items.length === 0) return { tone: 'error', title: '本次文档未导出，审查进度已保留' };
  if (readable > 0) {
    return {
      tone: 'error',
      title: `批量导出结束，${readable} 份文档仍有内容未脱敏${failed && `，${failed}`}`,
    };
  }
  if (failed) return { tone: 'warning', title: `批量导出结束，${failed}` };
  if (unchecked > 0) return { tone: 'warning', title: `批量导出完成，${unchecked} 份文档需人工核查` };
  if (items.some(hasMarkdownIssue)) return { tone: 'warning', title: '批量导出完成，部分 Markdown 需注意' };
  return { tone: 'success', title: '批量导出完成' };
}

export const headlineOf = (result: ExportResult, isBatch: boolean) =>
  isBatch ? batchHeadline(result) : singleHeadline(result);
