// What the user adds, deletes or corrects in all documents at once.
import { defineStore } from 'pinia';
import { useProjectModeStore } from '#renderer/project/pseudonyms/project-mode.ts';
import { entityPseudonymKey, textOfKey } from '#renderer/review/model/entity-keys.ts';
import { useFeedback } from '#renderer/review/screen/feedback.ts';
import type {
  OcrCorrectionSummary,
  OcrTextCorrectionRequest,
  TypedText,
} from '#renderer/review/screen/view-contract.ts';
import { type ConfirmDetail, useConfirmStore } from '#renderer/shell/confirm-store.ts';
import { useToastStore } from '#renderer/shell/toast-store.ts';
import { yieldToPage } from '#renderer/shell/yield-to-page.ts';
import { isBeingDetected, type ReviewDraft } from '#renderer/workbench/documents/batch-item.ts';
import { useDocuments } from '#renderer/workbench/documents/documents.ts';
import { useReviewRules } from '#renderer/workbench/documents/review-rules.ts';
import { useSession } from '#renderer/workbench/documents/session.ts';
import type { Addition } from '#renderer/workbench/kinds/audit/document-audit.ts';
import { kindOf } from '#renderer/workbench/kinds/document-kinds.ts';
import { getItemEntities } from '#renderer/workbench/kinds/item-facts.ts';
import { useMappingSync } from '../mapping-sync.ts';
import { useProjectNotice } from '../project-notice.ts';
import { useTokenEdits } from '../token-edits.ts';
import { additionsOf, isReviewed, type ReviewedItem, reviewedItems, wantedTextOf } from './document-edits.ts';
import {
  applyProjectCorrection,
  correctionRequestKey,
  type ProjectOcrCorrectionPlan,
  planProjectCorrection,
} from './ocr-correction.ts';
import { projectStep } from './project-step.ts';
import { blackListTest } from './rule-set-edits.ts';

/**
 * Text and type to add wherever the reviewed documents contain them. Without source 'panel', a
 * total above one place is confirmed first.
 */
export interface ProjectAddition extends TypedText {
  /** A request of the project panel is not asked about again. */
  source?: 'panel';
}

/**
 * Names what to delete by ready-made keys, by text and type together, or by both. Text without
 * type, or type without text, selects nothing, though text can still serve as the label in the
 * question.
 */
export interface ProjectDeletion extends Partial<TypedText> {
  /** "name_cn:张三" */
  keys?: readonly string[];
  /** How the question names them. */
  label?: string;
  /** How many entries the user chose, where that is not the number of keys. */
  items?: number;
  /** Tells afterwards how many were deleted. */
  stageFeedback?: boolean;
  /** "panel": asked for by the list of pseudonyms of a review. */
  feedback?: 'panel';
}

/**
 * One split to take back. An empty fileNames list is allowed and shown as the current file.
 */
export interface SplitUndo {
  originalKey: string;
  splitToken: string;
  label: string;
  fileNames: readonly string[];
}

/**
 * The rows shown in the question before adding or deleting, so both state their extent in the same
 * form.
 */
const extentDetails = (content: string, fileCount: number, count: number): ConfirmDetail[] => [
  { label: '实体内容', value: content },
  { label: '涉及文件', value: `${fileCount} 份` },
  { label: '合计数量', value: `${count} 处` },
];

/**
 * Additions and deletions follow one pattern: count the effect, ask, apply to each item through
 * one project step, record that step, then rebuild the mapping. Corrections and undone splits
 * change state elsewhere but end in the same rebuild.
 */
