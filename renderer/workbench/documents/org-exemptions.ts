import { defineStore } from 'pinia';
import { computed, shallowRef, watch } from 'vue';
import { emptyOrgExemptionOverrides } from '#renderer/review/model/org-exemption.ts';
import type { StoredOrgExemptions } from '#shared/workspace/snapshot.ts';
import { useDocuments } from './documents.ts';
import { useSession } from './session.ts';

/** Which organisations stay readable, where the user has decided otherwise than the profile. For one review. */
export const useOrgExemptions = defineStore('workbench-org-exemptions', () => {
  const documents = useDocuments();
  const run = shallowRef(emptyOrgExemptionOverrides());

  const stored = computed((): StoredOrgExemptions | undefined => {
    const { categoryOverrides, restoredNames } = run.value;
    const isEmpty = Object.keys(categoryOverrides).length === 0 && restoredNames.size === 0;
    return isEmpty ? undefined : { categoryOverrides, restoredNames: [...restoredNames] };
  });
  watch(run, () => documents.markChanged(), { flush: 'sync' });

  function takeStored({ categoryOverrides, restoredNames }: StoredOrgExemptions): void {
    run.value = { categoryOverrides, restoredNames: new Set(restoredNames) };
  }

  function toggleOrgCategory({ category, exempted }: { category: string; exempted: boolean }): void {
    run.value = { ...run.value, categoryOverrides: { ...run.value.categoryOverrides, [category]: exempted } };
  }

  function restoreOrgName({ normalized }: { normalized: string }): void {
    if (normalized)
      run.value = { ...run.value, restoredNames: new Set(run.value.restoredNames).add(normalized) };
  }

  useSession().onReset(() => {
    run.value = emptyOrgExemptionOverrides();
  });

  return { run, stored, takeStored, toggleOrgCategory, restoreOrgName };
});
