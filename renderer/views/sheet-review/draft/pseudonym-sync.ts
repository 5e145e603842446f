// Keeps the pseudonym entries and the replacement of each mark in step with the marks.
import {
  type AmountDisplay,
  amountActionKind,
  fullStarAmountText,
  renderAmountByAction,
} from '#renderer/review/model/amounts/render-amount.ts';
import { inheritedPseudonymRegistry as registry } from '#renderer/review/model/decisions/inherited-pseudonyms.ts';
import { isOfOtherTier } from '#renderer/review/model/pseudonyms/build-entries.ts';
import {
  entryMergingWork,
  newSubjectId,
  subjectKeyOf,
} from '#renderer/review/model/pseudonyms/entry-merge.ts';
import { normalizeEntityType } from '#shared/entities/entity-type.ts';
import { generateMaskedText } from '#shared/entities/masked-text.ts';
import { type NamePartTest, showsHidden } from '#shared/entities/name-parts.ts';
import { PSEUDONYM_TYPE_LABELS } from '#shared/entities/pseudonym-token.ts';
import { spellingOfKey } from '#shared/entities/spelling.ts';
import { starsFor } from '#shared/entities/type-masks.ts';
import { doAtOnce, type LongWork, SHORT_STEPS } from '#shared/long-work.ts';
import type { ExportMode } from '#shared/profiles/desensitization-profile.ts';
import { isLiveMark, type TableEntity } from '#shared/tables/table-entities.ts';
import { PSEUDONYM_IDENTITY_POLICY, type StoredPseudonymEntry } from '#shared/workspace/pseudonyms.ts';
import type { ExcelReviewDraft } from '../sheet-review-contract.ts';
import { isPicture, marksBeside, pseudonymKeyOf, settlingWork } from './marks.ts';
import { defaultExcelMarkAction, excelModeSettings } from './review-draft.ts';

/** "【姓名007】" */
const NUMBERED_TOKEN = /^【(\D+)(\d{1,15})】$/;
const LABELS: Readonly<Record<string, string>> = PSEUDONYM_TYPE_LABELS;

interface EntryBook {
  generation: number;
  entries: Map<string, StoredPseudonymEntry>;
  /** The first key of each spelling: what is only written otherwise shares its token. */
  spellings: Map<string, string>;
  /** By label, not by type: types without a label of their own share "其他". */
  highest: Map<string, number>;
  /** Those that are in step with the entries, and the key of each live one: to work out all keys takes a while. */
  marks: readonly TableEntity[];
  keys: string[];
  /** How amounts were written in them. */
  amounts: string;
}

/** Spares the many small updates of a recognition the rebuilding. A book passes on to the list made from it. */
const entryBooks = new WeakMap<readonly StoredPseudonymEntry[], EntryBook>();

function bookOf({ pseudonymEntries }: Pick<ExcelReviewDraft, 'pseudonymEntries'>): EntryBook | undefined {
  const book = entryBooks.get(pseudonymEntries);
  return book?.generation === registry.generation ? book : undefined;
}

function noteTokens({ highest }: EntryBook, { locked, autoValue, currentValue }: StoredPseudonymEntry): void {
  if (locked) registry.reserve(currentValue);
  for (const token of [autoValue, currentValue]) {
    const [, label, digits] = NUMBERED_TOKEN.exec(token) ?? [];
    if (label) highest.set(label, Math.max(highest.get(label) ?? 0, Number(digits)));
  }
}

function noteSpelling({ spellings }: EntryBook, key: string): void {
  const spelling = spellingOfKey(key);
  if (!spellings.has(spelling)) spellings.set(spelling, key);
}

function* takeEntryBook(draft: ExcelReviewDraft): LongWork<EntryBook> {
  const known = bookOf(draft);
  entryBooks.delete(draft.pseudonymEntries);
  if (known) return known;
  const entries = yield* entryMergingWork(draft.pseudonymEntries);
  const { generation } = registry;
  const book = {
    ...{ generation, entries, spellings: new Map(), highest: new Map() },
    ...{ marks: [], keys: [], amounts: '' },
  };
  for (const entry of entries.values()) {
    noteTokens(book, entry);
    noteSpelling(book, entry.key);
    yield;
  }
  return book;
}

/** For changes that leave each entry its key and its subject: what is known of them stays known. */
export function withChangedEntries(
  draft: ExcelReviewDraft,
  change: (entry: StoredPseudonymEntry) => StoredPseudonymEntry,
): ExcelReviewDraft {
  const book = bookOf(draft);
  entryBooks.delete(draft.pseudonymEntries);
  const pseudonymEntries = draft.pseudonymEntries.map((entry) => {
    const changed = change(entry);
    if (book && changed !== entry) {
      book.entries.set(entry.key, changed);
      noteTokens(book, changed);
    }
    return changed;
  });
  if (book) entryBooks.set(pseudonymEntries, { ...book, amounts: '' });
  return { ...draft, pseudonymEntries };
}

