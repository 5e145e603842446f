/*
 * Lists the corrections of the document on screen, lets the user tick some, has the back end
 * preview them and then adds the accepted ones to the current rule set. The steps depend on each
 * other: `check` fills the preview from the ticked corrections, `save` takes its entries from that
 * preview alone, and each tick or untick discards it. Both run through the editor's `run`, under a
 * label for the operation.
 */
import { computed, reactive, shallowRef } from 'vue';
import { dataOf, pelno } from '#renderer/shell/back-end.ts';
import { useRulesetsStore } from '#renderer/shell/rule-sets/rulesets-store.ts';
import { useToastStore } from '#renderer/shell/toast-store.ts';
import { useWorkspaceStore } from '#renderer/shell/workspace-store.ts';
import { useDocuments } from '#renderer/workbench/documents/documents.ts';
import type { PromotionPreview } from '#shared/user-rules/rule-transfer.ts';
import { activeDocumentCorrections, createEntries, ruleKeyOf } from './rule-entries.ts';
import type { RuleSetEditor } from './rule-set-editor.ts';

/** Turns corrections made in the active document into lasting entries. */
export function createPromotion(editor: RuleSetEditor, onDone: () => void) {
  const store = useRulesetsStore();
  const workspace = useWorkspaceStore();
  const documents = useDocuments();
  const toast = useToastStore();
  const corrections = computed(() =>
    activeDocumentCorrections(workspace.snapshot, documents.activeBatchDocId),
  );
  // Holds ids, not corrections. An id stays when another document is shown, but `check` starts
  // from the listed corrections, so it has no effect there.
  const ticked = reactive(new Set<string>());
  const preview = shallowRef<PromotionPreview | null>(null);

  function tick(id: string, isTicked: boolean): void {
    if (isTicked) ticked.add(id);
    else ticked.delete(id);
    // The preview is what gets saved: an entry that was unticked must not reach the white list through it.
    preview.value = null;
  }

  const check = () =>
    editor.run('预检审查修改', async () => {
      if (!store.current) return;
      const candidates = corrections.value
        .filter(({ id }) => ticked.has(id))
        .map(({ id, kind, pattern, normalizedPattern, entityType, risk }) => ({
          id,
          action: kind,
          pattern,
          normalizedPattern,
          entityType,
          riskLevel: risk,
        }));
      preview.value = await dataOf(
        pelno().rulesets.previewPromotion({ id: store.current.id, corrections: candidates }),
      );
    });

  const save = () =>
    editor.run('保存审查修改到黑白名单', async () => {
      // Without a preview nothing is saved and `onDone` isn't called, so the user has to check
      // again after changing a tick.
      if (!store.current || !preview.value || !workspace.snapshot) return;
      // The rule set may have gained entries since the preview, so candidates are compared with it
      // once more. The key disregards the kind: a pattern already on the opposite list is skipped
      // too.
      const known = new Set(store.current.entries.map(ruleKeyOf));
      const seeds = preview.value.accepted
        .filter((candidate) => !known.has(ruleKeyOf(candidate)))
        .map((candidate) => ({ ...candidate, kind: candidate.action }));
      if (seeds.length === 0) toast.warning('所选内容已存在于当前黑白名单');
      else {
        const originWorkspaceId = workspace.snapshot.projectId;
        await editor.saveWith(createEntries(seeds, { source: 'promotedFromWorkspace', originWorkspaceId }));
        editor.reportStored(`已保存 ${seeds.length} 条到黑白名单`);
      }
      // Also reached when everything was known already. If `saveWith` rejects, neither the report
      // nor this call happens.
      onDone();
    });

  return { corrections, ticked, preview, tick, check, save };
}
