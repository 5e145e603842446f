// What the user decides about the tokens of the project, in a review view or in the project's panel.

import { defineStore } from 'pinia';
import { useProjectModeStore } from '#renderer/project/pseudonyms/project-mode.ts';
import { PSEUDONYM_UI_TEXTS } from '#renderer/review/components/pseudonyms/pseudonym-texts.ts';
import { textOfKey } from '#renderer/review/model/entity-keys.ts';
import {
  askAboutOwner,
  askAboutWords,
  settleToken,
  type TokenSurroundings,
  typedForm,
} from '#renderer/review/model/pseudonyms/distinct-token.ts';
import { mayShowToken } from '#renderer/review/model/pseudonyms/readable-token.ts';
import { useReviewHistory } from '#renderer/review/screen/review-history.ts';
import { PROJECT_TOKENS_STAY } from '#renderer/review/screen/undo-texts.ts';
import { useConfirmStore } from '#renderer/shell/confirm-store.ts';
import { useDocuments } from '../documents/documents.ts';
import { exportModeFlags, exportModeFromDraft } from '../documents/export-modes.ts';
import { useActiveReview } from '../hosting/active-review.ts';
import { countReadablePlaces } from './audit/readable-places.ts';
import { setItemExportMode } from './document-settings.ts';
import { useMappingSync } from './mapping-sync.ts';
import { useProjectNotice } from './project-notice.ts';

