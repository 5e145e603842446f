// The check of one text over the whole document: how many of its occurrences are masked, and as what.

import { shallowRef } from 'vue';
import type { ReviewEntity } from '../review-entity.ts';

export interface EntityTextAudit<Match> {
  visible: boolean;
  text: string;
  type: string;
  totalCount: number;
  sameTypeCount: number;
  otherTypeMatches: (Match & { entityId: string; entityText: string; entityType: string })[];
  uncoveredMatches: Match[];
}

export interface TextAuditNeeds<Match, Index> {
  collectMatches(text: string): readonly Match[];
  buildCoverageIndex(): Index;
  findCoveringEntity(
    match: Match,
    type: string,
    text: string,
    index: Index,
  ): { kind: 'same' | 'other'; entity: ReviewEntity } | undefined;
}

export function useEntityTextAuditDialog<Match extends object, Index>(needs: TextAuditNeeds<Match, Index>) {
  const hidden = (): EntityTextAudit<Match> => ({
    visible: false,
    text: '',
    type: 'name_cn',
    totalCount: 0,
    sameTypeCount: 0,
    otherTypeMatches: [],
    uncoveredMatches: [],
  });
  const entityTextAuditDialog = shallowRef(hidden());

  function openEntityTextAuditDialog(subject: Pick<ReviewEntity, 'text' | 'type'>): void {
    const text = subject.text.trim();
    if (!text) return;
    const type = subject.type || 'other';
    const matches = needs.collectMatches(text);
    const index = needs.buildCoverageIndex();
    const audit = { ...hidden(), visible: true, text, type, totalCount: matches.length };
    for (const match of matches) {
      const cover = needs.findCoveringEntity(match, type, text, index);
      if (!cover) audit.uncoveredMatches.push(match);
      else if (cover.kind === 'same') audit.sameTypeCount++;
      else
        audit.otherTypeMatches.push({
          ...match,
          entityId: cover.entity.id,
          entityText: cover.entity.text,
          entityType: cover.entity.type,
        });
    }
    entityTextAuditDialog.value = audit;
  }

  function refreshEntityTextAuditDialog(): void {
    if (entityTextAuditDialog.value.visible) openEntityTextAuditDialog(entityTextAuditDialog.value);
  }

  function closeEntityTextAuditDialog(): void {
    entityTextAuditDialog.value = hidden();
  }

  return {
    entityTextAuditDialog,
    openEntityTextAuditDialog,
    refreshEntityTextAuditDialog,
    closeEntityTextAuditDialog,
  };
}
