// What the panel of the preview lists, and what the user does there. Every result still has to be synced.
import { patchedEntry, resetEntries } from '#renderer/review/model/pseudonyms/entry-edits.ts';
import { mergePseudonymEntryKeys, subjectKeyOf } from '#renderer/review/model/pseudonyms/entry-merge.ts';
import type {
  PseudonymEntry,
  PseudonymEntryPatch,
} from '#renderer/review/model/pseudonyms/pseudonym-entry.ts';
import { normalizeEntityType } from '#shared/entities/entity-type.ts';
import { doAtOnce, type LongWork, SHORT_STEPS } from '#shared/long-work.ts';
import type { PseudonymTypeAction } from '#shared/profiles/desensitization-profile.ts';
import { isLiveMark, type TableEntity } from '#shared/tables/table-entities.ts';
import type { TableBook } from '#shared/tables/workbook.ts';
import type { StoredPseudonymEntry } from '#shared/workspace/pseudonyms.ts';
import type { ExcelReviewDraft } from '../sheet-review-contract.ts';
import { changedMark, excelMarkIdentityKey, isPicture, type MarkChange, pseudonymKeyOf } from './marks.ts';
import { keyedEntriesOf, withChangedEntries } from './pseudonym-sync.ts';
import { cellActionOf, excelModeSettings } from './review-draft.ts';

type EntryMap = ReadonlyMap<string, StoredPseudonymEntry>;

/**
 * Hands the entries to `change` by key and lists its result in the order of the map. The draft
 * that was given is not written to.
 */
function withEntries(
  draft: ExcelReviewDraft,
  change: (entries: EntryMap) => ReadonlyMap<string, StoredPseudonymEntry>,
): ExcelReviewDraft {
  const entries = new Map(draft.pseudonymEntries.map((entry) => [entry.key, entry]));
  return { ...draft, pseudonymEntries: [...change(entries).values()] };
}

/**
 * Marks that are not meant stay the same objects. `place` is the index in the draft's list, by
 * which keys are looked up.
 */
function withMarks(
  draft: ExcelReviewDraft,
  isMeant: (mark: TableEntity, place: number) => boolean,
  change: (mark: TableEntity) => MarkChange,
): ExcelReviewDraft {
  return {
    ...draft,
    entities: draft.entities.map((mark, place) =>
      isMeant(mark, place) ? changedMark(mark, change(mark)) : mark,
    ),
  };
}

/**
 * Keys are found by place, so the test holds only for a draft whose marks stand in the same order
 * as in this one.
 */
function hasKeyAmong(draft: ExcelReviewDraft, keys: readonly string[]) {
  const wanted = new Set(keys);
  const { keyAt } = keyedEntriesOf(draft);
  return (mark: TableEntity, place: number) => isLiveMark(mark) && wanted.has(keyAt(place));
}

/** The rows of the panel, as long as their marks live: those of a large table are put together ahead. */
const knownRows = new WeakMap<
  readonly TableEntity[],
  { entries: readonly StoredPseudonymEntry[]; rows: PseudonymEntry[] }
>();

export const panelEntries = (draft: ExcelReviewDraft, book: Pick<TableBook, 'sheets'>): PseudonymEntry[] =>
  doAtOnce(panelWork(draft, book));

export function* panelWork(
  draft: ExcelReviewDraft,
  { sheets }: Pick<TableBook, 'sheets'>,
): LongWork<PseudonymEntry[]> {
  const { entities, pseudonymEntries } = draft;
  const last = knownRows.get(entities);
  // Rows are reused only while both lists are the same arrays. An edit that makes a new list of
  // marks or entries has them built anew.
  if (last?.entries === pseudonymEntries) return last.rows;
  const { entries, keyAt } = keyedEntriesOf(draft);
  const shown = new Map<string, PseudonymEntry>();
  for (const [place, mark] of entities.entries()) {
    if (place % SHORT_STEPS === 0) yield;
    if (!isLiveMark(mark)) continue;
    const key = keyAt(place);
    const before = shown.get(key);
    // The first live mark of a key gives the row its type, text and action; further ones only
    // raise the count. With 张三 in A1 and A2 there is one row with 2 occurrences.
    if (before) {
      before.occurrences++;
      continue;
    }
    // A mark without an entry still gets a row, with its own replacement as both the current and
    // the automatic token.
    const entry = entries.get(key) ?? { key, currentValue: mark.replacement, autoValue: mark.replacement };
    const normalized = isPicture(mark)
      ? `${sheets.find(({ id }) => id === mark.sheetId)?.name}!${mark.cellRef} · 图片`
      : mark.text;
    shown.set(key, {
      ...entry,
      canonicalKey: subjectKeyOf(entry),
      entityType: mark.type,
      normalized,
      occurrences: 1,
      action: mark.action,
    });
  }
  const rows = [...shown.values()];
  knownRows.set(entities, { entries: pseudonymEntries, rows });
  return rows;
}

