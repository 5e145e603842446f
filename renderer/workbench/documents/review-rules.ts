import { defineStore } from 'pinia';
import { computed, shallowRef } from 'vue';
import { useRulesetsStore } from '#renderer/shell/rule-sets/rulesets-store.ts';
import { useWorkspaceStore } from '#renderer/shell/workspace-store.ts';
import type { RuleSetV1 } from '#shared/user-rules/rule-set.ts';
import { useDocuments } from './documents.ts';
import { useSession } from './session.ts';

/** The black and white list of the review. What is picked within one counts there only, and is saved with it. */
export const useReviewRules = defineStore('workbench-review-rules', () => {
  const documents = useDocuments();
  const workspace = useWorkspaceStore();
  const ruleSets = useRulesetsStore();

  /** undefined: the user has picked none since the review is open. */
  const picked = shallowRef<RuleSetV1 | null>();
  /** Until then a review goes on with the rules that it began with. */
  const inForce = computed(() => {
    if (picked.value !== undefined) return picked.value;
    return workspace.snapshot ? workspace.snapshot.rulesetSnapshot : ruleSets.activeRuleSetSnapshot;
  });
  const idInUse = computed(() =>
    documents.reviewing ? (inForce.value?.id ?? null) : ruleSets.activeRuleSetId,
  );

  function pick(ruleSet: RuleSetV1 | null): void {
    picked.value = ruleSet;
    documents.markChanged();
  }

  useSession().onReset(() => {
    picked.value = undefined;
  });

  return { picked, inForce, idInUse, pick };
});