/** The entries by key, and the key of the mark at a place of the list. In a synced draft both are known. */
export function keyedEntriesOf(draft: ExcelReviewDraft) {
  const { entities, pseudonymEntries } = draft;
  const book = bookOf(draft);
  const keys = book?.marks === entities ? book.keys : [];
  return {
    entries: book?.entries ?? new Map(pseudonymEntries.map((entry) => [entry.key, entry])),
    keyAt: (place: number) => keys[place] || pseudonymKeyOf(entities[place]),
  };
}

const isAmount = (mark: TableEntity) =>
  !isPicture(mark) && normalizeEntityType(mark.type) === 'contract_amount';

function replacementOf(
  mark: TableEntity,
  action: TableEntity['action'],
  entry: StoredPseudonymEntry,
  amounts: AmountDisplay,
): string {
  if (action === 'pseudonym') return entry.currentValue;
  if (isAmount(mark)) return fullStarAmountText(amounts);
  if (action === 'partial_star') return generateMaskedText(mark.type, mark.text);
  // A picture has no text.
  return starsFor(mark.text || '***');
}

/** As it leaves: what other masks hide is known only once all of them are there. */
export function writtenMark(mark: TableEntity, isNamePart: NamePartTest): TableEntity {
  const isTelling = mark.action === 'partial_star' && !isPicture(mark) && showsHidden(mark, isNamePart);
  return isTelling ? { ...mark, replacement: starsFor(mark.text) } : mark;
}

/** With `changed`, only those marks are looked at; the ones that are gone tell what lay under them. */
export function syncExcelPseudonymEntries(
  draft: ExcelReviewDraft,
  amounts: AmountDisplay,
  changed?: readonly TableEntity[],
): ExcelReviewDraft {
  return doAtOnce(syncingWork(draft, amounts, changed));
}

/** For a draft from outside the view: only marks without a replacement are looked at, and none where all are in step. */
export function withNewMarksInStep(draft: ExcelReviewDraft, amounts: AmountDisplay): ExcelReviewDraft {
  if (bookOf(draft)?.marks === draft.entities) return draft;
  const unsynced = draft.entities.filter(({ deleted, replacement }) => !deleted && !replacement);
  return syncExcelPseudonymEntries(draft, amounts, unsynced);
}

const haveOneKey = (a: TableEntity, b: TableEntity) =>
  a === b || (a.text === b.text && a.type === b.type && !isPicture(a) && !isPicture(b));

/** Undefined where to look at each mark is no more work: nothing is known of the earlier ones, or some have gone. */
function changesSince(
  before: readonly TableEntity[],
  now: readonly TableEntity[],
): TableEntity[] | undefined {
  if (before.length === 0 || before.length > now.length) return undefined;
  const notIn = (marks: readonly TableEntity[]) => (mark: TableEntity, place: number) =>
    mark !== marks[place];
  return now.filter(notIn(before)).concat(before.filter(notIn(now)));
}

