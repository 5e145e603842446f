// From findings to marks: highlights while reviewing, replacements in the masked preview.
import type { ReviewEntity } from '#renderer/review/model/review-entity.ts';
import { entityTypeLabel } from '#shared/entities/entity-type.ts';
import type { TextSpan } from '#shared/entities/pii-match.ts';
import { starsFor } from '#shared/entities/type-masks.ts';
import { maskedParts } from '#shared/masked-parts.ts';
import { planReviewedMasks, type ReviewedEdit, type ReviewedEditGroup } from '#shared/reviewed-edits.ts';
import type { MaskedPreview, SurfaceConflict } from '../surface-contract.ts';
import type { Mark } from './text-run.ts';

/** Where a finding stands in the text that is drawn; nothing when it has no place there. */
export type PlaceOf = (entity: ReviewEntity) => TextSpan | undefined;

export function placeIn(text: string, start = -1, end = -1): TextSpan | undefined {
  return Number.isInteger(start) && Number.isInteger(end) && start >= 0 && end > start && end <= text.length
    ? { start, end }
    : undefined;
}

export function conflictSidesOf(conflicts: readonly SurfaceConflict[] = []): Map<string, Mark['conflict']> {
  const sides = new Map<string, Mark['conflict']>();
  for (const { entityIds } of conflicts) for (const id of entityIds) sides.set(id, 'short');
  for (const { longEntityId } of conflicts) sides.set(longEntityId, 'long');
  return sides;
}

/** Remembers the mark of each entity, so that a list with one change costs little more than walking it. */
export function highlightMarker(placeOf: PlaceOf) {
  const known = new WeakMap<ReviewEntity, Mark | undefined>();
  return (entities: readonly ReviewEntity[], conflicts?: readonly SurfaceConflict[]): Mark[] => {
    const sides = conflictSidesOf(conflicts);
    const marks: Mark[] = [];
    for (const entity of entities) {
      let mark = known.get(entity);
      if (!mark) {
        const { id, type, text } = entity;
        const place = placeOf(entity);
        if (!place) continue;
        mark = { id, type, title: `${entityTypeLabel(type)}: ${text}`, ...place };
        known.set(entity, mark);
      }
      marks.push(sides.has(mark.id) ? { ...mark, conflict: sides.get(mark.id) } : mark);
    }
    return marks;
  };
}

function editsOf(
  entities: readonly ReviewEntity[],
  { replacements, echoes = [] }: MaskedPreview,
  placeOf: PlaceOf,
): ReviewedEdit[] {
  return [...entities, ...echoes].flatMap((entity) => {
    const { id, type } = entity;
    const place = placeOf(entity);
    const replacement = replacements.get(id)?.text;
    return place && replacement !== undefined ? [{ id, type, replacement, ...place }] : [];
  });
}

/** In a Word file each of two findings that overlap has a mark of its own. */
export function wordPreviewGroups(
  text: string,
  entities: readonly ReviewEntity[],
  preview: MaskedPreview,
  placeOf: PlaceOf,
): ReviewedEditGroup[] {
  return maskedParts(text, editsOf(entities, preview, placeOf)).map(({ mark, ...part }) => ({
    ...part,
    ids: [mark.id],
    effectiveIds: [mark.id],
  }));
}

/** Findings of a Markdown file that overlap become one replacement, as in the export. */
export function previewGroups(
  text: string,
  entities: readonly ReviewEntity[],
  preview: MaskedPreview,
  placeOf: PlaceOf,
): ReviewedEditGroup[] {
  const { fullStars } = preview;
  return planReviewedMasks(text, editsOf(entities, preview, placeOf)).map((group) =>
    fullStars && group.effectiveIds.length > 1
      ? { ...group, replacement: starsFor(text.slice(group.start, group.end)) }
      : group,
  );
}

export function marksOfGroups(
  groups: readonly ReviewedEditGroup[],
  entities: readonly ReviewEntity[],
  { replacements, echoes = [] }: MaskedPreview,
): Mark[] {
  const types = new Map([...entities, ...echoes].map(({ id, type }) => [id, type]));
  return groups.map(({ start, end, replacement, ids: [id], effectiveIds }) => ({
    id: id ?? `markup-${start}`,
    type: types.get(id) ?? 'other',
    start,
    end,
    replacement,
    pseudonym: effectiveIds.some((member) => replacements.get(member)?.pseudonym),
  }));
}
