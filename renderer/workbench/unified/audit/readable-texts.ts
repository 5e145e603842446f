// What is masked in one place and would leave readable in another, of the same document or of another one of the project,
// also in a short form: 知礼 for 宋知礼.

import { auditComparisonForm } from '#renderer/review/model/entities/audit-text.ts';
import { getEffectiveEntityText } from '#renderer/review/model/entities/ocr-correction.ts';
import type { ReviewEntity } from '#renderer/review/model/review-entity.ts';
import type { TypedText } from '#renderer/review/screen/view-contract.ts';
import { pelno } from '#renderer/shell/back-end.ts';
import { createSlices } from '#renderer/shell/yield-to-page.ts';
import {
  type BatchItem,
  findingsDraftOf,
  isSpreadsheet,
  sheetDraftOf,
  sourcePathOf,
} from '#renderer/workbench/documents/batch-item.ts';
import type { AuditedPlace } from '#renderer/workbench/kinds/audit/document-audit.ts';
import { splitExempted } from '#renderer/workbench/kinds/audit/masked-or-exempted.ts';
import { cellTextsOf } from '#renderer/workbench/kinds/audit/sheets.ts';
import { kindOf, textKindOf } from '#renderer/workbench/kinds/document-kinds.ts';
import { startsOfUnmarked } from '#renderer/workbench/kinds/export/text-kinds.ts';
import { getItemEntities } from '#renderer/workbench/kinds/item-facts.ts';
import { normalizeEntityType } from '#shared/entities/entity-type.ts';
import type { NameInText } from '#shared/entities/known-names.ts';
import { hasOnlyLabel } from '#shared/entities/only-label.ts';
import type { TextSpan } from '#shared/entities/pii-match.ts';
import { REGION_NAMES } from '#shared/entities/region-names.ts';
import { groupBy } from '#shared/group-by.ts';
import { countPatternOccurrences } from '#shared/literal-finder.ts';
import { tableCellKey } from '#shared/tables/cell-address.ts';
import { selectedExcelEntities } from '#shared/tables/table-entities.ts';
import { TEXT_SHEET } from '#shared/tables/workbook.ts';
import { isDeletedInTurn, isHiddenByType, isUserAddedEntity } from '#shared/workspace/finding-origin.ts';
import type { ReadableText } from './add-matches.ts';
import { isReviewed, type ReviewedItem, reviewedItems } from './document-edits.ts';
import type { ProjectAuditMatch } from './project-audit.ts';

/** A single character stands in every other word. */
const SHORTEST = 2;

/** 上海, which was taken for the short name of a firm */
const TELLS_NOBODY: ReadonlySet<string> = new Set(REGION_NAMES);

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

/** "added", "deleted": by the user, perhaps at some of its places only. "hidden": with all of its type. */
type KnownText = 'found' | 'added' | 'deleted' | 'hidden';

const isTouchedText = (state?: KnownText) => state === 'added' || state === 'deleted';

function knownTextsOf(item: ReviewedItem): Map<string, KnownText> {
  const known = new Map<string, KnownText>();
  for (const entity of findingsOf(item)) {
    if (isDeletedInTurn(entity)) continue;
    const form = auditComparisonForm(entity.text);
    if (isHiddenByType(entity)) known.set(form, known.get(form) ?? 'hidden');
    else if (entity.deleted) known.set(form, 'deleted');
    else if (known.get(form) === 'deleted') continue;
    else if (isUserAddedEntity(entity)) known.set(form, 'added');
    else if (known.get(form) !== 'added') known.set(form, 'found');
  }
  return known;
}

const isName = ({ type }: MaskedText) => NAME_TYPES.includes(normalizeEntityType(type));

/** Detection finds Acme where it stands, but not always ACME. */
const mindsCase = (wanted: MaskedText) => LATIN.test(wanted.text) && isName(wanted);

/** Those of the names that stand more often in a document than detection has marked them: 大地 is a firm and a word. */
function partlyMarkedNames(item: ReviewedItem, names: readonly string[]): ReadonlySet<string> {
  // A Word file is masked by text, and a table has its texts in cells.
  if (item.fileKind === 'docx' || isSpreadsheet(item) || names.length === 0) return new Set();
  const forms = findingsOf(item).flatMap(({ text, deleted }) => (deleted ? [] : auditComparisonForm(text)));
  const written = countPatternOccurrences(auditComparisonForm(item.documentText), names);
  const marked = countPatternOccurrences(forms.join('\n'), names);
  const alone = groupBy(forms, (form) => form);
  const isPartlyMarked = (name: string) => {
    const ownMarks = alone.get(name)?.length ?? 0;
    // One in a longer name may be marked for itself as well.
    const marks = Math.max(ownMarks, marked.get(name)! - ownMarks);
    return written.get(name)! > marks;
  };
  return new Set(names.filter(isPartlyMarked));
}