export function* syncingWork(
  draft: ExcelReviewDraft,
  amounts: AmountDisplay,
  given?: readonly TableEntity[],
  actionOf?: (mark: TableEntity) => TableEntity['action'],
): LongWork<ExcelReviewDraft> {
  const known = bookOf(draft);
  const display = JSON.stringify(amounts);
  const isSettled = known?.marks === draft.entities;
  const areOthersInStep = !actionOf && known?.amounts === display;
  if (isSettled && !given && areOthersInStep) return draft;
  const changed = given ?? (areOthersInStep ? changesSince(known.marks, draft.entities) : undefined);
  const due = changed && known ? new Set(changed.map(({ id }) => id)) : null;
  // A picture's mark lies over many cells.
  const isLocal = due && changed && !changed.some(isPicture);
  const unsettled = isLocal ? yield* marksBeside(draft.entities, changed) : draft.entities;
  const settled = yield* settlingWork(isSettled ? [] : unsettled);
  for (const { id } of settled.keys()) due?.add(id);
  yield;
  const book = yield* takeEntryBook(draft);
  let areEntriesSame = known !== undefined;
  let { nextImageNumber } = draft;

  function firstValueOf(mark: TableEntity, key: string): string {
    if (isPicture(mark)) return mark.replacement || `图片${nextImageNumber++}`;
    if (isAmount(mark) && amounts.tierMode === 'semantic') {
      const tier = amountActionKind(draft.pseudonymTypeActions.contract_amount);
      return renderAmountByAction(mark.text, tier, null, amounts).text;
    }
    const label = LABELS[mark.type] ?? '其他';
    const number = 1 + Math.max(book.highest.get(label) ?? 0, registry.maximumSequence(label));
    book.highest.set(label, number);
    return registry.tokenFor(key, `【${label}${String(number).padStart(3, '0')}】`);
  }

  function newEntry(mark: TableEntity, key: string): StoredPseudonymEntry {
    const same = book.entries.get(book.spellings.get(spellingOfKey(key)) ?? '');
    if (same) {
      const { action: _ofItsOwn, ...shared } = same;
      return { ...shared, key, canonicalKey: subjectKeyOf(same), originalValue: mark.text };
    }
    noteSpelling(book, key);
    const value = firstValueOf(mark, key);
    const identity = { subjectId: newSubjectId(), identityPolicy: PSEUDONYM_IDENTITY_POLICY };
    return {
      key,
      ...identity,
      originalValue: mark.text,
      currentValue: value,
      autoValue: value,
      locked: false,
    };
  }

  function inTier(entry: StoredPseudonymEntry, mark: TableEntity): StoredPseudonymEntry {
    if (isPicture(mark) || !isOfOtherTier(entry, amounts)) return entry;
    const value = firstValueOf(mark, entry.key);
    return { ...entry, autoValue: value, currentValue: value };
  }

  const from = due ? startOf(draft.entities, due) : 0;
  yield;
  const isKnown = (mark: TableEntity, place: number) => mark === book.marks[place];
  /** Whether all marks are in step afterwards, and not only those that are looked at. */
  let isWhole = !due || draft.entities.every((mark, place) => place >= from || isKnown(mark, place));
  const keys = due && isWhole ? book.keys : [];

  function keptInStep(before: TableEntity, place: number): TableEntity {
    const mark = settled.get(before) ?? before;
    if (due && !due.has(mark.id)) {
      isWhole &&= isKnown(mark, place);
      return mark;
    }
    const action = actionOf?.(mark) ?? mark.action;
    const earlier = book.marks[place];
    let key = (earlier && haveOneKey(earlier, mark) && book.keys[place]) || '';
    if (!isLiveMark(mark)) {
      keys[place] = key;
      return action === mark.action ? mark : { ...mark, action };
    }
    key ||= pseudonymKeyOf(mark);
    const stored = book.entries.get(key);
    const entry = stored ? inTier(stored, mark) : newEntry(mark, key);
    if (entry !== stored || entry.action !== action) {
      book.entries.set(key, { ...entry, action });
      areEntriesSame = false;
    }
    keys[place] = entry.key;
    const { subjectId, identityPolicy } = entry;
    const replacement = replacementOf(mark, action, entry, amounts);
    const isInStep =
      mark.action === action && mark.replacement === replacement && mark.subjectId === subjectId;
    if (isInStep) return mark;
    const renewed = { ...mark, action, replacement, subjectId, identityPolicy };
    return renewed;
  }

  const inStep: TableEntity[] = [];
  for (let place = from; place < draft.entities.length; place++) {
    inStep.push(keptInStep(draft.entities[place], place));
    if (place % SHORT_STEPS === 0) yield;
  }
  yield;
  const isSame = inStep.every((mark, index) => mark === draft.entities[from + index]);
  const entities = isSame ? draft.entities : [...draft.entities];
  if (!isSame) for (const [index, mark] of inStep.entries()) entities[from + index] = mark;
  const pseudonymEntries = areEntriesSame ? draft.pseudonymEntries : [...book.entries.values()];
  const areAmountsSame = !due || book.amounts === display;
  entryBooks.set(pseudonymEntries, {
    ...book,
    marks: isWhole ? entities : [],
    keys: isWhole ? keys : [],
    amounts: areAmountsSame ? display : '',
  });
  return { ...draft, entities, pseudonymEntries, nextImageNumber };
}

/** Where the first of them stands. A run adds its marks at the end, so that it is looked for from there. */
function startOf(marks: readonly TableEntity[], ids: ReadonlySet<string>): number {
  let at = marks.length;
  for (let left = ids.size; left > 0 && at > 0; at--) if (ids.has(marks[at - 1].id)) left -= 1;
  return at;
}

const actionInMode =
  (draft: ExcelReviewDraft) =>
  ({ type, target }: TableEntity) =>
    defaultExcelMarkAction(draft, type, target);

/** For marks that are again as they once were: the mode may be another one by now. */
export function withMarksInMode(draft: ExcelReviewDraft): ExcelReviewDraft {
  if (draft.exportMode === 'selective_pseudonym') return draft;
  const actionOf = actionInMode(draft);
  const entities = draft.entities.map((mark) => {
    const action = actionOf(mark);
    return action === mark.action ? mark : { ...mark, action };
  });
  return { ...draft, entities };
}

export function applyExcelExportMode(
  draft: ExcelReviewDraft,
  mode: ExportMode,
  amounts: AmountDisplay,
  replans = false,
): ExcelReviewDraft {
  return doAtOnce(modeWork(draft, mode, amounts, replans));
}

/** In the mixed mode the marks keep their own actions, unless `replans` gives each that of its type. */
export function modeWork(
  draft: ExcelReviewDraft,
  mode: ExportMode,
  amounts: AmountDisplay,
  replans = false,
): LongWork<ExcelReviewDraft> {
  const tokens =
    mode === 'default_pseudonym'
      ? withChangedEntries(draft, (entry) => ({ ...entry, currentValue: entry.autoValue, locked: false }))
      : draft;
  const next = { ...tokens, ...excelModeSettings(mode) };
  const keepsActions = mode === 'selective_pseudonym' && !replans;
  return syncingWork(next, amounts, undefined, keepsActions ? undefined : actionInMode(next));
}