export const useTokenEdits = defineStore('workbench-token-edits', () => {
  const documents = useDocuments();
  const activeReview = useActiveReview();
  const project = useProjectModeStore();
  const confirm = useConfirmStore();
  const sync = useMappingSync();
  const projectNotice = useProjectNotice();
  const history = useReviewHistory();

  /** Ctrl+Z only tells where to change them. The documents follow by themselves, which counts as nobody's work. */
  function noteChange(keys: readonly string[]): void {
    documents.markChanged();
    const fileIds = keys.flatMap((key) => project.getFileOccurrencesForKey(key).map(({ fileId }) => fileId));
    history.record({
      documentIds: [...new Set(fileIds)],
      size: 1,
      takeBack: () => PROJECT_TOKENS_STAY,
    });
  }

  const syncKeys = (...dirtyKeys: string[]) => sync.flushUnifiedMappingSync({ dirtyKeys });

  /** Whoever takes a token for an entity asks here first. */
  function mayUseToken(token: string): Promise<boolean> {
    const keys = project.allProjectEntities.flatMap((row) => [
      row.splitFromKey ?? row.key,
      ...row.mergedKeys,
    ]);
    return mayShowToken(token, keys, confirm);
  }

  /** Two entities under one token are restored as one. "merge": the user wants that, and it is done. */
  async function confirmSharedPseudonym(key: string, token: string): Promise<'none' | 'cancel' | 'merge'> {
    if (!(await mayUseToken(token))) return 'cancel';
    const conflict = project.findTokenConflict(key, token);
    if (!conflict) return 'none';
    const files = conflict.fileNames.length > 0 ? `（${conflict.fileNames.join('、')}）` : '';
    // Also where only one of them was to be changed.
    const own = project.getFileOccurrencesForKey(key).length;
    const everywhere = own > 1 ? `“${textOfKey(key)}”在全部 ${own} 份文档中都会改用该假名。` : '';
    const answer = await confirm.open({
      title: '该假名已被使用',
      description: `假名“${token}”已被“${conflict.normalized}”使用${files}。继续共用后，将使用去掉空格后最长的原文统一还原。${everywhere}`,
      confirmText: '确认共用',
      cancelText: '取消修改',
      variant: 'warning',
      icon: 'warning',
    });
    if (answer !== true) return 'cancel';
    project.merge([conflict.key, key], token);
    project.updateToken(conflict.key, token);
    return 'merge';
  }

  function surroundingsOf(keys: readonly string[]): TokenSurroundings {
    const own = new Set(keys.map((key) => project.canonicalKeyOf(key)));
    const issued = documents.batchItems.flatMap(({ issuedPseudonyms }) => issuedPseudonyms);
    return {
      countReadable: (text) => countReadablePlaces(documents.batchItems, text),
      ownerOf(token) {
        const conflict = project.findTokenConflict(keys[0], token);
        if (conflict && !own.has(conflict.key)) return conflict.normalized;
        const other = issued.find(([key, left]) => left === token && !own.has(project.canonicalKeyOf(key)));
        return other && textOfKey(other[0]);
      },
    };
  }

  /**
   * Gives an entity a typed token. Whoever is asked about it afterwards sees it in force already. An empty one brings
   * back the automatic token.
   * @param use Answers false when the user thinks better of it.
   */
  async function useTypedToken(
    key: string,
    typed: string,
    use: (token: string) => Promise<boolean>,
  ): Promise<boolean> {
    const isUsed = await settleTypedToken(key, typedForm(typed), use);
    if (isUsed) noteChange([key]);
    return isUsed;
  }

  async function settleTypedToken(
    key: string,
    typed: string,
    use: (token: string) => Promise<boolean>,
  ): Promise<boolean> {
    const sharing = await confirmSharedPseudonym(key, typed);
    if (sharing === 'merge') refreshDraftsForKey(key);
    if (sharing !== 'none') return sharing === 'merge';
    const before = project.sharedMapping.get(key);
    const surroundings = surroundingsOf([key]);
    const token = typed && (await askAboutOwner(typed, surroundings, confirm));
    if (token === null || !(await use(token))) return false;
    const settled = token && (await askAboutWords(token, surroundings, confirm));
    if (settled === token) return true;
    project.replaceToken(token, settled ?? before ?? token);
    await syncKeys(key);
    return settled !== null;
  }

  /** Who gives an entity a token wants to see it in the exported documents. */
  function refreshDraftsForKey(
    key: string,
    documentIds = project.getFileOccurrencesForKey(key).map(({ fileId }) => fileId),
  ): void {
    for (const id of documentIds) {
      const item = documents.findItemById(id);
      if (item?.detectStatus !== 'ready') continue;
      if (!exportModeFlags(exportModeFromDraft(item.reviewDraft)).pseudonym)
        setItemExportMode(item, 'custom_pseudonym');
    }
  }

  /** "extra": only the document on screen. */
  async function askForScope(key: string, token: string, fileName: string) {
    const others = project.getFileOccurrencesForKey(key).length - 1;
    if (others < 1) return true;
    return confirm.open({
      title: '修改假名范围',
      description: `“${textOfKey(key)}”还出现在其他 ${others} 份文档中。请选择本次假名修改范围。`,
      confirmText: '全部文档',
      cancelText: '取消',
      extraText: '仅当前文档',
      extraVariant: 'secondary',
      variant: 'warning',
      icon: 'warning',
      details: [
        { label: '新假名', value: token },
        { label: '当前文档', value: fileName },
      ],
    });
  }

  /** Typed in a review view, which shows the token already: after a refusal it gets the old one back. */
  async function updateUnifiedToken(key: string, typed: string): Promise<void> {
    const item = documents.activeBatchItem;
    if (!project.isUnifiedMode || !item) return;
    activeReview.syncActiveReviewIntoItem();
    const isUpdated = await useTypedToken(key, typed, async (token) => {
      const scope = await askForScope(key, token, item.file.name);
      if (!scope) return false;
      if (scope === 'extra') project.setTokenForFile(key, item.id, token);
      else project.updateToken(key, token);
      refreshDraftsForKey(key, scope === 'extra' ? [item.id] : undefined);
      await syncKeys(key);
      return true;
    });
    await syncKeys(key);
    if (isUpdated) projectNotice.show(PSEUDONYM_UI_TEXTS.tokenUpdatedFeedback);
  }

  async function resetProjectTokens(entries: readonly { key: string }[]): Promise<void> {
    const keys = [...new Set(entries.map(({ key }) => key.trim()).filter(Boolean))];
    if (!project.isUnifiedMode || keys.length === 0) return;
    for (const key of keys) project.resetTokenToDefault(key);
    noteChange(keys);
    await syncKeys(...keys);
  }

  /** A typed token may belong to somebody whom the user has not picked, and perhaps not seen in this document. */
  async function mayMergeUnder(keys: readonly string[], token: string): Promise<boolean> {
    const contested = keys.find((key) => {
      const conflict = project.findTokenConflict(key, token);
      return conflict && !keys.includes(conflict.key);
    });
    return contested
      ? (await confirmSharedPseudonym(contested, token)) !== 'cancel'
      : await mayUseToken(token);
  }

  async function mergeProjectKeys(keys: readonly string[], typed: string): Promise<void> {
    if (!project.isUnifiedMode || !(await mayMergeUnder(keys, typedForm(typed)))) return;
    const token = await settleToken(typed, surroundingsOf(keys), confirm);
    if (token === null) return syncKeys(...keys);
    project.merge(keys, token);
    noteChange(keys);
    await sync.rebuildUnifiedMapping();
    projectNotice.show(`已合并为「${token}」，全部成员假名同步`);
  }

  return {
    noteChange,
    useTypedToken,
    refreshDraftsForKey,
    updateUnifiedToken,
    resetProjectTokens,
    mergeProjectKeys,
  };
});
