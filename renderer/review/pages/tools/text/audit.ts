// The full-text check of one text, and what its dialog can do about the places that are left.
import { shallowRef } from 'vue';
import { getEffectiveEntityText } from '#renderer/review/model/entities/ocr-correction.ts';
import type { EntityTextAudit } from '#renderer/review/model/units/text-audit-dialog.ts';
import type { TypedText } from '#renderer/review/screen/view-contract.ts';
import type { ToolContext } from '../tool-context.ts';
import { classifyOccurrenceCover, type Occurrence } from './occurrences.ts';
import { type TextFinder, uncheckedPagesText } from './text-finder.ts';

export interface PageAudit extends EntityTextAudit<Occurrence> {
  loading: boolean;
  error: string;
  /** The figures hold for a part of the pages only. */
  warning: string;
}

interface Needs {
  finder: TextFinder;
  deleteEntity(id: string): void;
  searchFor(text: string): void;
}

export function useAudit({ select }: ToolContext, { finder, deleteEntity, searchFor }: Needs) {
  const state = shallowRef<PageAudit | null>(null);

  async function inspectEntityText(subject: TypedText): Promise<void> {
    const wanted = { text: subject.text.trim(), type: subject.type.trim() || 'other' };
    if (!wanted.text) return;
    const blank = (): PageAudit => ({
      ...wanted,
      visible: true,
      loading: false,
      error: '',
      warning: '',
      totalCount: 0,
      sameTypeCount: 0,
      otherTypeMatches: [],
      uncoveredMatches: [],
    });
    const waiting = { ...blank(), loading: true };
    state.value = waiting;
    const audit = blank();
    try {
      const { occurrences, failedPages } = await finder.collectTextOccurrences(wanted);
      const coverage = await finder.coverage();
      audit.totalCount = occurrences.length;
      if (failedPages > 0) audit.warning = uncheckedPagesText(failedPages);
      for (const occurrence of occurrences) {
        const cover = classifyOccurrenceCover(occurrence, wanted, coverage);
        if (!cover) audit.uncoveredMatches.push(occurrence);
        else if (cover.kind === 'same') audit.sameTypeCount++;
        else {
          const { id: entityId, type: entityType } = cover.entity;
          audit.otherTypeMatches.push({
            ...occurrence,
            entityId,
            entityType,
            entityText: getEffectiveEntityText(cover.entity),
          });
        }
      }
    } catch {
      audit.error = '全文检查失败，请关闭后重试';
    }
    if (state.value === waiting) state.value = audit;
  }

  async function add(occurrences: readonly Occurrence[]): Promise<void> {
    if (!state.value) return;
    const { text, type } = state.value;
    const [first] = finder.addOccurrenceEntities(occurrences, { text, type });
    if (first) select(first.id);
    await inspectEntityText({ text, type });
  }

  function replace(match: Occurrence & { entityId: string }): Promise<void> {
    deleteEntity(match.entityId);
    return add([match]);
  }

  function close(): void {
    state.value = null;
  }

  function goToSearch(): void {
    if (state.value) searchFor(state.value.text);
    close();
  }

  return {
    state,
    inspectEntityText,
    addAll: () => add(state.value?.uncoveredMatches ?? []),
    replace,
    goToSearch,
    close,
  };
}
