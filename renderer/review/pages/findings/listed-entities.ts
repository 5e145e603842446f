// One place is often found several times: in the text layer, by OCR, by the user. The list shows it once.

import { entityTypeTextKey } from '#renderer/review/model/entities/entity-index.ts';
import { getEffectiveEntityText } from '#renderer/review/model/entities/ocr-correction.ts';
import { entityPageNumber } from '#renderer/review/model/entities/pages/unlocated.ts';
import type { ReviewEntity } from '#renderer/review/model/review-entity.ts';
import { normalizeEntityIdentityText } from '#shared/entities/identity-text.ts';
import { bottomOf } from '#shared/geometry/box-math.ts';
import { groupBy } from '#shared/group-by.ts';
import { isUserAddedEntity } from '#shared/workspace/finding-origin.ts';
import { overlapsSmallerArea } from '../geometry/rects.ts';
import { boxesOnPages, isUnlocated, pagesOfEntity } from './page-entity.ts';
import { openUnlocatedEntities } from './unlocated-entities.ts';

interface Facts {
  key: string;
  /** The same for all types. */
  textKey: string;
  /** Without guesses, which say nothing about the place. Few findings are held against another. */
  boxes?: ReturnType<typeof boxesOnPages>;
  isUsersOwn: boolean;
}

const factsByEntity = new WeakMap<ReviewEntity, Facts>();

function factsOf(entity: ReviewEntity): Facts {
  let facts = factsByEntity.get(entity);
  if (!facts) {
    const textKey = `${normalizeEntityIdentityText(getEffectiveEntityText(entity))}|${entityPageNumber(entity)}`;
    facts = {
      key: entityTypeTextKey(entity.type, textKey),
      textKey,
      isUsersOwn: isUserAddedEntity(entity),
    };
    factsByEntity.set(entity, facts);
  }
  return facts;
}

const keyOf = (entity: ReviewEntity) => factsOf(entity).key;

function boxesOf(entity: ReviewEntity) {
  const facts = factsOf(entity);
  facts.boxes ??= isUnlocated(entity) ? [] : boxesOnPages(entity);
  return facts.boxes;
}

function shareAPlace(a: ReviewEntity, b: ReviewEntity): boolean {
  return boxesOf(a).some((box) => boxesOf(b).some((other) => overlapsSmallerArea(box, other)));
}

/** In the given order. Of several in one place the user's own is shown; one without a place until a mask stands for it. */
export function visibleReviewEntities(masked: readonly ReviewEntity[]): readonly ReviewEntity[] {
  const rank = (entity: ReviewEntity) => (factsOf(entity).isUsersOwn ? 0 : 1);
  const merged = new Set(masked.filter(isUnlocated));
  if (merged.size > 0) for (const entity of openUnlocatedEntities(masked)) merged.delete(entity);
  for (const alike of groupBy(masked, keyOf).values()) {
    if (alike.length === 1) continue;
    const kept: ReviewEntity[] = [];
    for (const entity of alike.sort((a, b) => rank(a) - rank(b))) {
      if (kept.some((other) => shareAPlace(entity, other))) merged.add(entity);
      else kept.push(entity);
    }
  }
  return merged.size > 0 ? masked.filter((entity) => !merged.has(entity)) : masked;
}

function beginsBehind(other: ReviewEntity, entity: ReviewEntity): boolean {
  const [[box], [own]] = [boxesOf(other), boxesOf(entity)];
  const middle = own.y + own.height / 2;
  return !!box && (box.y > middle || (bottomOf(box) > middle && box.x > own.x));
}

/** Those of detection stay in the order of the text. The user's own, which came last, go to where they lie among them. */
export function inPlaceOnPages(listed: readonly ReviewEntity[]): readonly ReviewEntity[] {
  const isOwn = (entity: ReviewEntity) => factsOf(entity).isUsersOwn && boxesOf(entity).length > 0;
  if (!listed.some(isOwn)) return listed;
  return [...groupBy(listed, (entity) => pagesOfEntity(entity)[0]).values()].flatMap((members) => {
    const placed = members.filter((entity) => !isOwn(entity));
    for (const entity of members.filter(isOwn)) {
      const at = placed.findIndex((other) => beginsBehind(other, entity));
      placed.splice(at < 0 ? placed.length : at, 0, entity);
    }
    return placed;
  });
}

/** With the unlisted copies in their places, which would otherwise turn up as soon as the listed one is gone. */
export function withCopies(
  chosen: readonly ReviewEntity[],
  all: readonly ReviewEntity[],
  isTypeMeant: boolean,
): ReviewEntity[] {
  const textKeyOf = (entity: ReviewEntity) => factsOf(entity).textKey;
  const chosenByText = groupBy(chosen, textKeyOf);
  // The user may have given what was found there another type.
  const isMeantWith = (entity: ReviewEntity, other: ReviewEntity) =>
    keyOf(entity) === keyOf(other) || (!isTypeMeant && factsOf(other).isUsersOwn);
  const isCopyOf = (entity: ReviewEntity, other: ReviewEntity) =>
    entity === other || (isMeantWith(entity, other) && shareAPlace(entity, other));
  return all.filter(
    (entity) =>
      !entity.deleted && chosenByText.get(textKeyOf(entity))?.some((other) => isCopyOf(entity, other)),
  );
}
