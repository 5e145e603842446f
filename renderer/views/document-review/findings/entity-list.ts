// The list under review, made from what detection found or from a draft.
import {
  normalizeDocxReviewEntities,
  reconcileDocxReviewEntities,
} from '#renderer/review/model/entities/docx-entities.ts';
import { reviewEntityIdentityKey } from '#renderer/review/model/entities/entity-identity.ts';
import { splitBlankEdges } from '#renderer/review/model/entities/text/blank-text.ts';
import { docxRegionAt } from '#renderer/review/model/entities/text/docx-line-region.ts';
import { makePseudonymKey } from '#renderer/review/model/entity-keys.ts';
import type { IncomingEntity, ReviewEntity } from '#renderer/review/model/review-entity.ts';
import { hydrateEntityReviewState } from '#renderer/review/screen/review-state.ts';
import { isRejectedEntity, isUserAddedEntity } from '#shared/workspace/finding-origin.ts';
import { expandDocxEntitiesToOccurrences } from '../text-surface/occurrences.ts';
import { normalizeMarkdownReviewEntity } from './markdown-entity.ts';
import { pruneRedundantEntities } from './renderable.ts';
import { type ReviewedText, selectionContexts } from './reviewed-text.ts';

const dedupKeys = new WeakMap<ReviewEntity, string>();

/** Remembered, since every draft asks again for all findings. */
function reviewEntityDedupKey(entity: ReviewEntity): string {
  let key = dedupKeys.get(entity);
  if (key === undefined) {
    key = `${reviewEntityIdentityKey(entity)}|${entity.meta.markdownScanStart ?? entity.meta.imagePath ?? ''}`;
    dedupKeys.set(entity, key);
  }
  return key;
}

function isReviewEntity(finding: IncomingEntity): finding is ReviewEntity {
  return !!finding.id && finding.startOffset !== undefined && finding.text !== undefined;
}

function fromDocxDetection(finding: IncomingEntity, index: number, text: string): ReviewEntity {
  const start = (finding.position?.start ?? 0) + splitBlankEdges(finding.original ?? '').leading;
  const region = finding.region || finding.meta?.region || docxRegionAt(text, start).region;
  const [entity] = normalizeDocxReviewEntities(
    [{ ...finding, id: finding.id?.trim() || `entity-${index}`, region }],
    text,
  );
  const fullName = entity.meta.fullName?.trim();
  return fullName ? { ...entity, canonicalKey: makePseudonymKey(entity.type, fullName) } : entity;
}

function normalizeDetectionForReview(
  finding: IncomingEntity,
  index: number,
  { text, markdown }: ReviewedText,
): ReviewEntity {
  if (markdown) return normalizeMarkdownReviewEntity(finding, index, text, markdown);
  if (isReviewEntity(finding)) return { ...finding, meta: finding.meta ?? {} };
  return fromDocxDetection(finding, index, text);
}

function distinct(
  entities: readonly ReviewEntity[],
  replaces: (later: ReviewEntity, kept: ReviewEntity) => boolean,
) {
  const byKey = new Map<string, ReviewEntity>();
  for (const entity of entities) {
    const key = reviewEntityDedupKey(entity);
    const kept = byKey.get(key);
    if (!kept || replaces(entity, kept)) byKey.set(key, entity);
  }
  return [...byKey.values()];
}

/** A decision names its finding by id; two with one id would share their fate. The earlier one keeps it. */
function withUniqueIds(entities: readonly ReviewEntity[]): ReviewEntity[] {
  const taken = new Set<string>();
  return entities.map((entity) => {
    let { id } = entity;
    for (let count = taken.size; taken.has(id); count++) id = `${entity.id}-${count}`;
    taken.add(id);
    return id === entity.id ? entity : { ...entity, id };
  });
}

function expanded(
  entities: readonly ReviewEntity[],
  { text, markdown }: ReviewedText,
): readonly ReviewEntity[] {
  return markdown ? entities : expandDocxEntitiesToOccurrences(withUniqueIds(entities), text);
}

function finished(entities: readonly ReviewEntity[], document: ReviewedText): ReviewEntity[] {
  return pruneRedundantEntities(withUniqueIds(entities), document).map((entity) => {
    const hasContexts = entity.selectionContextBefore || entity.selectionContextAfter;
    const span = { start: entity.startOffset, end: entity.endOffset };
    const complete = hasContexts ? entity : { ...entity, ...selectionContexts(document.text, span) };
    return hydrateEntityReviewState(complete, !!document.markdown);
  });
}

function normalized(
  findings: readonly IncomingEntity[],
  document: ReviewedText,
  firstIndex = 0,
): ReviewEntity[] {
  return distinct(
    findings.map((finding, index) => normalizeDetectionForReview(finding, firstIndex + index, document)),
    (later, kept) => !!kept.deleted && !later.deleted,
  );
}

/** With what is found at the very place of an addition, which has no record of its own. */
function notingFound(
  reviewed: readonly ReviewEntity[],
  findings: readonly ReviewEntity[],
): readonly ReviewEntity[] {
  const isAddition = (entity: ReviewEntity) => !entity.deleted && isUserAddedEntity(entity);
  if (!reviewed.some(isAddition)) return reviewed;
  const byKey = new Map(
    findings
      .filter((entity) => !entity.deleted && !isUserAddedEntity(entity))
      .map((entity) => [reviewEntityDedupKey(entity), entity]),
  );
  return reviewed.map((entity) => {
    const found = isAddition(entity) && byKey.get(reviewEntityDedupKey(entity));
    if (!found) return entity;
    return { ...entity, meta: { ...entity.meta, found: { ...found, id: `found-${entity.id}` } } };
  });
}

export function entitiesFrom(findings: readonly IncomingEntity[], document: ReviewedText): ReviewEntity[] {
  return finished(expanded(normalized(findings, document), document), document);
}

/** A new detection of the same document. What the user decided stays. */
export function reconciledEntities(
  findings: readonly IncomingEntity[],
  reviewed: readonly ReviewEntity[],
  document: ReviewedText,
  isComplete: boolean,
): ReviewEntity[] {
  const fresh = expanded(normalized(findings, document), document);
  return finished(reconcileDocxReviewEntities(fresh, notingFound(reviewed, fresh), isComplete), document);
}

export function withAppendedFindings(
  reviewed: readonly ReviewEntity[],
  findings: readonly IncomingEntity[],
  document: ReviewedText,
): { entities: readonly ReviewEntity[]; count: number } {
  const known = new Set(reviewed.map(reviewEntityDedupKey));
  const found = normalized(findings, document, reviewed.length);
  const added = found.filter((entity) => !known.has(reviewEntityDedupKey(entity)));
  const noted = notingFound(reviewed, found);
  if (added.length === 0) return { entities: noted, count: 0 };
  return { entities: finished(expanded([...noted, ...added], document), document), count: added.length };
}

/** One record for each place: the user's addition outranks a deletion, and a deletion what detection found. */
export function entitiesForDraft(entities: readonly ReviewEntity[]): ReviewEntity[] {
  const rank = (entity: ReviewEntity) => (isRejectedEntity(entity) ? 1 : isUserAddedEntity(entity) ? 2 : 0);
  return distinct(entities, (later, kept) => rank(later) > rank(kept));
}
