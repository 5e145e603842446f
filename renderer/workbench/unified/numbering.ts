// Whether each document numbers its own pseudonyms, or the project does for all.

import { defineStore } from 'pinia';
import { watch } from 'vue';
import { useProjectModeStore } from '#renderer/project/pseudonyms/project-mode.ts';
import { amountDisplayOf } from '#renderer/review/model/amounts/render-amount.ts';
import { textOfKey } from '#renderer/review/model/entity-keys.ts';
import { completePseudonymEntry } from '#renderer/review/model/pseudonyms/pseudonym-entry.ts';
import { useConfirmStore } from '#renderer/shell/confirm-store.ts';
import { syncExcelPseudonymEntries } from '#renderer/views/sheet-review/draft/pseudonym-sync.ts';
import type { ExportMode } from '#shared/profiles/desensitization-profile.ts';
import { type BatchItem, isSheetDraft, type ReviewDraft } from '../documents/batch-item.ts';
import { shortDocumentName } from '../documents/document-names.ts';
import { useDocuments } from '../documents/documents.ts';
import { exportModeFlags, exportModeFromDraft } from '../documents/export-modes.ts';
import { showToast } from '../documents/notices.ts';
import { useActiveReview } from '../hosting/active-review.ts';
import { draftDefaultsFor } from '../hosting/default-draft.ts';
import { resolveItemProfile } from '../job/profile-in-force.ts';
import { draftDefaultsOf } from '../kinds/draft-defaults.ts';
import { numberAnew, setItemExportMode } from './document-settings.ts';
import { SYNC_FAILED, useMappingSync } from './mapping-sync.ts';

export type NumberingMode = 'independent' | 'unified';

const LISTED_CHANGES = 8;
const NAMED = 3;

/** How a document was masked before the mode, which has pseudonyms wherever nobody has chosen something else. */
interface EarlierStyle {
  mode: ExportMode;
  hasVisitedPreview: boolean;
}

/** What the mode began with. A review file doesn't tell. */
interface Beginning {
  choices: string;
  styles: ReadonlyMap<BatchItem, EarlierStyle>;
  issuedCounts: ReadonlyMap<BatchItem, number>;
}

