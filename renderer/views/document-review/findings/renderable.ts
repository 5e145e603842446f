// Which findings of the list are masked, and which of them get in each other's way.
import {
  containsEntity,
  isInvalidTextEntity,
  isRedundantNestedEntity,
} from '#renderer/review/model/entities/conflicts/nesting.ts';
import {
  analyzeTextOverlaps,
  type TextEntityConflict,
} from '#renderer/review/model/entities/conflicts/text-conflicts.ts';
import type { ReviewEntity } from '#renderer/review/model/review-entity.ts';
import { isWantedByUser } from '#shared/user-rules/forced-finding.ts';
import { isUserOriginEntity } from '#shared/workspace/finding-origin.ts';
import { SpanIndex } from '../marks/span-index.ts';
import { scanSpanOf } from './markdown-entity.ts';
import type { ReviewedText } from './reviewed-text.ts';

export interface Renderable {
  entities: ReviewEntity[];
  conflicts: TextEntityConflict[];
}

const scanForms = new WeakMap<ReviewEntity, ReviewEntity>();

function isDrawnOnPicture({ meta }: ReviewEntity): boolean {
  return meta.imageAnnotationSource === 'manual_input' && !!meta.imagePath && !!meta.imageBbox;
}

export function isEntityInvalidOccurrence(entity: ReviewEntity): boolean {
  return isDrawnOnPicture(entity) ? !!entity.deleted : isInvalidTextEntity(entity);
}

function inScannedText(entity: ReviewEntity): ReviewEntity {
  let form = scanForms.get(entity);
  if (!form) {
    const { start, end } = scanSpanOf(entity);
    form = { ...entity, startOffset: start, endOffset: end };
    scanForms.set(entity, form);
  }
  return form;
}

/**
 * The findings with offsets that can be compared. What the user added on a picture has made-up ones behind the text, a
 * face that was found there seems to stand at its beginning, and two Markdown findings may share a stretch of source and
 * yet be two places for the export.
 */
function comparable(entities: readonly ReviewEntity[], { text, markdown }: ReviewedText): ReviewEntity[] {
  if (markdown) return entities.map(inScannedText);
  return entities.filter(
    (entity) =>
      entity.startOffset < text.length && !isDrawnOnPicture(entity) && entity.meta.no_text_replace !== true,
  );
}

export function getRenderableEntities(entities: readonly ReviewEntity[], document: ReviewedText): Renderable {
  const valid = entities.filter((entity) => !isEntityInvalidOccurrence(entity));
  const { redundantIds, syntheticIds, coveredIds, conflicts } = analyzeTextOverlaps(
    comparable(valid, document),
  );
  const isMasked = ({ id }: ReviewEntity) =>
    !redundantIds.has(id) && !syntheticIds.has(id) && !coveredIds.has(id);
  return { entities: valid.filter(isMasked), conflicts };
}

/** Without deleted findings, and those that lie under another. */
export function withoutCovered(
  entities: readonly ReviewEntity[],
  document: ReviewedText,
): readonly ReviewEntity[] {
  const live = entities.filter(({ deleted }) => !deleted);
  const { redundantIds, syntheticIds } = analyzeTextOverlaps(comparable(live, document));
  return live.filter(({ id }) => !redundantIds.has(id) && !syntheticIds.has(id));
}

/** The user may take it back, or the list that asks for it. Then what lies under it counts again. */
const mayGo = (entity: ReviewEntity) => isUserOriginEntity(entity) || isWantedByUser(entity);

/**
 * With the texts that each addition covers: a Word file has more than its text, and who is named there as the author of a
 * comment is still the same person.
 */
export function withCoveredTexts(
  masked: readonly ReviewEntity[],
  entities: readonly ReviewEntity[],
  document: ReviewedText,
): ReviewEntity[] {
  const known = new Set(masked.map(({ text }) => text));
  const covered = new SpanIndex(
    comparable(entities, document)
      .filter((entity) => !known.has(entity.text) && !isInvalidTextEntity(entity))
      .map((entity) => ({ start: entity.startOffset, end: entity.endOffset, entity })),
  );
  return masked.map((entity) => {
    const around = mayGo(entity)
      ? covered.overlapping({ start: entity.startOffset, end: entity.endOffset })
      : [];
    const texts = Array.from(around, (span) => span.entity).filter((inner) => containsEntity(entity, inner));
    const coveredTexts = [...new Set(texts.map(({ text }) => text))];
    return coveredTexts.length > 0 ? { ...entity, meta: { ...entity.meta, coveredTexts } } : entity;
  });
}

/** Without the findings that another one covers for good, and without deleted ones where something is masked. */
export function pruneRedundantEntities(
  entities: readonly ReviewEntity[],
  document: ReviewedText,
): ReviewEntity[] {
  const placed = comparable(entities, document);
  const { redundantIds, syntheticIds } = analyzeTextOverlaps(placed.filter((entity) => !mayGo(entity)));
  const dropped = new Set([...redundantIds, ...syntheticIds]);
  const live = new SpanIndex(
    placed
      .filter((entity) => !isInvalidTextEntity(entity))
      .map((entity) => ({ start: entity.startOffset, end: entity.endOffset, entity })),
  );
  for (const entity of placed) {
    const revived = entity.deleted && { ...entity, deleted: false };
    if (!revived || isInvalidTextEntity(revived)) continue;
    const around = [...live.overlapping({ start: entity.startOffset, end: entity.endOffset })];
    if (
      isRedundantNestedEntity(
        revived,
        around.map((span) => span.entity),
      )
    )
      dropped.add(entity.id);
  }
  return entities.filter(({ id }) => !dropped.has(id));
}
