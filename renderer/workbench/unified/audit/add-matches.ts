// Turns places that a check has found uncovered into findings.

import type { TypedText } from '#renderer/review/screen/view-contract.ts';
import { useDocuments } from '#renderer/workbench/documents/documents.ts';
import { kindOf } from '#renderer/workbench/kinds/document-kinds.ts';
import { groupBy } from '#shared/group-by.ts';
import { useMappingSync } from '../mapping-sync.ts';
import { isReviewed, wantedTextOf } from './document-edits.ts';
import type { ProjectAuditMatch } from './project-audit.ts';
import { projectStep } from './project-step.ts';

export interface ReadableText extends TypedText {
  /** Where nothing masks it. */
  places: readonly ProjectAuditMatch[];
  /** 安宁, a witness of another document, may be a mere word there. */
  isDoubtful?: true;
  /** Where the user has deleted it. */
  isDeleted?: true;
  /** Only in tables whose sums stay readable by the user's own choice of types: whoever gets them works with these. */
  isTableSum?: true;
}

type Step = ReturnType<typeof projectStep>;

async function addInDocuments({ places: readable, ...request }: ReadableText, step: Step): Promise<number> {
  const documents = useDocuments();
  const wanted = wantedTextOf(request);
  if (!wanted.text) return 0;
  let count = 0;
  for (const [fileId, places] of groupBy(readable, (match) => match.fileId)) {
    const item = documents.findItemById(fileId);
    if (!isReviewed(item)) continue;
    // The caller checks again, and then finds what is still missing in a document that could not be read.
    const addition = await kindOf(item)
      .audit.prepareAddition(item, { ...wanted, places, origin: 'audit' })
      .catch(() => null);
    if (addition && documents.findItemById(fileId) === item)
      count += step.apply(item, (draft) => addition.addTo(draft));
  }
  return count;
}

/** Answers how many findings were added: a place that is covered meanwhile gets none. */
export async function addReadableTexts(texts: readonly ReadableText[]): Promise<number> {
  const step = projectStep();
  let count = 0;
  for (const text of texts) count += await addInDocuments(text, step);
  step.record();
  if (count > 0) await useMappingSync().rebuildUnifiedMapping();
  return count;
}

export const addAuditMatches = (places: readonly ProjectAuditMatch[], text: string, type: string) =>
  addReadableTexts([{ text, type, places }]);