export const useNumbering = defineStore('workbench-numbering', () => {
  const documents = useDocuments();
  const activeReview = useActiveReview();
  const project = useProjectModeStore();
  const sync = useMappingSync();

  let beginning: Beginning | null = null;

  const begun = () => documents.batchItems.filter(({ reviewDraft }) => reviewDraft !== null);

  /** Who has looked at the preview, or chosen another mode than the usual one, wants no pseudonyms there. */
  function wantsNoPseudonyms(item: BatchItem): boolean {
    const mode = exportModeFromDraft(item.reviewDraft);
    if (exportModeFlags(mode).pseudonym) return false;
    // The first document of a batch was alone when its review began.
    const usual = [true, false].map((isBatch) => {
      const inheritsPseudonyms = false;
      return draftDefaultsOf(item.fileKind, resolveItemProfile(item), { isBatch, inheritsPseudonyms }).mode;
    });
    return !!item.reviewDraft?.hasVisitedPreview || !usual.includes(mode);
  }

  async function enterUnifiedMode(): Promise<void> {
    activeReview.syncActiveReviewIntoItem();
    const items = begun();
    const apart = items.filter(wantsNoPseudonyms);
    const joining = items.filter((item) => !apart.includes(item));
    const styles = new Map(items.map((item) => [item, styleOf(item)]));
    // Before the first run replaces them by the project's.
    const earlier = new Map(items.map((item) => [item, item.reviewDraft]));
    const own = items.map((item) => ({
      documentId: item.id,
      entries: item.reviewDraft?.pseudonymEntries.map(completePseudonymEntry) ?? [],
      issued: item.issuedPseudonyms,
    }));
    project.isUnifiedMode = true;
    sync.isResting = false;
    project.reserveTokens(
      own.flatMap(({ entries }) =>
        entries.flatMap((entry) => (entry.locked ? entry.currentValue.trim() || [] : [])),
      ),
    );
    await sync.registerDocuments();
    if (!project.isUnifiedMode) return;
    const replaced = project.seedCustomTokens(own);
    if (replaced.length > 0 && !(await mayReplace(replaced))) {
      project.reset();
      for (const [item, draft] of earlier) if (draft) restoreTokens(item, draft);
      return;
    }
    await sync.forEachDocument(joining, '正在切换各文档的导出方式', (item) => {
      if (!project.isUnifiedMode) return;
      const isSelective = exportModeFromDraft(item.reviewDraft) === 'selective_pseudonym';
      // One press brings the mode back; what is edited in it is somebody's work.
      documents.unasked(() =>
        setItemExportMode(item, isSelective ? 'selective_pseudonym' : 'custom_pseudonym'),
      );
    });
    await sync.rebuildUnifiedMapping();
    const issuedCounts = new Map(items.map((item) => [item, item.issuedPseudonyms.length]));
    beginning = { choices: choicesOf(), styles, issuedCounts };
    tellWhoStaysApart(apart);
    tellWhoKeepsSeveral();
  }

  const styleOf = ({ reviewDraft }: BatchItem): EarlierStyle => ({
    mode: exportModeFromDraft(reviewDraft),
    hasVisitedPreview: reviewDraft?.hasVisitedPreview ?? false,
  });

  /** What was typed, merged or given to single documents. */
  function choicesOf(): string {
    const { customMapping, mergeSnapshots = [], fileOverrides = [] } = project.toSnapshot();
    return JSON.stringify([customMapping, mergeSnapshots, fileOverrides]);
  }

  /** Then the pseudonyms are somebody's work, or stand in a copy. */
  const wasUsed = ({ choices, issuedCounts }: Beginning): boolean =>
    choicesOf() !== choices ||
    documents.batchItems.some((item) => item.issuedPseudonyms.length > (issuedCounts.get(item) ?? 0));

  function restoreStyle(item: BatchItem, earlier: EarlierStyle | undefined): void {
    // Another mode was chosen meanwhile.
    if (exportModeFromDraft(item.reviewDraft) !== 'custom_pseudonym') return;
    const { mode, hasVisitedPreview } = earlier ?? {
      mode: draftDefaultsFor(item).mode,
      hasVisitedPreview: false,
    };
    setItemExportMode(item, mode);
    activeReview.editReview(item, (draft) => ({ ...draft, hasVisitedPreview }));
  }

  function tellWhoStaysApart(items: readonly BatchItem[]): void {
    if (items.length === 0) return;
    const names = items.slice(0, NAMED).map(({ file }) => `“${shortDocumentName(file.name)}”`);
    const more = items.length > NAMED ? `等 ${items.length} 份文档` : '';
    showToast(
      `${names.join('、')}${more}仍按原来的方式脱敏，不使用假名；如需使用，请在导出时选择“假名脱敏”。`,
      'info',
    );
  }

  /** A copy that has left must lead back to its names, and what was typed stays. */
  function tellWhoKeepsSeveral(): void {
    const apart = project.toSnapshot().fileOverrides.flatMap(({ entries }) => entries.map(([key]) => key));
    const keys = [...new Set(apart)];
    if (keys.length === 0) return;
    const names = keys.slice(0, NAMED).map((key) => `“${textOfKey(key)}”`);
    const more = keys.length > NAMED ? `等 ${keys.length} 项` : '';
    showToast(
      `${names.join('、')}${more}在不同文档中的假名仍不一致：已导出或手动填写的假名会保留，以便回填。如需一致，请修改假名并应用到全部文档。`,
      'warning',
    );
  }

  /** Findings may have arrived while the question was open. */
  function restoreTokens(item: BatchItem, { pseudonymEntries }: ReviewDraft): void {
    activeReview.editReview(item, (draft) => {
      if (draft.pseudonymEntries === pseudonymEntries) return draft;
      if (!isSheetDraft(draft))
        return { ...draft, pseudonymEntries: pseudonymEntries.map(completePseudonymEntry) };
      return syncExcelPseudonymEntries(
        { ...draft, pseudonymEntries: [...pseudonymEntries] },
        amountDisplayOf(resolveItemProfile(item)),
      );
    });
  }

  async function mayReplace(replaced: ReturnType<typeof project.seedCustomTokens>): Promise<boolean> {
    const more = replaced.length > LISTED_CHANGES ? `（仅列出前 ${LISTED_CHANGES} 处）` : '';
    const answer = await useConfirmStore().open({
      title: '部分假名需要更改',
      description: `统一识别后，一个假名在全部文档中只代表一个对象。以下 ${replaced.length} 处假名已在其他文档中代表别的对象，将改用新的假名${more}：`,
      details: replaced.slice(0, LISTED_CHANGES).map(({ documentId, key, token }) => ({
        label: `${textOfKey(key)}（${documents.findItemById(documentId)?.file.name}）`,
        value: `${token} → ${project.getTokenForFile(key, documentId, true)}`,
      })),
      confirmText: '确认更改',
      cancelText: '返回独立识别',
      variant: 'warning',
    });
    return answer === true;
  }

  async function mayLeaveUnifiedMode(): Promise<boolean> {
    const { mergeSnapshots, fileOverrides } = project.toSnapshot();
    if (!mergeSnapshots?.length && !fileOverrides?.length) return true;
    const answer = await useConfirmStore().open({
      title: '关闭统一假名模式',
      description:
        '关闭后，各文档恢复独立编号；手动填写、合并或已导出的假名会保留，之后的修改只影响当前文档。',
      confirmText: '确认关闭',
      cancelText: '保留设置',
      variant: 'danger',
    });
    return answer === true;
  }

  async function setPseudonymNumberingMode(mode: NumberingMode): Promise<void> {
    if (project.isUnifiedMode === (mode === 'unified')) return;
    if (mode === 'unified') return enterUnifiedMode();
    if (!(await mayLeaveUnifiedMode())) return;
    await sync.settleUnifiedMapping();
    const { mergeSnapshots = [] } = project.toSnapshot();
    const mergedKeys = new Set(mergeSnapshots.flatMap(({ entries }) => entries.map(({ key }) => key)));
    // Without a beginning nobody knows how the documents were masked before, and they stay as they are shown.
    const styles = beginning && !wasUsed(beginning) ? beginning.styles : null;
    project.reset();
    await sync.forEachDocument(begun(), '正在恢复各文档编号', (item) => {
      if (project.isUnifiedMode) return;
      numberAnew(item, mergedKeys);
      if (styles) restoreStyle(item, styles.get(item));
    });
  }

  watch(
    () => sync.isResting && documents.batchItems.length > 1,
    (isMatter) => {
      if (isMatter) enterUnifiedMode().catch(() => showToast(SYNC_FAILED, 'error'));
    },
  );

  // Another project may follow, out of a review file.
  watch(
    () => project.isUnifiedMode,
    (isOn) => {
      if (!isOn) beginning = null;
    },
    { flush: 'sync' },
  );

  return { setPseudonymNumberingMode };
});