export function withTypeAction(
  draft: ExcelReviewDraft,
  type: string,
  action: PseudonymTypeAction,
): ExcelReviewDraft {
  // Placed after the mode settings in the spread below, so that the action just chosen is not
  // overwritten by them.
  const pseudonymTypeActions = { ...draft.pseudonymTypeActions, [type]: action };
  // A picture has to match the type exactly, while a text also matches by its normalized type.
  // Deleted marks are changed too, as nothing here asks whether a mark is live.
  return withMarks(
    { ...draft, ...excelModeSettings('selective_pseudonym'), pseudonymTypeActions },
    (mark) => mark.type === type || (!isPicture(mark) && normalizeEntityType(mark.type) === type),
    ({ target }) => ({ action: cellActionOf(action, target) }),
  );
}

/** The marks become the user's, so that a later recognition keeps them. */
export function withEntryPatch(
  draft: ExcelReviewDraft,
  key: string,
  patch: PseudonymEntryPatch,
): ExcelReviewDraft {
  const entry = draft.pseudonymEntries.find((each) => each.key === key);
  // An unknown key leaves the draft as it is, mode included.
  if (!entry) return draft;
  const { action } = patch;
  // The patch is offered to each entry together with the one picked, so that entries which belong
  // together can change together.
  const patched = withChangedEntries(draft, (each) => patchedEntry(each, entry, patch));
  // Only a patch with an action switches the mode. A new token alone leaves the mode and the
  // actions of the marks untouched.
  return withMarks(
    action ? { ...patched, ...excelModeSettings('selective_pseudonym') } : patched,
    hasKeyAmong(patched, [key]),
    ({ target }) => ({ manual: true, ...(action && { action: cellActionOf(action, target) }) }),
  );
}

export function withAutomaticTokens(draft: ExcelReviewDraft): ExcelReviewDraft {
  // Changes entries only: marks that an earlier edit made manual stay manual.
  return withEntries(draft, (entries) => resetEntries(entries, false));
}

export function withMergedKeys(
  draft: ExcelReviewDraft,
  keys: readonly string[],
  token: string,
): ExcelReviewDraft {
  const merged = withEntries(draft, (entries) => mergePseudonymEntryKeys(entries, keys, token));
  // The keys are looked up in the draft from before the merge. That fits, as merging the entries
  // leaves the list of marks alone.
  return withMarks(merged, hasKeyAmong(draft, keys), () => ({ manual: true }));
}

/**
 * With the type blanked, marks that differ in nothing but their type get the same key.
 */
const placeKeyOf = (mark: TableEntity) => excelMarkIdentityKey({ ...mark, type: '' });

/**
 * With `everywhere`, also all other marks of the same texts. What was found at the very place of a mark says the same,
 * whatever it was taken for, and goes with it; whatever else lies under it counts again.
 */
export function withoutMarks(
  draft: ExcelReviewDraft,
  ids: readonly string[],
  everywhere = false,
  reviewDecisionScope = everywhere ? 'document' : undefined,
): ExcelReviewDraft {
  const given = new Set(ids);
  const named = draft.entities.filter(({ id }) => given.has(id));
  const keys = everywhere ? new Set(named.map(pseudonymKeyOf)) : undefined;
  // Holds the marks themselves. With `everywhere` it grows from the named ones to those that share
  // a pseudonym key with them.
  const going = new Set(keys ? draft.entities.filter((mark) => keys.has(pseudonymKeyOf(mark))) : named);
  // Cells with at least one unselected mark. Only there can a copy lie under a mark, so place keys
  // are built for no other cells.
  const covering = new Set(draft.entities.flatMap(({ selected, cellRef }) => (selected ? [] : cellRef)));
  const places = new Set(
    [...going].filter(({ deleted, cellRef }) => !deleted && covering.has(cellRef)).map(placeKeyOf),
  );
  // Live marks elsewhere are never copies, as a copy is an unselected text at the same place.
  const isCopy = (mark: TableEntity) => !mark.selected && !isPicture(mark) && places.has(placeKeyOf(mark));
  // Marks are flagged and not removed, so that a later recognition can tell what the user has
  // refused. Those deleted earlier keep the scope they were given then.
  return withMarks(
    draft,
    (mark) => !mark.deleted && (going.has(mark) || isCopy(mark)),
    () => ({ deleted: true, ...(reviewDecisionScope && { reviewDecisionScope }) }),
  );
}
