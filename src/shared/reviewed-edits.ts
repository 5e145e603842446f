// Reviewed findings may overlap. Export, preview and restore must agree on what stands in their place, so all of
// them plan their edits here.
import { starsFor } from './entities/type-masks.ts';
import { maskedParts } from './masked-parts.ts';

export interface ReviewedEdit {
  id: string;
  start: number;
  end: number;
  replacement: string;
  /** The entity type, or a marker of the caller's own. */
  type: string;
}

/** Edits that overlap become one replacement. */
export interface ReviewedEditGroup {
  start: number;
  end: number;
  replacement: string;
  ids: string[];
  /** The edits whose replacements make up the group's. */
  effectiveIds: string[];
}

export function planReviewedTextEdits(
  text: string,
  edits: readonly ReviewedEdit[],
  maskAll = false,
): ReviewedEditGroup[] {
  const sorted = [...edits].sort((a, b) => a.start - b.start || b.end - a.end);
  const groups: ReviewedEditGroup[] = [];
  let group: ReviewedEditGroup | undefined;
  let coveredTo = new Map<string, number>();
  for (const edit of sorted) {
    if (!hasPlaceIn(text, edit)) throw new Error('Reviewed edit has invalid original coordinates');
    if (!group || edit.start >= group.end) {
      group = { start: edit.start, end: edit.end, replacement: '', ids: [], effectiveIds: [] };
      groups.push(group);
      coveredTo = new Map();
    }
    group.end = Math.max(group.end, edit.end);
    group.ids.push(edit.id);
    // Inside an edit of the same type it says nothing new. A name inside an organisation does.
    if ((coveredTo.get(edit.type) ?? 0) >= edit.end) continue;
    coveredTo.set(edit.type, edit.end);
    group.effectiveIds.push(edit.id);
    group.replacement += edit.replacement;
  }
  if (maskAll) {
    for (const masked of groups) masked.replacement = starsFor(text.slice(masked.start, masked.end));
  }
  return groups;
}

/** The same as it is written: of marks that overlap, each stands for the part that is its own. */
export function planReviewedMasks(
  text: string,
  edits: readonly ReviewedEdit[],
  maskAll = false,
): ReviewedEditGroup[] {
  const groups = planReviewedTextEdits(text, edits, maskAll);
  const byId = new Map(edits.map((edit) => [edit.id, edit]));
  return groups.map((group) => {
    if (maskAll || group.ids.length < 2) return group;
    const parts = maskedParts(
      text,
      group.ids.flatMap((id) => byId.get(id) ?? []),
    );
    return {
      ...group,
      replacement: parts.map(({ replacement }) => replacement).join(''),
      effectiveIds: [...new Set(parts.map(({ mark }) => mark.id))],
    };
  });
}

function hasPlaceIn(text: string, { start, end }: ReviewedEdit): boolean {
  return Number.isInteger(start) && Number.isInteger(end) && start >= 0 && end > start && end <= text.length;
}
