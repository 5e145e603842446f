// Which documents may be written for the assistant. What nobody has looked at in the written files is known only then
// (`release.ts`).

import { useConfirmStore } from '#renderer/shell/confirm-store.ts';
import { askedModeOf } from '#renderer/workbench/detection/asked/asked-options.ts';
import { useFurtherRecognition } from '#renderer/workbench/detection/further-recognition.ts';
import { type BatchItem, pageDraftOf, sheetDraftOf } from '#renderer/workbench/documents/batch-item.ts';
import { useDocuments } from '#renderer/workbench/documents/documents.ts';
import { exportModeFlags } from '#renderer/workbench/documents/export-modes.ts';
import { unreadKeptPagesOf } from '#renderer/workbench/documents/unchecked-parts.ts';
import { useActiveReview } from '#renderer/workbench/hosting/active-review.ts';
import { hasReturned, takesCopies, useAiJob } from '#renderer/workbench/job/ai-job.ts';
import { kindOf } from '#renderer/workbench/kinds/document-kinds.ts';
import type { AiCollabJobView } from '#shared/aicollab/job-view.ts';
import { useFormerCopies } from './former-copies.ts';
import { isCorrected } from './review-print.ts';

/** Answers why it may not leave yet. */
function assessAiDeliveryReadiness(item: BatchItem): string | undefined {
  if (sheetDraftOf(item)?.automaticDetectionIncomplete)
    return '表格尚未完成自动识别，请先人工审查；本文件不自动交付 AI';
  if (!pageDraftOf(item)) return undefined;
  if (!item.documentText.trim() || !item.canonicalDocument?.text.trim())
    return '未取得完整的可审查文本，本文件不自动交付 AI';
  if (unreadKeptPagesOf(item).length === 0) return undefined;
  return item.fileKind === 'image'
    ? '图片不够清晰，文字未能可靠识别，本文件不交付 AI'
    : 'PDF 仍有未完成 OCR 的页面，本文件不交付 AI';
}

/** In an automatic run nobody else has them read. */
async function reasonOfUnreadPictures(item: BatchItem): Promise<string | undefined> {
  const { unreadPictures } = kindOf(item);
  if (unreadPictures(item) === 0) return undefined;
  await useFurtherRecognition().recognizeDocxImages(item);
  return unreadPictures(item) > 0 ? '文档图片未完成识别，本文件不自动交付 AI' : undefined;
}

async function isTableReviewed(item: BatchItem): Promise<boolean> {
  const ranges = sheetDraftOf(item)?.recognitionProgress?.ranges ?? [];
  const open = ranges.filter(({ status }) => status !== 'complete').length;
  const answer = await useConfirmStore().open({
    title: '确认表格人工审查',
    description:
      open > 0
        ? `本表仍有 ${open} 个范围未完成自动识别。确认已经人工审查这些范围，再交付给 AI。`
        : '本表尚未完成自动识别。确认已经完成所需人工审查，再交付给 AI。',
    details: [{ label: '文档', value: item.file.name }],
    confirmText: '已人工审查，继续交付',
    cancelText: '返回审查',
    variant: 'warning',
  });
  return answer === true;
}

/** What the assistant has answered is settled, unless it was corrected since: for the next round, if there can be one. */
async function mayTakeCopy(item: BatchItem, job: AiCollabJobView): Promise<boolean> {
  if (takesCopies(job)) return true;
  if (!hasReturned(job) || !isCorrected(item, job)) return false;
  if (job.status === 'round_completed') return true;
  await useFormerCopies().withdraw(job);
  return false;
}

/** The others are marked as failed. null: the user goes back to a table that needs more review. */
export async function documentsToHandOver(): Promise<BatchItem[] | null> {
  const documents = useDocuments();
  const aiJob = useAiJob();
  const kept: BatchItem[] = [];
  for (const item of documents.batchItems.filter(({ detectStatus }) => detectStatus === 'ready')) {
    const job = aiJob.findAiJobDocument(item);
    // What the user has added for a look stays here.
    if (!job || !(await mayTakeCopy(item, job))) continue;
    let reason = assessAiDeliveryReadiness(item);
    if (reason && sheetDraftOf(item) && aiJob.aiHumanReviewSecure) {
      if (!(await isTableReviewed(item))) {
        await useActiveReview().showDocument(item);
        return null;
      }
      reason = undefined;
    }
    if (aiJob.aiAutomaticSecureReview) reason ??= await reasonOfUnreadPictures(item);
    const mustComeBack = job.redactionOptions?.taskMode === 'ai_process_restore';
    if (mustComeBack && !exportModeFlags(askedModeOf(item)).pseudonym)
      reason ??= '不可逆遮罩无法完整回填，请改用假名化';
    if (reason) {
      item.detectStatus = 'error';
      item.detectError = reason;
      documents.markChanged(item);
      if (hasReturned(job)) await useFormerCopies().withdraw(job);
    } else kept.push(item);
  }
  return kept;
}
