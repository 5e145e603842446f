// The written files go to the assistant. The back end checks each of them once more, and refuses what doesn't fit.

import {
  countLowConfidenceEntities,
  countRestorableEntities,
  hasRestorableEntities,
  isDeliverableMarkdownResult,
  runWithVisualFallback,
} from '#renderer/review/policy/delivery-checks.ts';
import { pelno } from '#renderer/shell/back-end.ts';
import { useConfirmStore } from '#renderer/shell/confirm-store.ts';
import { useWorkspaceStore } from '#renderer/shell/workspace-store.ts';
import { askedModeOf } from '#renderer/workbench/detection/asked/asked-options.ts';
import { useDocuments } from '#renderer/workbench/documents/documents.ts';
import { showToast } from '#renderer/workbench/documents/notices.ts';
import { hasReturned, useAiJob } from '#renderer/workbench/job/ai-job.ts';
import { getItemEntities } from '#renderer/workbench/kinds/item-facts.ts';
import { useSaving } from '#renderer/workbench/review-file/saving.ts';
import { isFuzzedAmount } from '#shared/entities/pseudonym-marks.ts';
import { codedError } from '#shared/errors.ts';
import { type ExportNotice, leavesReadableText } from '../result/export-notices.ts';
import { type ExportedDocument, openPointsOf } from '../result/export-result.ts';
import { UNREAD_TABLE } from '../result/unexamined.ts';
import { WRITE_UNCONFIRMED } from '../write/unconfirmed-write.ts';
import type { ConfirmedDocument, WriteRun } from '../write/write-documents.ts';
import { useFormerCopies } from './former-copies.ts';
import { finishJob, giveUp, jobOf, recordFailure, takeDocumentView } from './job-answers.ts';
import type { HandedDocument } from './places.ts';
import { reviewPrintOf } from './review-print.ts';

const LISTED_PLACES = 3;

export interface WrittenDocument extends HandedDocument {
  /** Its versions; the last one has all findings. */
  plans: readonly ConfirmedDocument['plan'][];
  tablePath?: string;
}

interface Delivery {
  document: WrittenDocument;
  written: ExportedDocument;
  exportPath: string;
  mappingPath?: string;
  visualFallback: boolean;
}

/** Writes the pages with their pseudonyms, for a document whose text could not be written. */
export type WritePages = (document: WrittenDocument) => Promise<ExportedDocument>;

async function reportStatistics(
  { item, job, plans }: WrittenDocument,
  written: ExportedDocument,
): Promise<void> {
  const { mode, matches } = plans.at(-1)!;
  const { entityCount, irreversibleCount } = countRestorableEntities(matches);
  // Rules for single types stand for a mode, and the back end takes no other beside them.
  const isOverruled = !!job.redactionOptions?.advanced?.pseudonymRules?.length && mode !== askedModeOf(item);
  const answer = await pelno().aiCollab.reportStatistics({
    jobId: job.jobId,
    statistics: {
      ...countLowConfidenceEntities(getItemEntities(item)),
      entityCount,
      irreversibleCount,
      irreversibleAmountCount: matches.filter(isFuzzedAmount).length,
      ...(!isOverruled && { appliedExportMode: mode }),
      documentCount: 1,
      humanReviewed: useAiJob().aiHumanReviewSecure,
      openPoints: openPointsOf(written),
      leftReadable: written.report.leftReadable,
    },
  });
  // While the assistant works on an earlier copy, the numbers stand.
  if (!answer.success && answer.errorCode === 'INVALID_STATE') return;
  takeDocumentView(jobOf(answer, '脱敏统计未能同步'));
}

/** It can only be mended in the original, so that the user has to know where to look. */
function readableTextReason(notices: readonly ExportNotice[]): string {
  const findings = notices.flatMap(({ tone, findings = [] }) => (tone === 'error' ? findings : []));
  const places = [...new Set(findings.map(({ place }) => place))];
  const listed = places.slice(0, LISTED_PLACES).join('、') + (places.length > LISTED_PLACES ? '等' : '');
  return `脱敏文件中仍有已确认的内容可读（位置：${listed}），未交付 AI；请在原文件中修改后重试，或只要求 Markdown`;
}

const unexaminedTitlesOf = ({ notices }: ExportedDocument): string =>
  notices.flatMap(({ isUnexamined, title }) => (isUnexamined ? title : [])).join('、');

/** Who has reviewed what was found may not know what nothing has looked at. */
async function mayLeaveUnexamined(deliveries: readonly Delivery[]): Promise<boolean> {
  const details = deliveries.flatMap(({ document: { item }, written }) => {
    const titles = unexaminedTitlesOf(written);
    // Of a table without any other gap the user has just said that he has looked at it.
    return titles && titles !== UNREAD_TABLE ? { label: '文档', value: `${item.file.name}：${titles}` } : [];
  });
  if (details.length === 0) return true;
  const answer = await useConfirmStore().open({
    title: '部分内容未经检查',
    description: '以下内容将按原样交给 AI，其中可能有未脱敏的信息。请先返回审查并人工检查，确认后再交付。',
    details,
    confirmText: '已人工检查，继续交付',
    cancelText: '返回审查',
    variant: 'warning',
    prefersCancel: true,
  });
  return answer === true;
}

