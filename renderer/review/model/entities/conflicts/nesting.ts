// What it means that one finding of a text lies inside another.

import type { ReviewEntity } from '#renderer/review/model/review-entity.ts';
import { normalizeEntityType } from '#shared/entities/entity-type.ts';
import { normalizeEntityIdentityText } from '#shared/entities/identity-text.ts';
import { isFullNameOfAlias } from '#shared/entities/org-alias.ts';
import { unquotedName } from '#shared/entities/org-suffix.ts';
import { isWantedByUser } from '#shared/user-rules/forced-finding.ts';
import { isUserOriginEntity } from '#shared/workspace/finding-origin.ts';
import { withoutBlanks } from '../text/blank-text.ts';

/**
 * Unanchored and case-insensitive, so a longer source name such as "table_context_ner_docx"
 * matches too.
 */
const TABLE_ORIGIN = /table_context|docx_table|visual_table/i;
/** "人民币", "（含税）", "元整", "," */
const AMOUNT_TRIMMINGS = /人民币|[（(][^）)]*[）)]|元整|万元|元|,/g;
/** "（普通合伙）" */
const TRAILING_BRACKET = /[（(][^（）()]{1,20}[）)]$/;
/**
 * Anchored at the end: 华远公司 matches, while a name that closes with a bracket does not.
 */
const ORGANISATION_ENDING = /(?:公司|企业|集团|银行|分行|支行|合伙|事务所|中心|研究院|研究所)$/;
/**
 * Most characters by which a text may stand away from the place that its offsets give.
 */
const MAX_DRIFT = 4;

export const rangeLengthOf = (entity: ReviewEntity): number => entity.endOffset - entity.startOffset;

/**
 * Both ends are inclusive, so two findings with equal offsets contain each other. Callers test
 * both directions to recognise the same place.
 */
export function containsEntity(outer: ReviewEntity, inner: ReviewEntity): boolean {
  return outer.startOffset <= inner.startOffset && outer.endOffset >= inner.endOffset;
}

export function isSameType(a: ReviewEntity, b: ReviewEntity): boolean {
  return a.type === b.type || normalizeEntityType(a.type) === normalizeEntityType(b.type);
}

/** Deleted, or without a place in the text. */
export function isInvalidTextEntity({ deleted, startOffset, endOffset, meta }: ReviewEntity): boolean {
  // The offset test is negated as a whole, so a missing or NaN offset counts as invalid as well.
  return !!deleted || !(startOffset >= 0 && endOffset > startOffset) || meta.invalidOccurrence === true;
}

export function isSyntheticOccurrence(entity: ReviewEntity): boolean {
  return entity.meta.syntheticOccurrence === true;
}

function isTableContextEntity({ meta }: ReviewEntity): boolean {
  return TABLE_ORIGIN.test(meta.source || meta.region || '');
}

/**
 * The order of the arguments matters. A finding of the user beats one that isn't, on either side;
 * otherwise `b` wins, unless only `a` comes from a table and the user didn't ask for `b`. Callers
 * therefore pass the inner finding first and the outer one second.
 */
export function preferredOverlapEntity(a: ReviewEntity, b: ReviewEntity): ReviewEntity {
  const isUsers = isUserOriginEntity(a);
  if (isUsers !== isUserOriginEntity(b)) return isUsers ? a : b;
  return isTableContextEntity(a) && !isTableContextEntity(b) && !isWantedByUser(b) ? a : b;
}

/** The inner text stands in the outer one where the offsets put it, give or take dropped blanks. */
export function isContainedText(inner: ReviewEntity, outer: ReviewEntity): boolean {
  const innerText = normalizeEntityIdentityText(inner.text);
  if (!innerText) return false;
  const drift = (entity: ReviewEntity) => Math.abs(rangeLengthOf(entity) - entity.text.length);
  // Drift is the gap between a range's length and its text's length. For 张三 at 3 against 张三和李四 at
  // 0, both without drift, the tolerance is 1 and the search starts at 2, so the 张三 at 0 doesn't
  // count.
  const tolerance = Math.min(MAX_DRIFT, drift(outer) + drift(inner) + 1);
  const expected = inner.startOffset - outer.startOffset;
  const at = normalizeEntityIdentityText(outer.text).indexOf(innerText, expected - tolerance);
  return at >= 0 && at <= expected + tolerance;
}

