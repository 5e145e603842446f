// What one document of the project masks and another would let out readable, also in a short form: 知礼 for 宋知礼.

import { auditComparisonForm } from '#renderer/review/model/entities/audit-text.ts';
import { getEffectiveEntityText } from '#renderer/review/model/entities/ocr-correction.ts';
import type { ReviewEntity } from '#renderer/review/model/review-entity.ts';
import type { TypedText } from '#renderer/review/screen/view-contract.ts';
import { pelno } from '#renderer/shell/back-end.ts';
import { createSlices } from '#renderer/shell/yield-to-page.ts';
import { type BatchItem, findingsDraftOf } from '#renderer/workbench/documents/batch-item.ts';
import type { AuditedPlace } from '#renderer/workbench/kinds/audit/document-audit.ts';
import { splitExempted } from '#renderer/workbench/kinds/audit/masked-or-exempted.ts';
import { kindOf } from '#renderer/workbench/kinds/document-kinds.ts';
import { startsOfUnmarked } from '#renderer/workbench/kinds/export/text-kinds.ts';
import { getItemEntities } from '#renderer/workbench/kinds/item-facts.ts';
import { normalizeEntityType } from '#shared/entities/entity-type.ts';
import type { NameInText } from '#shared/entities/known-names.ts';
import { hasOnlyLabel } from '#shared/entities/only-label.ts';
import { isDeletedInTurn, isUserAddedEntity } from '#shared/workspace/finding-origin.ts';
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
    if (isDeletedInTurn(entity)) continue;
    const form = auditComparisonForm(entity.text);
    if (entity.deleted || isUserAddedEntity(entity)) known.set(form, 'decided');
    else if (!known.has(form)) known.set(form, 'found');
  }
  return known;
}

/** Detection finds Acme where it stands, but not always ACME. */
const mindsCase = ({ text, type }: MaskedText) =>
  LATIN.test(text) && NAME_TYPES.includes(normalizeEntityType(type));

type UsesOfNames = ReadonlyMap<string, NameInText>;

/** For each document how it uses the names, and which short forms it has of them. */
async function usesOfNames(
  items: readonly ReviewedItem[],
  masked: ReadonlyMap<string, MaskedText>,
): Promise<UsesOfNames[]> {
  const known = [...masked.values()]
    .map(({ text, type }) => ({ text: text.trim(), type: normalizeEntityType(type) }))
    .filter(({ type }) => NAME_TYPES.includes(type));
  if (known.length === 0) return items.map(() => new Map());
  const texts: string[] = [];
  for (const item of items) texts.push(await kindOf(item).audit.readText(item));
  const found = await pelno().desensitization.findKnownNames({ texts, known });
  return found.map((names) => new Map(names.map((name) => [auditComparisonForm(name.text), name])));
}

const textStartOf = (place: AuditedPlace): number | undefined =>
  'match' in place && place.match.source === 'text' ? place.match.start : undefined;

/** Where the text in which a document is searched begins in all that has been read of it. */
const readFrom = ({ fileKind, documentText }: ReviewedItem): number =>
  fileKind === 'markdown' ? documentText.length + 1 : 0;

const NOWHERE: ReadonlySet<number> = new Set();

function textMaskFinder(): (item: ReviewedItem) => ReadonlySet<number> {
  const known = new Map<ReviewedItem, ReadonlySet<number>>();
  return (item) => {
    const earlier = item.fileKind === 'docx' ? known.get(item) : NOWHERE;
    if (earlier) return earlier;
    const { maskable } = splitExempted(getItemEntities(item), item.documentText);
    const starts = startsOfUnmarked(item, maskable, findingsDraftOf(item)?.entities ?? []);
    known.set(item, starts);
    return starts;
  };
}

interface Search {
  item: ReviewedItem;
  form: string;
  wanted: MaskedText;
  isDoubtful: boolean;
  /** Where the document's text has it as a mere word. */
  asWord: readonly number[];
}

/**
 * Otherwise detection is even within a document, so a text that it has found there isn't sought again; one that the
 * user had to add is, and so is one that he is about to add elsewhere. The longest come first: who adds them has masked
 * what they contain.
 */
export async function findReadableTexts(leaving: readonly BatchItem[]): Promise<ReadableText[]> {
  const masked = maskedTextsOf(reviewedItems());
  const items = leaving.filter(isReviewed);
  const uses = await usesOfNames(items, masked);
  const shortForms = uses
    .flatMap((names) => [...names])
    .flatMap(([form, { text, type, use }]): [string, MaskedText][] =>
      use === 'short' ? [[form, { text, type, isByHand: false }]] : [],
    );
  const texts = [...new Map([...shortForms, ...masked])].sort(([a], [b]) => b.length - a.length);
  const sure = new Map<string, ProjectAuditMatch[]>();
  const doubtful = new Map<string, ProjectAuditMatch[]>();
  const found: Search[] = [];
  const nextSlice = createSlices();
  const maskedByText = textMaskFinder();

  async function search({ item, form, wanted, isDoubtful, asWord }: Search): Promise<void> {
    const { text, type, isByHand } = wanted;
    const { audit } = kindOf(item);
    await nextSlice();
    if (!isByHand && audit.mentions?.(item, text) === false) return;
    const { places } = await audit.find(item, item.reviewDraft, { text, type });
    const readable = places
      .filter((place) => !place.covering && !maskedByText(item).has(textStartOf(place) ?? -1))
      .map((place) => ({ ...place, fileId: item.id, fileName: item.file.name }));
    const wordStarts = new Set(asWord);
    const isWord = (place: ProjectAuditMatch) =>
      isDoubtful || wordStarts.has((textStartOf(place) ?? -1) + readFrom(item));
    // A Word file is masked by text: all of its places leave readable, or none.
    const isByPlace = item.fileKind !== 'docx' || readable.every(isWord);
    for (const [placesOf, own] of [
      [sure, readable.filter((place) => !isByPlace || !isWord(place))],
      [doubtful, readable.filter((place) => isByPlace && isWord(place))],
    ] as const) {
      if (own.length > 0) placesOf.set(form, [...(placesOf.get(form) ?? []), ...own]);
    }
  }

  for (const [index, item] of items.entries()) {
    const known = knownTextsOf(item);
    const left = findingsOf(item).flatMap((entity) =>
      entity.deleted && !isDeletedInTurn(entity) ? auditComparisonForm(entity.text) : [],
    );
    for (const [form, wanted] of texts) {
      const { use, asWord = [] } = uses[index].get(form) ?? {};
      if (use === 'word' || (use !== 'short' && !masked.has(form))) continue;
      // Who leaves 宋知礼 readable in this document means 知礼 as well.
      if (use === 'short' && left.some((whole) => whole.endsWith(form))) continue;
      const state = known.get(form);
      if (state === 'decided') continue;
      const one = { item, form, wanted, isDoubtful: use === 'doubtful', asWord };
      if (state && !wanted.isByHand && !mindsCase(wanted)) found.push(one);
      else await search(one);
    }
  }
  for (const one of found) {
    if (sure.get(one.form)?.length || doubtful.get(one.form)?.length) await search(one);
  }
  return texts.flatMap(([form, { text, type }]): ReadableText[] => {
    const places = sure.get(form) ?? [];
    const perhaps = doubtful.get(form) ?? [];
    return [
      ...(places.length > 0 ? [{ text, type, places }] : []),
      ...(perhaps.length > 0 ? [{ text, type, places: perhaps, isDoubtful: true as const }] : []),
    ];
  });
}