async function deliveryOf(
  document: WrittenDocument,
  { items, failedItems }: WriteRun,
  writePages: WritePages,
): Promise<Delivery> {
  const { item, places, plans } = document;
  const failures = failedItems.filter(({ id }) => id === item.id);
  const ownFailure = failures.find(({ copy }) => copy !== 'markdown');
  if (ownFailure) throw codedError(ownFailure.code, ownFailure.reason);
  const own = items.find(({ id }) => id === item.id);
  const hasCopy = plans.some((plan) => 'request' in plan && plan.request._exportAsMarkdown);
  // The places were made ready for what the assistant asked for. Pages stand in for a text only with pseudonyms.
  const hasPseudonyms = plans.at(-1)?.mode === 'custom_pseudonym';
  const fallbackPath = hasPseudonyms ? places.visualFallbackOutputPath : undefined;
  const { result, visualFallback } = await runWithVisualFallback(
    async () => {
      const [failure] = failures;
      if (failure || !own)
        throw codedError(failure?.code ?? 'EXPORT_FAILED', failure?.reason ?? '导出未完成');
      return own;
    },
    fallbackPath && hasCopy
      ? async () => (places.originalOutputPath && own ? own : writePages(document))
      : null,
    (written) => !hasCopy || isDeliverableMarkdownResult(written.markdownReport),
  );
  // What the user is told to mend by hand before it goes out never goes out by itself.
  if (leavesReadableText(result.notices))
    throw codedError('TEXT_LEFT_READABLE', readableTextReason(result.notices));
  const unexamined = unexaminedTitlesOf(result);
  if (unexamined && useAiJob().aiAutomaticSecureReview)
    throw codedError('RECOGNITION_INCOMPLETE', `${unexamined}，本文件不自动交付 AI；请改为人工审查`);
  const mappingPath = result.mappingPath ?? document.tablePath;
  if (hasRestorableEntities(plans.at(-1)!.matches) && !mappingPath)
    throw codedError('INVALID_MAPPING', '受保护假名表未生成，不能交付 AI');
  return {
    document,
    written: result,
    mappingPath,
    visualFallback,
    exportPath: visualFallback && fallbackPath ? fallbackPath : places.outputPath,
  };
}

/** After an automatic run the review is the only place where the user can see what has left. */
async function saveReviewFile(path: string): Promise<void> {
  if (await useSaving().saveWithJob(path)) return;
  throw new Error(useWorkspaceStore().lastError?.message || 'QAV 审查工程保存失败，尚未交付 AI');
}

async function release({ document, written, ...delivery }: Delivery): Promise<void> {
  const { item, job, places } = document;
  await reportStatistics(document, written);
  const answer = await pelno().aiCollab.releaseExport({
    jobId: job.jobId,
    safeName: places.safeName,
    reviewPrint: reviewPrintOf(item),
    ...delivery,
  });
  takeDocumentView(jobOf(answer, '协作文件交付失败'));
}

function outcomeText(
  delivered: number,
  restarted: number,
  asPages: number,
  toCheck: number,
  failed: number,
): string {
  const again = restarted > 0 ? `，其中 ${restarted} 份的下一轮从更正稿开始，不含 AI 此前的修改` : '';
  const pages = asPages > 0 ? `，${asPages} 份使用假名 PDF/图片继续审查` : '';
  const replaced = useFormerCopies().areSomeRemoved() ? '，更正前的旧稿已删除' : '';
  const open = toCheck > 0 ? `，其中 ${toCheck} 份有内容未经检查，请人工核查` : '';
  return `已交付 ${delivered} 份假名化文档${open}${pages}${again}${replaced}${failed > 0 ? `，${failed} 份失败，请检查后重试` : ''}`;
}

export async function releaseDocuments(
  documents: readonly WrittenDocument[],
  run: WriteRun,
  writePages: WritePages,
  projectTablePath?: string,
): Promise<void> {
  if (run.stoppedBy) {
    const [{ item }] = run.untried;
    const inHand = documents.find((document) => document.item === item);
    if (run.stoppedBy === 'unconfirmed' && inHand)
      recordFailure(inHand.job.jobId, 'export', WRITE_UNCONFIRMED);
    // Nothing has left. The review is still there, and can be handed over later.
    return;
  }
  const aiJob = useAiJob();
  const deliveries: Delivery[] = [];
  /** Fails the document for which a step fails, and goes on. */
  async function attempt({ item, job }: HandedDocument, step: () => Promise<unknown>): Promise<boolean> {
    try {
      await step();
      return true;
    } catch (error) {
      await giveUp(job.jobId, item.file.name, error);
      return false;
    }
  }
  for (const document of documents)
    await attempt(document, async () => deliveries.push(await deliveryOf(document, run, writePages)));

  if (!(await mayLeaveUnexamined(deliveries))) {
    // They lie where the assistant reads. The places are made ready anew, and so without them.
    for (const { document } of deliveries)
      await pelno().aiCollab.prepareExport({ jobId: document.job.jobId });
    return;
  }

  const [first] = deliveries;
  if (first && aiJob.aiAutomaticSecureReview) await saveReviewFile(first.document.places.reviewOutputPath);
  const delivered: Delivery[] = [];
  for (const delivery of deliveries)
    if (await attempt(delivery.document, () => release(delivery))) delivered.push(delivery);

  const job = await finishJob(projectTablePath ?? first?.mappingPath);
  if (!job) return;
  useDocuments().hasNewWork = false;
  await aiJob.handleAiCollabJob(job);
  const views = job.documents?.length ? job.documents : [job];
  const failed = views.filter(({ status }) => status === 'failed').length;
  const asPages = views.filter(({ sanitizedArtifact }) => sanitizedArtifact?.fallbackReason).length;
  const toCheck = delivered.filter(({ written }) => openPointsOf(written).length > 0).length;
  const restarted = delivered.filter(({ document }) => hasReturned(document.job)).length;
  const text = outcomeText(delivered.length, restarted, asPages, toCheck, failed);
  showToast(text, failed + restarted + asPages + toCheck > 0 ? 'warning' : 'success');
}
