// What the rail and the placeholder say about a document.

import { documentRailStatus, type ReviewRailDocument } from '#renderer/review/components/document-rail.ts';
import {
  buildOrgExemptionLedger,
  exemptedCategoryLabels,
  orgExemptionContext,
} from '#renderer/review/model/org-exemption.ts';
import type { ReviewEntity } from '#renderer/review/model/review-entity.ts';
import { isLiveReviewEntity } from '#shared/workspace/finding-origin.ts';
import { type BatchItem, isBeingDetected, pageDraftOf, type ReviewDraft } from '../documents/batch-item.ts';
import { baseNameOf } from '../documents/document-names.ts';
import { missingRulesNoteOf, onlyRulesNoteOf } from '../documents/unchecked-parts.ts';
import { useOrgExemptions } from '../job/org-exemptions.ts';
import { resolveItemProfile } from '../job/profile-in-force.ts';
import { DOCUMENT_KINDS, kindOf } from './document-kinds.ts';

/** The rail of a large batch is drawn far more often than a draft is replaced. */
const listedByDraft = new WeakMap<ReviewDraft, ReviewEntity[]>();
const countByList = new WeakMap<readonly object[], { count: number; settings: readonly unknown[] }>();

export function getItemEntities(item: BatchItem): ReviewEntity[] {
  const draft = item.reviewDraft;
  if (!draft) return [];
  const listed = listedByDraft.get(draft) ?? kindOf(item).listed(draft, item).filter(isLiveReviewEntity);
  listedByDraft.set(draft, listed);
  return listed;
}

export function countSensitiveEntities(item: BatchItem): number {
  const list = item.reviewDraft?.entities;
  if (!list) return 0;
  // Not the parties, which each further document of a batch adds to: the whole batch would be counted anew.
  const settings = [useOrgExemptions().run, resolveItemProfile(item), pageDraftOf(item)?.deletedPageNumbers];
  const known = countByList.get(list);
  if (known && settings.every((setting, at) => setting === known.settings[at])) return known.count;
  const count = kindOf(item).countMarks(item, () => withoutExempted(getItemEntities(item), item));
  countByList.set(list, { count, settings });
  return count;
}

/** Without the organisations that stay readable, as in the list beside the document. */
export function withoutExempted(listed: ReviewEntity[], item: BatchItem): ReviewEntity[] {
  const { inForce } = useOrgExemptions();
  const profile = resolveItemProfile(item);
  if (exemptedCategoryLabels(profile, inForce).length === 0) return listed;
  return buildOrgExemptionLedger(listed, orgExemptionContext(profile, inForce, new Set())).entities;
}

/** What detection has not looked at; empty when that is nothing, but for the pictures of a text. */
export function uncheckedNoteOf(item: BatchItem): string {
  return [missingRulesNoteOf(item), onlyRulesNoteOf(item), kindOf(item).uncheckedNote(item)]
    .filter(Boolean)
    .join('；');
}

function unreadPicturesNoteOf(item: BatchItem): string {
  const count = kindOf(item).unreadPictures(item);
  const { status } = item.docxImageScan;
  if (count === 0) return '';
  if (status === 'error') return `正文识别已完成，${count} 张图片识别失败；请人工核查`;
  if (status === 'canceled') return `正文识别已完成，${count} 张图片识别已取消；请人工核查`;
  return `正文识别已完成，另有 ${count} 张图片尚未识别；可人工核查`;
}

/** Empty when the findings can be relied on. */
const gapsOf = (item: BatchItem): string =>
  [unreadPicturesNoteOf(item), uncheckedNoteOf(item)].filter(Boolean).join('；');

export function batchItemStatusText(item: BatchItem): string {
  const { detectStatus, streamMessage } = item;
  if (detectStatus === 'error') return '识别失败';
  if (detectStatus === 'canceled') return '识别已停止';
  if (detectStatus === 'queued' || detectStatus === 'idle') return streamMessage || '排队中';
  if (detectStatus !== 'ready') return streamMessage || (item.documentText ? '高亮补全中' : '文字识别中');
  return gapsOf(item) || '可人工审查';
}

/** `name`: what tells it from the other documents. */
export function railDocumentOf(
  item: BatchItem,
  isActive: boolean,
  name = item.file.name,
): ReviewRailDocument {
  const { id, fileKind, detectStatus } = item;
  const isQueued = detectStatus === 'queued';
  const status = batchItemStatusText(item);
  return {
    id,
    name: baseNameOf(name),
    kind: fileKind,
    icon: DOCUMENT_KINDS[fileKind].icon,
    ready: detectStatus === 'ready',
    warning: detectStatus === 'canceled' || (detectStatus === 'ready' && gapsOf(item) !== ''),
    error: detectStatus === 'error',
    blockedBy: isQueued && !isActive ? '暂不可切换' : undefined,
    count: countSensitiveEntities(item),
    phase: documentRailStatus(detectStatus),
    status: isBeingDetected(item) ? '识别中' : isQueued ? '排队中' : status,
    statusDetail: item.detectError || status,
  };
}
