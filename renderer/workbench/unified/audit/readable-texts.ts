// What is masked in one place and would leave readable in another, of the same document or of another one of the project,
// also in a short form: 知礼 for 宋知礼.

import { getEffectiveEntityText } from '#renderer/review/model/entities/ocr-correction.ts';
import type { ReviewEntity } from '#renderer/review/model/review-entity.ts';
import type { TypedText } from '#renderer/review/screen/view-contract.ts';
import { pelno } from '#renderer/shell/back-end.ts';
import { createSlices } from '#renderer/shell/yield-to-page.ts';
import { SpanIndex } from '#renderer/views/document-review/marks/span-index.ts';
import { type BatchItem, sheetDraftOf, sourcePathOf } from '#renderer/workbench/documents/batch-item.ts';
import type { ReadDocument } from '#renderer/workbench/kinds/audit/document-audit.ts';
import { splitExempted } from '#renderer/workbench/kinds/audit/masked-or-exempted.ts';
import { kindOf } from '#renderer/workbench/kinds/document-kinds.ts';
import { getItemEntities } from '#renderer/workbench/kinds/item-facts.ts';
import { normalizeEntityType } from '#shared/entities/entity-type.ts';
import type { NameInText } from '#shared/entities/known-names.ts';
import { isAmountOccurrence } from '#shared/entities/occurrence-boundaries.ts';
import { hasOnlyLabel } from '#shared/entities/only-label.ts';
import type { TextSpan } from '#shared/entities/pii-match.ts';
import { REGION_NAMES } from '#shared/entities/region-names.ts';
import {
  type FoundText,
  fillsItsLine,
  standsByItself,
  textSeeker,
  withoutNested,
} from '#shared/entities/sought-texts.ts';
import { groupBy } from '#shared/group-by.ts';
import { literalSearch } from '#shared/literal-finder.ts';
import { normalizeRuleMatchText } from '#shared/user-rules/rule-match-text.ts';
import { isDeletedInTurn, isHiddenByType, isUserAddedEntity } from '#shared/workspace/finding-origin.ts';
import type { ReadableText } from './add-matches.ts';
import { isReviewed, type ReviewedItem, reviewedItems } from './document-edits.ts';
import { findPassedOver, type MarkedText, type OpenText } from './passed-over.ts';
import type { ProjectAuditMatch } from './project-audit.ts';

/** 上海, which was taken for the short name of a firm */
const TELLS_NOBODY: ReadonlySet<string> = new Set(REGION_NAMES);

const NAME_TYPES: readonly string[] = ['name_cn', 'org_name'];

interface MaskedText extends TypedText, MarkedText {
  counts: Map<string, number>;
}

/** Deleted ones and the marks of spreadsheets included. */
const findingsOf = ({
  reviewDraft,
}: ReviewedItem): readonly Pick<ReviewEntity, 'id' | 'type' | 'text' | 'deleted'>[] => reviewDraft.entities;

/** A ledger has the same texts again and again. */
function comparisonForms(): (text: string) => string {
  const forms = new Map<string, string>();
  return (text) => {
    let form = forms.get(text);
    if (form === undefined) forms.set(text, (form = normalizeRuleMatchText(text)));
    return form;
  };
}

/** By the form in which a reader compares them: under another type it is the same text. */
function maskedTextsOf(items: readonly ReviewedItem[]): Map<string, MaskedText> {
  const texts = new Map<string, MaskedText>();
  const formOf = comparisonForms();
  for (const item of items) {
    const added = new Set(findingsOf(item).flatMap((entity) => (isUserAddedEntity(entity) ? entity.id : [])));
    const written = getItemEntities(item).filter((entity) => !hasOnlyLabel(entity));
    const { maskable } = splitExempted(written, item.documentText);
    for (const entity of maskable) {
      const text = getEffectiveEntityText(entity);
      const form = formOf(text);
      if (TELLS_NOBODY.has(form)) continue;
      const isByHand = added.has(entity.id);
      const known = texts.get(form);
      const counts = known?.counts ?? new Map<string, number>();
      counts.set(item.id, (counts.get(item.id) ?? 0) + 1);
      if (!known || isByHand)
        texts.set(form, { text: text.trim(), type: normalizeEntityType(entity.type), isByHand, counts });
    }
  }
  return texts;
}

/** "added", "deleted": by the user, perhaps at some of its places only. "hidden": with all of its type. */
type KnownText = 'found' | 'added' | 'deleted' | 'hidden';

function knownTextsOf(item: ReviewedItem): Map<string, KnownText> {
  const known = new Map<string, KnownText>();
  const formOf = comparisonForms();
  for (const entity of findingsOf(item)) {
    if (isDeletedInTurn(entity)) continue;
    const form = formOf(entity.text);
    if (isHiddenByType(entity)) known.set(form, known.get(form) ?? 'hidden');
    else if (entity.deleted) known.set(form, 'deleted');
    else if (known.get(form) === 'deleted') continue;
    else if (isUserAddedEntity(entity)) known.set(form, 'added');
    else if (known.get(form) !== 'added') known.set(form, 'found');
  }
  return known;
}