/** 500 of one document may be anything in another, and 48 anything in the next column. */
const BARE_NUMBER = /^\d{1,4}$/;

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

/** 007 in 13800071234, 700元 in 1,700元 */
const RUNS_ON = /(?:[a-z\d]|\d[.,])[a-z\d]$/i;

/** Without a text where only the place on a page is known, or the cells are on the disk. */
function writtenAt(item: ReviewedItem, place: AuditedPlace): TextSpan & { text: string } {
  if ('match' in place && place.match.source === 'text') {
    const { start, end } = place.match;
    return { start, end, text: textKindOf(item).export.reviewedText(item).text };
  }
  if ('excelMatch' in place && place.excelMatch.target === 'value') {
    const { sheetId, cellRef, start, end } = place.excelMatch;
    const book = item.excelDocument?.book;
    const texts = book && !book.paged ? cellTextsOf(book) : undefined;
    return { start, end, text: texts?.get(tableCellKey(sheetId, cellRef)) ?? '' };
  }
  return { start: 0, end: 0, text: '' };
}

function isPartOfLonger(item: ReviewedItem, place: AuditedPlace): boolean {
  const { text, start, end } = writtenAt(item, place);
  const runsOn = (at: number) =>
    at > 0 && at < text.length && RUNS_ON.test(text.slice(Math.max(0, at - 2), at + 1));
  return runsOn(start) || runsOn(end);
}

/** Where the text in which a document is searched begins in all that has been read of it. */
const readFrom = ({ fileKind, documentText }: ReviewedItem): number =>
  fileKind === 'markdown' ? documentText.length + 1 : 0;

const isSum = (type: string) => normalizeEntityType(type) === 'contract_amount';

function leavesSumsReadable(item: ReviewedItem): boolean {
  const searched = sheetDraftOf(item)?.enabledTypes;
  return searched !== undefined && !searched.some(isSum);
}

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

/** What is masked in a cell is masked beside the cells as well. */
const leavesWithCells = (item: ReviewedItem, place: AuditedPlace, form: string): boolean =>
  'excelMatch' in place &&
  place.excelMatch.sheetId === TEXT_SHEET.id &&
  selectedExcelEntities(sheetDraftOf(item)?.entities ?? []).some(
    (mark) => mark.sheetId !== TEXT_SHEET.id && auditComparisonForm(mark.text) === form,
  );

interface Search {
  item: ReviewedItem;
  form: string;
  wanted: MaskedText;
  state?: KnownText;
  /** Detection has judged every place that is written like one of these. */
  judged?: ReadonlySet<string>;
  isDoubtful: boolean;
  /** Detection has left some of its places. */
  isPartlyMarked: boolean;
  /** Where the document's text has it as a mere word. */
  asWord: readonly number[];
}