export function isNestedSameTypeDuplicate(inner: ReviewEntity, outer: ReviewEntity): boolean {
  if (!containsEntity(outer, inner) || !isSameType(inner, outer)) return false;
  // Inside the outer range, an equal length means the same offsets, so the whole texts must agree;
  // a shorter finding only has to stand at its place in the outer text.
  return rangeLengthOf(inner) === rangeLengthOf(outer)
    ? normalizeEntityIdentityText(inner.text) === normalizeEntityIdentityText(outer.text)
    : isContainedText(inner, outer);
}

/**
 * Three things have to hold: both are organisations, the names fit as alias and full name, and the
 * short text stands at its place in the long one. After that, one further sign from the list at
 * the end is enough.
 */
export function isOrgShortNameOf(short: ReviewEntity, long: ReviewEntity): boolean {
  if (normalizeEntityType(short.type) !== 'org_name' || !isSameType(short, long)) return false;
  const shortForm = unquotedName(short.text);
  const longText = long.text.trim();
  const longName = [longText, longText.replace(TRAILING_BRACKET, '').trim()].find(
    (name) => name && isFullNameOfAlias(short.text.trim(), name) && unquotedName(name).includes(shortForm),
  );
  // An empty short form would be included in any name, so it is refused here.
  if (!shortForm || !longName || !isContainedText(short, long)) return false;
  const longForm = unquotedName(longName);
  const fullNameOf = ({ meta }: ReviewEntity) => unquotedName(meta.fullName ?? '');
  // A missing key becomes '', and the comparisons below exclude '' so that two findings without a
  // key don't count as agreeing.
  const keyOf = (entity: ReviewEntity) => (entity.canonicalKey || entity.meta.canonicalKey || '').trim();
  const fullName = fullNameOf(short);
  return (
    fullName === longForm ||
    (fullName !== '' && fullName === fullNameOf(long) && fullName !== shortForm) ||
    (keyOf(short) !== '' && keyOf(short) === keyOf(long)) ||
    keyOf(short).endsWith(`:${longForm}`) ||
    (shortForm.length >= 4 && shortForm.length <= 12) ||
    ORGANISATION_ENDING.test(longForm)
  );
}

/**
 * "人民币1,200元整" becomes "1200". In the pattern 元整 stands before 元, or the 整 would be left over.
 */
function amountComparisonForm(text: string): string {
  return withoutBlanks(text.replace(AMOUNT_TRIMMINGS, ''));
}

/**
 * An amount that consists of trimmings alone has an empty form and equals nothing, not even
 * another such amount.
 */
export function isSameAmount(a: ReviewEntity, b: ReviewEntity): boolean {
  if (normalizeEntityType(a.type) !== 'contract_amount' || !isSameType(a, b)) return false;
  const form = amountComparisonForm(a.text);
  return form !== '' && form === amountComparisonForm(b.text);
}

/** For one finding against a list; `dropNestedDuplicates` does it for a whole list. */
export function isRedundantNestedEntity(entity: ReviewEntity, entities: readonly ReviewEntity[]): boolean {
  if (isInvalidTextEntity(entity)) return true;
  let isPassed = false;
  for (const other of entities) {
    // Comparison is by id. From here on, the others stand later in the list than the finding
    // itself, which is how twins are told apart.
    if (other.id === entity.id) isPassed = true;
    else if (isNestedSameTypeDuplicate(entity, other) && !isInvalidTextEntity(other)) {
      // Equal twins would each give way to the other, and the text would be left open: the first one stays.
      const isLaterTwin =
        isPassed && containsEntity(entity, other) && preferredOverlapEntity(other, entity) === entity;
      // For equal twins a and b without a preference, a meets b after its own entry and stays; b
      // meets a before its own entry and is redundant.
      if (!isLaterTwin && preferredOverlapEntity(entity, other) === other) return true;
    }
  }
  return false;
}