export const useProjectEdits = defineStore('workbench-project-edits', () => {
  const documents = useDocuments();
  const session = useSession();
  const project = useProjectModeStore();
  const mapping = useMappingSync();
  const tokenEdits = useTokenEdits();
  const notice = useProjectNotice();
  const confirm = useConfirmStore();
  const toast = useToastStore();
  const rules = useReviewRules();
  // The plan of the latest preview, kept so that applying can reuse it. It is shared by all
  // callers of the store and dropped on apply and on session reset.
  let lastCorrectionAnalysis: ProjectOcrCorrectionPlan | null = null;

  function tellOfIncomplete(names: readonly string[]): void {
    if (names.length > 0)
      toast.warning('部分文档未能完整检查，请人工核查', { description: names.join('、') });
  }

  // Searches the reviewed documents one after another and prepares additions without changing any
  // draft. Documents with nothing to add are left out: counts of 2, 0 and 1 in three files give
  // two additions with a total of 3.
  async function additionsFor(wanted: TypedText) {
    const additions: { item: ReviewedItem; addition: Addition; count: number }[] = [];
    const items = reviewedItems();
    // Documents not yet reviewed cannot be searched, so they are reported together with those
    // whose search has gaps or fails.
    const incomplete = documents.batchItems.filter((item) => !isReviewed(item)).map(({ file }) => file.name);
    for (const item of items) {
      // Gives the page a turn before each document, so a long batch does not hold up the screen.
      await yieldToPage();
      const { audit } = kindOf(item);
      try {
        const { places, gaps } = await audit.find(item, item.reviewDraft, wanted);
        // Gaps are noted before the empty check, because a document with gaps and no places found
        // still has to be reported. It can also be listed here and yield additions.
        if (gaps.length > 0) incomplete.push(item.file.name);
        if (places.length === 0) continue;
        const addition = await audit.prepareAdditions(item, [{ ...wanted, places, origin: 'add' }]);
        // Places found are not yet places added, so the addition is tried on the draft and only
        // its real effect is counted.
        const count = additionsOf(item, (draft) => addition.addTo(draft));
        if (count > 0) additions.push({ item, addition, count });
      } catch {
        // One failing document must not end the search in the others. It is named to the user
        // instead.
        incomplete.push(item.file.name);
      }
    }
    return { additions, incomplete };
  }

  /** As an addition within one document does. What is still queued learns it from the corrections of the review. */
  function tellRunningDetection(wanted: TypedText): void {
    const item = documents.batchItems.find(isBeingDetected);
    // Without a request id there is no run to address the rule to.
    if (!item?.detectRequestId) return;
    const run = { requestId: item.detectRequestId, runtimeSessionId: item.detectSessionId ?? undefined };
    void useFeedback({ fileName: item.file.name, ...run }).sendRuntimeRuleUpdate(wanted, 'project');
  }

  async function addEntityAcrossProject({ source, ...request }: ProjectAddition): Promise<void> {
    const wanted = wantedTextOf(request);
    if (!project.isUnifiedMode || !wanted.text) return;
    // Remembered because the search awaits; if the session has changed by the time it returns, its
    // results belong to documents of the earlier one and are dropped.
    const sessionId = session.id;
    // Pictures and scans take seconds.
    notice.show(`正在全部文档中查找「${wanted.text}」…`);
    const { additions, incomplete } = await additionsFor(wanted);
    if (session.id !== sessionId) return;
    tellOfIncomplete(incomplete);
    const total = additions.reduce((sum, { count }) => sum + count, 0);
    // A single place is added without a question, and so is a total of 0, which only leads to the
    // notice below.
    if (source !== 'panel' && total > 1) {
      const answer = await confirm.open({
        title: '项目内全部添加',
        description: '将在本项目所有文档中补录该实体，是否确认？',
        confirmText: '确认添加',
        cancelText: '取消',
        icon: 'plus',
        details: extentDetails(wanted.text, additions.length, total),
      });
      if (answer !== true) return;
    }
    // Sent even when the total is 0, since the document still being detected was not part of the
    // search.
    tellRunningDetection(wanted);
    if (total === 0) return notice.show(`全部文档中没有需要补录的「${wanted.text}」`);
    const step = projectStep();
    for (const { item, addition } of additions) {
      // The user may have removed a document while the question was open, so membership is checked
      // again before its draft is touched.
      if (documents.batchItems.includes(item)) step.apply(item, (draft) => addition.addTo(draft));
    }
    step.record();
    await mapping.rebuildUnifiedMapping();
    notice.show(`已补录「${wanted.text}」：${additions.length} 份文档，${total} 处`);
  }

  async function deleteEntityAcrossProject(request: ProjectDeletion): Promise<void> {
    const { text = '', type = '', label, items, stageFeedback, feedback } = request;
    // Stays empty unless both parts are given; the filter below then drops it. A key that is also
    // in the request counts once in the set.
    const own = text && type ? entityPseudonymKey({ text, type }) : '';
    const keys = new Set([...(request.keys ?? []), own].filter(Boolean));
    if (!project.isUnifiedMode || keys.size === 0) return;
    const isMeant = (entity: { type: string; text: string }) => keys.has(entityPseudonymKey(entity));
    // Ids are taken from the draft passed in, and entities already deleted are skipped so they are
    // not rejected again.
    const idsOf = ({ entities }: ReviewDraft) =>
      new Set(entities.flatMap((entity) => (!entity.deleted && isMeant(entity) ? entity.id : [])));

    const found = reviewedItems()
      .map((item) => ({ item, count: getItemEntities(item).filter(isMeant).length }))
      .filter(({ count }) => count > 0);
    if (found.length === 0) return;
    const total = found.reduce((sum, { count }) => sum + count, 0);
    // A match with the black list does not stop the deletion, it only adds a warning to the
    // question.
    const isListed = [...keys].map(textOfKey).some(blackListTest(rules.inForce));
    const warning = '其中有黑名单内容，之后添加的文档仍会将其脱敏；如需保留原文，请同时从黑名单中移除。';
    const answer = await confirm.open({
      title: '项目内全部删除',
      description: `将在本项目所有文档中删除该实体，是否确认？${isListed ? warning : ''}`,
      confirmText: '确认删除',
      cancelText: '取消',
      variant: 'danger',
      details: extentDetails(label || text || [...keys].join(' / '), found.length, total),
    });
    if (answer !== true) return;

    const step = projectStep();
    // The items are read afresh rather than taken from the count above, because the question was
    // awaited in between.
    for (const item of reviewedItems()) {
      const { audit } = kindOf(item);
      step.apply(item, (draft) => {
        // Computed inside the step, from the draft being changed. A draft without a match is
        // returned as the same object.
        const ids = idsOf(draft);
        return ids.size > 0 ? audit.reject(draft, ids, item) : draft;
      });
    }
    step.record();
    await mapping.rebuildUnifiedMapping();
    if (!stageFeedback) return;
    // With 5 entries chosen and 8 keys this reads 5, and the longer notice adds the 8. A missing
    // or zero items falls back to the number of keys.
    const deleted = `已删除 ${items || keys.size} 项`;
    notice.show(feedback === 'panel' ? deleted : `${deleted}（${keys.size} 条映射）`);
  }

  async function confirmUnsplit({ originalKey, splitToken, label, fileNames }: SplitUndo): Promise<void> {
    const answer = await confirm.open({
      title: '还原拆分',
      description: '还原后，该敏感信息会重新并入统一识别结果。是否确认？',
      confirmText: '确认还原',
      cancelText: '取消',
      details: [
        { label: '敏感信息', value: label },
        { label: '涉及文件', value: fileNames.join('、') || '当前文件' },
      ],
    });
    if (answer !== true) return;
    // The rebuild comes last, once the merge is made and the key is noted as changed.
    project.mergeBack(originalKey, splitToken);
    tokenEdits.noteChange([originalKey]);
    await mapping.rebuildUnifiedMapping();
  }

  /** What was counted in the preview is carried out, unless a document has changed since. */
  async function handleProjectOcrTextCorrection(
    request: OcrTextCorrectionRequest,
    phase: 'preview' | 'apply',
  ): Promise<OcrCorrectionSummary> {
    // With no plan kept, requestKey is undefined and cannot match, so a new plan is made.
    const known = lastCorrectionAnalysis;
    const isCurrent =
      known?.requestKey === correctionRequestKey(request) && known.revision === documents.revision;
    const plan = isCurrent ? known : await planProjectCorrection(request, documents.activeBatchItem);
    // A preview keeps its plan; applying clears it, so a second apply plans again.
    lastCorrectionAnalysis = phase === 'preview' ? plan : null;
    // A reused plan had its incomplete documents reported when it was made, so they are not
    // reported twice.
    if (!isCurrent) tellOfIncomplete(plan.incomplete);
    if (phase === 'preview') return plan.summary;
    tellRunningDetection({ text: request.correctedText, type: request.targetType });
    // The summary returned is that of the actual change and can differ from the preview if the
    // plan had to be made anew.
    const summary = applyProjectCorrection(request, plan);
    await mapping.rebuildUnifiedMapping();
    return summary;
  }

  session.onReset(() => {
    lastCorrectionAnalysis = null;
  });

  return {
    addEntityAcrossProject,
    deleteEntityAcrossProject,
    confirmUnsplit,
    handleProjectOcrTextCorrection,
  };
});
