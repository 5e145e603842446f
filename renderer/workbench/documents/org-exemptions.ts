import { defineStore } from 'pinia';
import { shallowRef } from 'vue';
import { emptyOrgExemptionOverrides } from '#renderer/review/model/org-exemption.ts';
import { useSession } from './session.ts';

/** Which organisations stay readable, where the user has decided otherwise than the profile. For one session. */
export const useOrgExemptions = defineStore('workbench-org-exemptions', () => {
  const run = shallowRef(emptyOrgExemptionOverrides());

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

  return { run, toggleOrgCategory, restoreOrgName };
});
