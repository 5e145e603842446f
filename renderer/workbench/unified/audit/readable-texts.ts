// What one document of the project masks and another would let out readable.

import { auditComparisonForm } from '#renderer/review/model/entities/audit-text.ts';
import { getEffectiveEntityText } from '#renderer/review/model/entities/ocr-correction.ts';
import type { ReviewEntity } from '#renderer/review/model/review-entity.ts';
import type { TypedText } from '#renderer/review/screen/view-contract.ts';
import { createSlices } from '#renderer/shell/yield-to-page.ts';
import type { BatchItem } from '#renderer/workbench/documents/batch-item.ts';
import { splitExempted } from '#renderer/workbench/kinds/audit/masked-or-exempted.ts';
import { kindOf } from '#renderer/workbench/kinds/document-kinds.ts';
import { getItemEntities } from '#renderer/workbench/kinds/item-facts.ts';
import { normalizeEntityType } from '#shared/entities/entity-type.ts';
import { hasOnlyLabel } from '#shared/entities/only-label.ts';
import { isUserAddedEntity } from '#shared/workspace/finding-origin.ts';
import type { ReadableText } from './add-matches.ts';
import { isReviewed, type ReviewedItem, reviewedItems } from './document-edits.ts';
import type { ProjectAuditMatch } from './project-audit.ts';

/** A single character stands in every other word. */
const SHORTEST = 2;

const LATIN = /[a-z]/i;
const NAME_TYPES: readonly string[] = ['name_cn', 'org_name'];

interface MaskedText extends TypedText {
  isByHand: boolean;
}

/** Deleted ones and the marks of spreadsheets included. */
const findingsOf = ({
  reviewDraft,
}: ReviewedItem): readonly Pick<ReviewEntity, 'id' | 'text' | 'deleted'>[] => reviewDraft.entities;

/** By the form in which a reader compares them: under another type it is the same text. */
function maskedTextsOf(items: readonly ReviewedItem[]): Map<string, MaskedText> {
  const texts = new Map<string, MaskedText>();
  for (const item of items) {
    const added = new Set(findingsOf(item).flatMap((entity) => (isUserAddedEntity(entity) ? entity.id : [])));
    const written = getItemEntities(item).filter((entity) => !hasOnlyLabel(entity));
    const { maskable } = splitExempted(written, item.documentText);
    for (const entity of maskable) {
      const text = getEffectiveEntityText(entity);
      const form = auditComparisonForm(text);
      const isByHand = added.has(entity.id);
      if (form.length < SHORTEST || (texts.has(form) && !isByHand)) continue;
      texts.set(form, { text, type: entity.type, isByHand });
    }
  }
  return texts;
}

/** "decided": the user has added or deleted the text in this very document, and so knows of its places. */
function knownTextsOf(item: ReviewedItem): Map<string, 'found' | 'decided'> {
  const known = new Map<string, 'found' | 'decided'>();
  for (const entity of findingsOf(item)) {
    const form = auditComparisonForm(entity.text);
    if (entity.deleted || isUserAddedEntity(entity)) known.set(form, 'decided');
    else if (!known.has(form)) known.set(form, 'found');
  }
  return known;
}

/** Detection finds Acme where it stands, but not always ACME. */
const mindsCase = ({ text, type }: MaskedText) =>
  LATIN.test(text) && NAME_TYPES.includes(normalizeEntityType(type));

/**
 * Otherwise detection is even within a document, so a text that it has found there isn't sought again; one that the
 * user had to add is, and so is one that he is about to add elsewhere. The longest come first: who adds them has masked
 * what they contain.
 */
export async function findReadableTexts(leaving: readonly BatchItem[]): Promise<ReadableText[]> {
  const texts = [...maskedTextsOf(reviewedItems())].sort(([a], [b]) => b.length - a.length);
  const placesOf = new Map<string, ProjectAuditMatch[]>();
  const found: [item: ReviewedItem, form: string, masked: MaskedText][] = [];
  const nextSlice = createSlices();

  async function search(
    item: ReviewedItem,
    form: string,
    { text, type, isByHand }: MaskedText,
  ): Promise<void> {
    const { audit } = kindOf(item);
    await nextSlice();
    if (!isByHand && audit.mentions?.(item, text) === false) return;
    const { places } = await audit.find(item, item.reviewDraft, { text, type });
    const readable = places
      .filter(({ covering }) => !covering)
      .map((place) => ({ ...place, fileId: item.id, fileName: item.file.name }));
    placesOf.set(form, [...(placesOf.get(form) ?? []), ...readable]);
  }

  for (const item of leaving.filter(isReviewed)) {
    const known = knownTextsOf(item);
    for (const [form, masked] of texts) {
      const state = known.get(form);
      if (state === 'decided') continue;
      if (state && !masked.isByHand && !mindsCase(masked)) found.push([item, form, masked]);
      else await search(item, form, masked);
    }
  }
  for (const [item, form, masked] of found) if (placesOf.get(form)?.length) await search(item, form, masked);
  return texts.flatMap(([form, { text, type }]) => {
    const places = placesOf.get(form) ?? [];
    return places.length > 0 ? { text, type, places } : [];
  });
}
