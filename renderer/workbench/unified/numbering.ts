// Whether each document numbers its own pseudonyms, or the project does for all.

import { defineStore } from 'pinia';
import { useProjectModeStore } from '#renderer/project/pseudonyms/project-mode.ts';
import { completePseudonymEntry } from '#renderer/review/model/pseudonyms/pseudonym-entry.ts';
import { useConfirmStore } from '#renderer/shell/confirm-store.ts';
import { isSpreadsheet } from '../documents/batch-item.ts';
import { useDocuments } from '../documents/documents.ts';
import { exportModeFromDraft, modeSettingsOf } from '../export/export-modes.ts';
import { setItemExportMode } from '../export/settings/document-settings.ts';
import { useActiveReview } from '../hosting/active-review.ts';
import { draftDefaultsFor } from '../hosting/default-draft.ts';
import { DOCUMENT_KINDS } from '../kinds/document-kinds.ts';
import { useMappingSync } from './mapping-sync.ts';

export type NumberingMode = 'independent' | 'unified';

export const useNumbering = defineStore('workbench-numbering', () => {
  const documents = useDocuments();
  const activeReview = useActiveReview();
  const project = useProjectModeStore();
  const sync = useMappingSync();

  const begun = () => documents.batchItems.filter(({ reviewDraft }) => reviewDraft !== null);

  async function enterUnifiedMode(): Promise<void> {
    activeReview.syncActiveReviewIntoItem();
    // Before the first run replaces them by the project's.
    const chosen = begun().flatMap(({ reviewDraft }) => reviewDraft?.pseudonymEntries ?? []);
    project.isUnifiedMode = true;
    await sync.registerDocuments();
    if (!project.isUnifiedMode) return;
    project.seedCustomTokens(chosen.map(completePseudonymEntry));
    await sync.forEachDocument(begun(), '正在切换各文档的导出方式', (item) => {
      if (!project.isUnifiedMode) return;
      const isSelective = exportModeFromDraft(item.reviewDraft) === 'selective_pseudonym';
      setItemExportMode(item, isSelective ? 'selective_pseudonym' : 'custom_pseudonym');
    });
    await sync.rebuildUnifiedMapping();
  }

  /** Every document numbers its own again. What the user chose for the project is lost; findings stay. */
  function resetUnifiedPseudonymMode(): void {
    if (!project.isUnifiedMode) return;
    project.reset();
    for (const item of begun()) {
      const defaults = draftDefaultsFor(item);
      if (isSpreadsheet(item)) {
        activeReview.editSheet(item, (draft) =>
          DOCUMENT_KINDS.excel.withExportMode({ ...draft, pseudonymEntries: [] }, defaults),
        );
      }
      activeReview.editFindings(item, (draft) => ({
        ...draft,
        ...modeSettingsOf(defaults.mode),
        ...('exportMode' in draft && { exportMode: defaults.mode }),
        pseudonymEntries: [],
      }));
    }
  }

  async function mayLeaveUnifiedMode(): Promise<boolean> {
    const { mergeSnapshots, fileOverrides } = project.toSnapshot();
    if (!mergeSnapshots?.length && !fileOverrides?.length) return true;
    const answer = await useConfirmStore().open({
      title: '关闭统一假名模式',
      description: '关闭后，所有跨文件合并和拆分设置将被清除，各文件恢复独立编号。',
      confirmText: '确认关闭',
      cancelText: '保留设置',
      variant: 'danger',
    });
    return answer === true;
  }

  async function setPseudonymNumberingMode(mode: NumberingMode): Promise<void> {
    if (project.isUnifiedMode === (mode === 'unified')) return;
    if (mode === 'unified') await enterUnifiedMode();
    else if (await mayLeaveUnifiedMode()) resetUnifiedPseudonymMode();
  }

  return { setPseudonymNumberingMode };
});