/** 500 of one document may be anything in another, and 48 anything in the next column. So may 36号. */
const saysLittle = ({ text, type }: TypedText): boolean =>
  /^\d{1,4}$/.test(text) || (text.length < 5 && ['address', 'cert_no'].includes(type));

/** 3.5 may be a sum, a clause or a grade. */
const SMALL_DECIMAL = /^\d{1,2}\.\d{1,2}$/;

/** What lists of people say under 户口 in every second row. */
const HOUSEHOLDS: ReadonlySet<string> = new Set(['城镇', '农村', '农业', '城市', '乡镇', '集体']);

/** 望鹤苑 and 二楼商铺, but neither 36号 nor 三楼 */
const NAMES_PLACE = /(?:(?![零一二三四五六七八九十百号楼层室栋座幢])\p{Script=Han}){2}/u;

interface SearchedItem {
  item: ReviewedItem;
  read: ReadDocument;
  /** How its text uses the names, and which short forms it has of them. */
  names: ReadonlyMap<string, NameInText>;
}

async function readAll(
  items: readonly ReviewedItem[],
  masked: readonly MaskedText[],
): Promise<SearchedItem[]> {
  const documents: { item: ReviewedItem; read: ReadDocument }[] = [];
  const texts = masked.map(({ text, type }) => ({ text, type }));
  for (const item of items)
    documents.push({ item, read: await kindOf(item).audit.read(item, item.reviewDraft, texts) });
  const known = texts.filter(({ type }) => NAME_TYPES.includes(type));
  const uses =
    known.length > 0
      ? await pelno().desensitization.findKnownNames({ texts: documents.map(({ read }) => read.text), known })
      : [];
  return documents.map((document, index) => ({
    ...document,
    names: new Map(uses[index]?.map((name) => [normalizeRuleMatchText(name.text), name])),
  }));
}

type Doubt = 'isDoubtful' | 'isDeleted' | 'isTableSum' | undefined;

const isSum = (type: string) => normalizeEntityType(type) === 'contract_amount';

/** Where the sums are written that the user has deleted: 64,761.11 may be sought in the 64,761.11元 that he has left. */
function deletedSumsIn(text: string, item: ReviewedItem): SpanIndex<TextSpan> {
  const deleted = findingsOf(item).filter(
    (entity) => entity.deleted && isSum(entity.type) && !isDeletedInTurn(entity) && !isHiddenByType(entity),
  );
  const places: TextSpan[] = [];
  const search = literalSearch(new Set(deleted.map((entity) => entity.text)));
  search(text, (_sum, start, end) => places.push({ start, end }));
  return new SpanIndex(places);
}

interface Judgement {
  doubt: Doubt;
  /** A word that the user has seen too, and left as it is. */
  isSeen?: boolean;
}

/** Says of each place where a text was found what speaks against masking it; nothing where it isn't worth a question. */
function judgeOf(
  { item, read, names }: SearchedItem,
  masked: ReadonlyMap<string, MaskedText>,
): (found: FoundText) => Judgement | undefined {
  const known = knownTextsOf(item);
  const keepsSums = sheetDraftOf(item)?.enabledTypes?.some(isSum) === false;
  // A Word file would mask it there all the same.
  const deletedSums = read.masksByText ? undefined : deletedSumsIn(read.text, item);
  return ({ sought, start, end }) => {
    const form = normalizeRuleMatchText(sought.text);
    const { use, asWord = [] } = names.get(form) ?? {};
    const state = known.get(form);
    if (use === 'word' || state === 'hidden' || (use !== 'short' && !masked.has(form))) return undefined;
    const isTouched = state === 'added' || state === 'deleted';
    const isByHand = masked.get(form)?.isByHand ?? false;
    if (saysLittle(sought) && !isTouched && !isByHand) {
      // Detection has judged the others of its own document, and a cell may count anything.
      const isAlone = fillsItsLine(read.text, { start, end });
      if (isAlone && sought.type === 'address' && NAMES_PLACE.test(sought.text)) return { doubt: undefined };
      return isAlone || state === 'found' ? undefined : { doubt: 'isDoubtful' };
    }
    const isWord =
      (use === 'doubtful' && !standsByItself(read.text, { start, end })) || asWord.includes(start);
    // 分析 of a firm that nobody has masked as 分析 is no question.
    if (isWord) return masked.has(form) ? { doubt: 'isDoubtful', isSeen: isTouched } : undefined;
    // 桃李 above 明日 is no 李明 of the same document.
    const isOverBreak = read.masksByText && read.text.slice(start, end).includes('\n\n');
    if (isOverBreak && (state === 'found' || state === 'added') && !standsByItself(read.text, { start, end }))
      return { doubt: 'isDoubtful' };
    if (keepsSums && isSum(sought.type)) return { doubt: 'isTableSum' };
    // Its unit may stand with it here alone: 3.5元
    const isFigure =
      SMALL_DECIMAL.test(sought.text) &&
      !isAmountOccurrence(read.text, { start, end }, read.text.slice(start, end));
    // Nobody has masked it alone, though a firm is called 青州城镇置业.
    const isHousehold = use === 'short' && HOUSEHOLDS.has(form);
    if ((isFigure || isHousehold) && !isTouched && !isByHand) return { doubt: 'isDoubtful' };
    const isDeleted =
      state === 'deleted' ||
      (deletedSums !== undefined &&
        isSum(sought.type) &&
        [...deletedSums.overlapping({ start, end })].some((sum) => sum.start <= start && end <= sum.end));
    return { doubt: isDeleted ? 'isDeleted' : undefined };
  };
}