/**
 * Detection is mostly even within a document, so a text that it has found there isn't sought again, unless it is a name
 * that stands there more often, or the user has changed something about it or is about to add it elsewhere. The longest
 * come first: who adds them has masked what they contain.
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
  const texts = [...new Map([...shortForms, ...masked])]
    .filter(([form]) => !TELLS_NOBODY.has(form))
    .sort(([a], [b]) => b.length - a.length);
  const sure = new Map<string, ProjectAuditMatch[]>();
  const doubtful = new Map<string, ProjectAuditMatch[]>();
  const deleted = new Map<string, ProjectAuditMatch[]>();
  const found: Search[] = [];
  const listed = new Set<string>();
  /** For each document the characters of longer texts: 晓雯 of 顾晓雯 alone would leave her surname. */
  const inLonger = new Map<string, Set<number>>();
  const nextSlice = createSlices();
  const maskedByText = textMaskFinder();

  async function search(one: Search): Promise<void> {
    const { item, form, wanted, state, judged, isDoubtful, isPartlyMarked, asWord } = one;
    const { text, type, isByHand } = wanted;
    const { audit } = kindOf(item);
    const isTouched = isTouchedText(state);
    await nextSlice();
    if (!isByHand && !isTouched && audit.mentions?.(item, text) === false) return;
    const { places } = await audit.find(item, item.reviewDraft, { text, type });
    const isJudged = (place: AuditedPlace) => {
      const written = writtenAt(item, place);
      return judged?.has(written.text.slice(written.start, written.end)) ?? false;
    };
    const wordStarts = new Set(asWord);
    const taken = inLonger.get(item.id) ?? new Set<number>();
    inLonger.set(item.id, taken);
    const isMereWord = (place: AuditedPlace) => wordStarts.has((textStartOf(place) ?? -1) + readFrom(item));
    const readable = places
      .filter((place) => !taken.has(textStartOf(place) ?? -1))
      // The user has seen it too, and left it as it is.
      .filter((place) => !(isTouched && isMereWord(place)))
      .filter((place) => !place.covering && !maskedByText(item).has(textStartOf(place) ?? -1))
      .filter((place) => !isPartOfLonger(item, place) && !leavesWithCells(item, place, form))
      // 24,000元 and 贰万肆仟元 are one sum in a table.
      .filter((place) => (isPartlyMarked || !isJudged(place)) && !listed.has(`${item.id} ${place.id}`))
      .map((place) => ({ ...place, fileId: item.id, fileName: sourcePathOf(item) }));
    for (const { id } of readable) listed.add(`${item.id} ${id}`);
    for (const place of places) {
      if (textStartOf(place) === undefined) continue;
      const { start, end } = writtenAt(item, place);
      for (let at = start; at < end; at++) taken.add(at);
    }
    const isWord = (place: ProjectAuditMatch) => isDoubtful || isMereWord(place) || isJudged(place);
    // A Word file is masked by text: all of its places leave readable, or none. But a place can be spared.
    const isByPlace = item.fileKind !== 'docx' || isTouched || readable.every(isWord);
    for (const [placesOf, own] of [
      [state === 'deleted' ? deleted : sure, readable.filter((place) => !isByPlace || !isWord(place))],
      [doubtful, readable.filter((place) => isByPlace && isWord(place))],
    ] as const) {
      if (own.length > 0) placesOf.set(form, [...(placesOf.get(form) ?? []), ...own]);
    }
  }

  for (const [index, item] of items.entries()) {
    const known = knownTextsOf(item);
    const names = texts.filter(
      ([form, wanted]) => known.get(form) === 'found' && !wanted.isByHand && isName(wanted),
    );
    const partlyMarked = partlyMarkedNames(
      item,
      names.map(([form]) => form),
    );
    const judged = new Set(
      findingsOf(item).flatMap((entity) => (isDeletedInTurn(entity) ? [] : entity.text)),
    );
    for (const [form, wanted] of texts) {
      const { use, asWord = [] } = uses[index].get(form) ?? {};
      if (use === 'word' || (use !== 'short' && !masked.has(form))) continue;
      const state = known.get(form);
      if (state === 'hidden') continue;
      const isFound = state === 'found' && !wanted.isByHand;
      const isPartlyMarked = partlyMarked.has(form);
      const isDoubtful =
        use === 'doubtful' ||
        (isPartlyMarked && !mindsCase(wanted)) ||
        (!isTouchedText(state) && !wanted.isByHand && BARE_NUMBER.test(form));
      const one = { item, form, wanted, state, isDoubtful, isPartlyMarked, asWord };
      if (isFound && !isPartlyMarked && !mindsCase(wanted)) found.push(one);
      else await search(isFound ? { ...one, judged } : one);
    }
  }
  for (const one of found) {
    if ([sure, doubtful, deleted].some((placesOf) => placesOf.has(one.form))) await search(one);
  }
  const keepsSums = new Set(items.flatMap((item) => (leavesSumsReadable(item) ? item.id : [])));
  return texts.flatMap(([form, { text, type }]): ReadableText[] => {
    const places = sure.get(form) ?? [];
    const perhaps = doubtful.get(form) ?? [];
    const left = deleted.get(form) ?? [];
    const isTableSum = isSum(type) && places.every(({ fileId }) => keepsSums.has(fileId));
    return [
      ...(places.length > 0 ? [{ text, type, places, ...(isTableSum && { isTableSum }) }] : []),
      ...(perhaps.length > 0 ? [{ text, type, places: perhaps, isDoubtful: true as const }] : []),
      ...(left.length > 0 ? [{ text, type, places: left, isDeleted: true as const }] : []),
    ];
  });
}
