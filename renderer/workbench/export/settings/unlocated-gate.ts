// Findings without a place stay readable in a masked PDF or picture. Nothing is written until the user has decided.
import { defineStore } from 'pinia';
import { shallowRef } from 'vue';
import type { UnlocatedSummary } from '#renderer/review/model/entities/pages/unlocated.ts';
import { useSession } from '#renderer/workbench/documents/session.ts';

export type GateOutcome = 'export' | 'manual' | 'cancel';

export const useUnlocatedGate = defineStore('export-unlocated-gate', () => {
  const currentUnlocatedGatePrompt = shallowRef<UnlocatedSummary | null>(null);
  let answer: ((outcome: GateOutcome) => void) | null = null;

  function resolveUnlocatedExportGate(outcome: GateOutcome): void {
    const waiting = answer;
    answer = null;
    currentUnlocatedGatePrompt.value = null;
    waiting?.(outcome);
  }

  async function openUnlocatedExportGate(summary: UnlocatedSummary): Promise<GateOutcome> {
    resolveUnlocatedExportGate('cancel');
    if (summary.total === 0) return 'export';
    currentUnlocatedGatePrompt.value = summary;
    return new Promise((resolve) => {
      answer = resolve;
    });
  }

  useSession().onReset(() => resolveUnlocatedExportGate('cancel'));

  return { currentUnlocatedGatePrompt, openUnlocatedExportGate, resolveUnlocatedExportGate };
});
