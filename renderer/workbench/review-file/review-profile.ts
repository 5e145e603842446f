// Another profile in an open review. It holds for its documents alone and is saved with them; new reviews begin under
// the profile that is in use for them.

import { defineStore } from 'pinia';
import { amountDisplayOf } from '#renderer/review/model/amounts/render-amount.ts';
import { dataOf, pelno } from '#renderer/shell/back-end.ts';
import { useConfirmStore } from '#renderer/shell/confirm-store.ts';
import { useProfilesStore } from '#renderer/shell/profiles/profiles-store.ts';
import { modeWork } from '#renderer/views/sheet-review/draft/pseudonym-sync.ts';
import { fieldsBetween } from '#renderer/views/sheet-review/draft/review-draft.ts';
import type { ExcelReviewDraft } from '#renderer/views/sheet-review/sheet-review-contract.ts';
import { useEntityScope } from '../detection/entity-scope.ts';
import { type BatchItem, isSpreadsheet, type ReviewDraft } from '../documents/batch-item.ts';
import { useDocuments } from '../documents/documents.ts';
import { exportModeFromDraft } from '../documents/export-modes.ts';
import { showToast } from '../documents/notices.ts';
import { useActiveReview } from '../hosting/active-review.ts';
import { defaultReviewDraft, draftDefaultsFor } from '../hosting/default-draft.ts';
import { setItemExportMode } from '../unified/document-settings.ts';

/** What a draft takes from the profile, beside the way of masking. */
const SETTINGS = new Set([
  'pseudonymTypeActions',
  'maskStyle',
  'removeHeaderFooter',
  'removeImages',
  'removeComments',
  'commentHandlingMode',
]);

const settingsOf = (draft: ReviewDraft) =>
  Object.fromEntries(Object.entries(draft).filter(([field]) => SETTINGS.has(field)));

export const useReviewProfile = defineStore('workbench-review-profile', () => {
  const profiles = useProfilesStore();
  const documents = useDocuments();
  const activeReview = useActiveReview();
  const scope = useEntityScope();

  async function applyTo(item: BatchItem): Promise<void> {
    const fresh = defaultReviewDraft(item);
    if (isSpreadsheet(item)) return applyToMarks(item, settingsOf(fresh));
    activeReview.editReview(item, (draft) => ({ ...draft, ...settingsOf(fresh) }));
    setItemExportMode(item, exportModeFromDraft(fresh));
  }

  /** Each mark of a table carries its replacement. */
  function applyToMarks(item: BatchItem, settings: Partial<ExcelReviewDraft>): Promise<void> {
    const { profile, mode } = draftDefaultsFor(item);
    return activeReview.editSheetInSlices(item, function* (draft) {
      const next = yield* modeWork({ ...draft, ...settings }, mode, amountDisplayOf(profile));
      return fieldsBetween(draft, next);
    });
  }

  /** False when the user keeps the present one, or the other can't be read. */
  async function switchReviewProfile(id: string): Promise<boolean> {
    const profile = await dataOf(pelno().profiles.get({ id })).catch(() => null);
    if (!profile) {
      showToast('暂时无法读取该脱敏方案，本次审查仍使用原方案。', 'error');
      return false;
    }
    const answer = await useConfirmStore().open({
      title: `本次审查改用“${profile.name}”？`,
      description:
        '各文档的脱敏方式、类别规则、机构豁免、遮盖颜色以及页眉页脚、批注和图片的处理将按该方案重新设置。识别范围、识别结果和人工修订不变。只对本次审查有效，并随审查进度保存。',
      confirmText: '切换方案',
      cancelText: '保留当前设置',
      icon: 'warning',
    });
    if (answer !== true || !documents.reviewing) return false;
    // The documents were not searched for what the other profile adds.
    scope.keepScope();
    profiles.ofReview = profile;
    await activeReview.rewrite(async () => {
      for (const item of documents.batchItems) if (item.reviewDraft) await applyTo(item);
    });
    documents.markChanged();
    return true;
  }

  return { switchReviewProfile };
});
