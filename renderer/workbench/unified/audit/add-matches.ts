// Turns places that a check has found uncovered into findings.

import type { ReviewEntity } from '#renderer/review/model/review-entity.ts';
import { asRejected } from '#renderer/review/screen/review-state.ts';
import type { TypedText } from '#renderer/review/screen/view-contract.ts';
import { isSheetDraft, type ReviewDraft } from '#renderer/workbench/documents/batch-item.ts';
import { useDocuments } from '#renderer/workbench/documents/documents.ts';
import { kindOf } from '#renderer/workbench/kinds/document-kinds.ts';
import { groupBy } from '#shared/group-by.ts';
import { useMappingSync } from '../mapping-sync.ts';
import { applyEdit, type Edit, isReviewed, type ReviewedItem, wantedTextOf } from './document-edits.ts';
import type { ProjectAuditMatch } from './project-audit.ts';
import { projectStep } from './project-step.ts';

const LEFT_NOTE = '导出时保留原文';

export interface ReadableText extends TypedText {
  /** Where nothing masks it. */
  places: readonly ProjectAuditMatch[];
  /** The words around the first of them; none where it fills its line or cell. */
  context?: string;
  /** 安宁, a witness of another document, may be a mere word there. */
  isDoubtful?: true;
  /** Where the user has deleted it. */
  isDeleted?: true;
  /** Only in tables whose sums stay readable by the user's own choice of types: whoever gets them works with these. */
  isTableSum?: true;
}

interface DocumentAdditions {
  item: ReviewedItem;
  addTo: Edit;
}

/** All that is missing in a document goes into it at once: a large table is taken up anew with each change. */
async function additionsOf(texts: readonly ReadableText[]): Promise<DocumentAdditions[]> {
  const documents = useDocuments();
  const requests = texts.flatMap(({ places, ...text }) =>
    [...groupBy(places, ({ fileId }) => fileId)].map(([fileId, own]) => ({
      fileId,
      request: { ...wantedTextOf(text), places: own, origin: 'audit' as const },
    })),
  );
  const additions: DocumentAdditions[] = [];
  for (const [fileId, own] of groupBy(requests, (one) => one.fileId)) {
    const item = documents.findItemById(fileId);
    if (!isReviewed(item)) continue;
    const wanted = own.flatMap(({ request }) => (request.text ? request : []));
    // The caller checks again, and then finds what is still missing in a document that could not be read.
    const addition = await kindOf(item)
      .audit.prepareAdditions(item, wanted)
      .catch(() => null);
    if (addition && documents.findItemById(fileId) === item) additions.push({ item, addTo: addition.addTo });
  }
  return additions;
}

/** Answers how many findings were added: a place that is covered meanwhile gets none. */
export async function addReadableTexts(texts: readonly ReadableText[]): Promise<number> {
  const step = projectStep();
  let count = 0;
  for (const { item, addTo } of await additionsOf(texts)) count += step.apply(item, addTo);
  step.record();
  if (count > 0) await useMappingSync().rebuildUnifiedMapping();
  return count;
}

/**
 * Texts and pages are masked wherever a masked text stands, but for the places of findings that the user has deleted. Of
 * a table only the marks are masked.
 */
export async function leaveReadable(texts: readonly ReadableText[]): Promise<void> {
  for (const { item, addTo } of await additionsOf(texts)) {
    applyEdit(item, (draft) => {
      if (isSheetDraft(draft)) return draft;
      const known = new Set(draft.entities.map(({ id }) => id));
      const places = (addTo(draft).entities as ReviewEntity[]).filter(({ id }) => !known.has(id));
      const left = places.map((entity) => asRejected(entity, LEFT_NOTE, 'occurrence'));
      return { ...draft, entities: [...draft.entities, ...left] } as ReviewDraft;
    });
  }
}

export const addAuditMatches = (places: readonly ProjectAuditMatch[], text: string, type: string) =>
  addReadableTexts([{ text, type, places }]);
