import { defineStore } from 'pinia';
import { computed, shallowRef } from 'vue';
import { useRulesetsStore } from '#renderer/shell/rule-sets/rulesets-store.ts';
import { useWorkspaceStore } from '#renderer/shell/workspace-store.ts';
import type { RuleSetV1 } from '#shared/user-rules/rule-set.ts';
import type { BatchItem } from './batch-item.ts';
import { useDocuments } from './documents.ts';
import { useSession } from './session.ts';

/** The black and white list of the review. What is picked within one counts there only, and is saved with it. */
export const useReviewRules = defineStore('workbench-review-rules', () => {
  const documents = useDocuments();
  const workspace = useWorkspaceStore();
  const ruleSets = useRulesetsStore();

  /** undefined: the user has picked none since the review is open. */
  const picked = shallowRef<RuleSetV1 | null>();
  /** It has been deleted before the review had a copy of it. */
  const deleted = shallowRef<RuleSetV1 | null>(null);
  /** Texts of earlier black lists, in their rule form, and the documents that may still have them masked for those alone. */
  const dropped = { texts: new Set<string>(), unread: new Set<BatchItem>() };
  /** Until then a review goes on with the rules that it began with. */
  const inForce = computed(() => {
    if (picked.value !== undefined) return picked.value;
    if (workspace.snapshot) return workspace.snapshot.rulesetSnapshot;
    return deleted.value ?? ruleSets.activeRuleSetSnapshot;
  });
  const idInUse = computed(() =>
    documents.reviewing ? (inForce.value?.id ?? null) : ruleSets.activeRuleSetId,
  );

  function pick(ruleSet: RuleSetV1 | null): void {
    picked.value = ruleSet;
    documents.markChanged();
  }

  /** For before the list in force is deleted. */
  function keepForReview(): void {
    deleted.value = inForce.value;
  }

  useSession().onReset(() => {
    picked.value = undefined;
    deleted.value = null;
    dropped.texts.clear();
    dropped.unread.clear();
  });

  return { picked, dropped, inForce, idInUse, pick, keepForReview };
});
