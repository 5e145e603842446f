// What the panel of the preview lists, and what the user does there. Every result still has to be synced.
import {
  listPseudonymEntries,
  patchEntry,
  resetEntries,
} from '#renderer/review/model/pseudonyms/entry-edits.ts';
import { mergePseudonymEntryKeys, subjectKeyOf } from '#renderer/review/model/pseudonyms/entry-merge.ts';
import {
  completePseudonymEntry,
  type PseudonymEntry,
  type PseudonymEntryMap,
  type PseudonymEntryPatch,
} from '#renderer/review/model/pseudonyms/pseudonym-entry.ts';
import { normalizeEntityType } from '#shared/entities/entity-type.ts';
import type { PseudonymTypeAction } from '#shared/profiles/desensitization-profile.ts';
import { isLiveMark, type TableEntity } from '#shared/tables/table-entities.ts';
import type { TableBook } from '#shared/tables/workbook.ts';
import type { ExcelReviewDraft } from '../sheet-review-contract.ts';
import { changedMark, excelMarkIdentityKey, isPicture, type MarkChange, pseudonymKeyOf } from './marks.ts';
import { cellActionOf, excelModeSettings } from './review-draft.ts';

const entryMapOf = ({ pseudonymEntries }: ExcelReviewDraft): PseudonymEntryMap =>
  new Map(pseudonymEntries.map((entry) => [entry.key, completePseudonymEntry(entry)]));

function withEntries(draft: ExcelReviewDraft, entries: PseudonymEntryMap): ExcelReviewDraft {
  const pseudonymEntries = listPseudonymEntries(entries).map(
    ({ entityType: _type, normalized: _text, occurrences: _count, ...stored }) => stored,
  );
  return { ...draft, pseudonymEntries };
}

function withMarks(
  draft: ExcelReviewDraft,
  isMeant: (mark: TableEntity) => boolean,
  change: (mark: TableEntity) => MarkChange,
): ExcelReviewDraft {
  return {
    ...draft,
    entities: draft.entities.map((mark) => (isMeant(mark) ? changedMark(mark, change(mark)) : mark)),
  };
}

function hasKeyAmong(keys: readonly string[]): (mark: TableEntity) => boolean {
  const wanted = new Set(keys);
  return (mark) => isLiveMark(mark) && wanted.has(pseudonymKeyOf(mark));
}

export function panelEntries(
  draft: ExcelReviewDraft,
  { sheets }: Pick<TableBook, 'sheets'>,
): PseudonymEntry[] {
  const known = new Map(draft.pseudonymEntries.map((entry) => [entry.key, entry]));
  const shown = new Map<string, PseudonymEntry>();
  for (const mark of draft.entities) {
    if (!isLiveMark(mark)) continue;
    const key = pseudonymKeyOf(mark);
    const before = shown.get(key);
    if (before) {
      before.occurrences++;
      continue;
    }
    const entry = known.get(key) ?? { key, currentValue: mark.replacement, autoValue: mark.replacement };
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
  return [...shown.values()];
}

export function withTypeAction(
  draft: ExcelReviewDraft,
  type: string,
  action: PseudonymTypeAction,
): ExcelReviewDraft {
  const pseudonymTypeActions = { ...draft.pseudonymTypeActions, [type]: action };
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
  const entries = entryMapOf(draft);
  const entry = entries.get(key);
  if (!entry) return draft;
  const { action } = patch;
  const patched = withEntries(draft, patchEntry(entries, entry, patch));
  return withMarks(
    action ? { ...patched, ...excelModeSettings('selective_pseudonym') } : patched,
    hasKeyAmong([key]),
    ({ target }) => ({ manual: true, ...(action && { action: cellActionOf(action, target) }) }),
  );
}

export function withAutomaticTokens(draft: ExcelReviewDraft): ExcelReviewDraft {
  return withEntries(draft, resetEntries(entryMapOf(draft), false));
}

export function withMergedKeys(
  draft: ExcelReviewDraft,
  keys: readonly string[],
  token: string,
): ExcelReviewDraft {
  const merged = withEntries(draft, mergePseudonymEntryKeys(entryMapOf(draft), keys, token));
  return withMarks(merged, hasKeyAmong(keys), () => ({ manual: true }));
}

/**
 * With `everywhere`, also all other marks of the same texts. What was found at the very place of a mark says the same and
 * goes with it; whatever else lies under it counts again.
 */
export function withoutMarks(
  draft: ExcelReviewDraft,
  ids: readonly string[],
  everywhere = false,
): ExcelReviewDraft {
  const given = new Set(ids);
  const going = draft.entities.filter(({ id }) => given.has(id));
  const keys = new Set(everywhere ? going.map(pseudonymKeyOf) : []);
  const places = new Set(going.map(excelMarkIdentityKey));
  const isCopy = (mark: TableEntity) =>
    !mark.selected && !isPicture(mark) && places.has(excelMarkIdentityKey(mark));
  return withMarks(
    draft,
    (mark) => !mark.deleted && (given.has(mark.id) || keys.has(pseudonymKeyOf(mark)) || isCopy(mark)),
    () => ({ deleted: true }),
  );
}