interface ReadablePlace extends OpenText {
  doubt: Doubt;
  match: ProjectAuditMatch;
  context: string;
}

const CONTEXT_REACH = 10;

function contextOf(text: string, place: TextSpan): string {
  if (fillsItsLine(text, place)) return '';
  const before = text.slice(Math.max(0, place.start - CONTEXT_REACH), place.start);
  const behind = text.slice(place.end, place.end + CONTEXT_REACH);
  return before.replace(/^.*\n/s, '') + text.slice(place.start, place.end) + behind.replace(/\n.*$/s, '');
}

/**
 * The longest come first: who adds them has masked what they contain.
 * @param noteGaps Told why some places of a document could not be found.
 * @param masking The documents whose masked texts are sought.
 */
export async function findReadableTexts(
  leaving: readonly BatchItem[],
  noteGaps: (fileId: string, gaps: readonly string[]) => void = () => {},
  masking: readonly ReviewedItem[] = reviewedItems(),
): Promise<ReadableText[]> {
  const masked = maskedTextsOf(masking);
  const documents = await readAll(leaving.filter(isReviewed), [...masked.values()]);
  const shortForms = documents
    .flatMap(({ names }) => [...names.values()])
    .flatMap(({ text, type, use }) => (use === 'short' && !TELLS_NOBODY.has(text) ? { text, type } : []));
  const seek = textSeeker([...masked.values(), ...shortForms]);
  const nextSlice = createSlices();
  const found: ReadablePlace[] = [];
  for (const document of documents) {
    await nextSlice();
    const { item, read } = document;
    const judge = judgeOf(document, masked);
    const mayMatter = (one: FoundText) => {
      const judged = judge(one);
      return judged && (read.masksByText || !judged.isSeen);
    };
    const { places: open, gaps } = await read.openPlaces(withoutNested(seek(read.text).filter(mayMatter)));
    if (gaps.length > 0) noteGaps(item.id, gaps);
    for (const { found: one, place, isReached = false } of open) {
      const { doubt, isSeen = false } = judge(one) ?? {};
      // A name may be masked there without a mark, 很高兴 may not.
      if (isReached ? doubt !== 'isDoubtful' : isSeen) continue;
      found.push({
        ...{ text: one.sought, form: normalizeRuleMatchText(one.sought.text), fileId: item.id, doubt },
        ...{ isAlone: standsByItself(read.text, one), fillsLine: fillsItsLine(read.text, one) },
        context: contextOf(read.text, one),
        match: { ...place, fileId: item.id, fileName: sourcePathOf(item) },
      });
    }
  }
  const passedOver = findPassedOver(
    found.filter(({ doubt }) => !doubt),
    masked,
  );
  const judged = found.map((one) =>
    !one.doubt && passedOver.has(one.form) ? { ...one, doubt: 'isDoubtful' as const } : one,
  );
  return [...groupBy(judged, ({ doubt, form }) => `${doubt} ${form}`).values()]
    .sort(([a], [b]) => b.text.text.length - a.text.text.length)
    .map((places) => {
      const [{ text, doubt, context }] = places;
      return {
        ...{ text: text.text, type: text.type, places: places.map(({ match }) => match) },
        ...(context && { context }),
        ...(doubt && { [doubt]: true as const }),
      };
    });
}

/** Of a Word file, where its own names are mere words: there they stay readable unless the user ticks them. */
export async function findMereWords({ id }: BatchItem): Promise<TextSpan[]> {
  const own = reviewedItems().filter((item) => item.id === id);
  const found = await findReadableTexts(own, undefined, own);
  return found
    .filter(({ isDoubtful }) => isDoubtful)
    .flatMap(({ places }) => places)
    .flatMap((place) => (place.source === 'docx_text' ? place.match : []));
}
