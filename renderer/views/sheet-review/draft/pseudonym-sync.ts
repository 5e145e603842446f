// Keeps the pseudonym entries and the replacement of each mark in step with the marks.
import {
  type AmountDisplay,
  amountActionKind,
  fullStarAmountText,
  renderAmountByAction,
} from '#renderer/review/model/amounts/render-amount.ts';
import { inheritedPseudonymRegistry as registry } from '#renderer/review/model/decisions/inherited-pseudonyms.ts';
import { mergePseudonymEntries, newSubjectId } from '#renderer/review/model/pseudonyms/entry-merge.ts';
import { normalizeEntityType } from '#shared/entities/entity-type.ts';
import { generateMaskedText } from '#shared/entities/masked-text.ts';
import { PSEUDONYM_TYPE_LABELS } from '#shared/entities/pseudonym-token.ts';
import { doAtOnce, type LongWork } from '#shared/long-work.ts';
import type { ExportMode } from '#shared/profiles/desensitization-profile.ts';
import { isLiveMark, type TableEntity } from '#shared/tables/table-entities.ts';
import { PSEUDONYM_IDENTITY_POLICY, type StoredPseudonymEntry } from '#shared/workspace/pseudonyms.ts';
import type { ExcelReviewDraft } from '../sheet-review-contract.ts';
import { changedMark, isPicture, marksBeside, pseudonymKeyOf, settledMarks } from './marks.ts';
import { defaultExcelMarkAction, excelModeSettings } from './review-draft.ts';

/** "【姓名007】" */
const NUMBERED_TOKEN = /^【(\D+)(\d{1,15})】$/;
const LABELS: Readonly<Record<string, string>> = PSEUDONYM_TYPE_LABELS;

interface EntryBook {
  generation: number;
  entries: Map<string, StoredPseudonymEntry>;
  /** By label, not by type: types without a label of their own share "其他". */
  highest: Map<string, number>;
}

/** Spares the many small updates of a recognition the rebuilding. A book passes on to the list made from it. */
const entryBooks = new WeakMap<readonly StoredPseudonymEntry[], EntryBook>();

function takeEntryBook(list: readonly StoredPseudonymEntry[]): EntryBook {
  const known = entryBooks.get(list);
  entryBooks.delete(list);
  if (known?.generation === registry.generation) return known;
  const entries = mergePseudonymEntries(list);
  const highest = new Map<string, number>();
  for (const { locked, autoValue, currentValue } of entries.values()) {
    if (locked) registry.reserve(currentValue);
    for (const token of [autoValue, currentValue]) {
      const [, label, digits] = NUMBERED_TOKEN.exec(token) ?? [];
      if (label) highest.set(label, Math.max(highest.get(label) ?? 0, Number(digits)));
    }
  }
  return { generation: registry.generation, entries, highest };
}

const isAmount = (mark: TableEntity) =>
  !isPicture(mark) && normalizeEntityType(mark.type) === 'contract_amount';

function replacementOf(mark: TableEntity, entry: StoredPseudonymEntry, amounts: AmountDisplay): string {
  if (mark.action === 'pseudonym') return entry.currentValue;
  if (isAmount(mark)) return fullStarAmountText(amounts);
  if (mark.action === 'partial_star') return generateMaskedText(mark.type, mark.text);
  return '*'.repeat(Math.min(100, Math.max(3, mark.text.length)));
}

/** With `changed`, only those marks are looked at; the ones that are gone tell what lay under them. */
export function syncExcelPseudonymEntries(
  draft: ExcelReviewDraft,
  amounts: AmountDisplay,
  changed?: readonly TableEntity[],
): ExcelReviewDraft {
  return doAtOnce(syncingWork(draft, amounts, changed));
}

export function* syncingWork(
  draft: ExcelReviewDraft,
  amounts: AmountDisplay,
  changed?: readonly TableEntity[],
): LongWork<ExcelReviewDraft> {
  const isKnown = entryBooks.get(draft.pseudonymEntries)?.generation === registry.generation;
  const due = changed && isKnown ? new Set(changed.map(({ id }) => id)) : null;
  // A picture's mark lies over many cells.
  const isLocal = due && changed && !changed.some(isPicture);
  const settled = settledMarks(isLocal ? marksBeside(draft.entities, changed) : draft.entities);
  for (const { id } of settled.keys()) due?.add(id);
  const book = takeEntryBook(draft.pseudonymEntries);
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

  const from = due ? startOf(draft.entities, due) : 0;
  function keptInStep(before: TableEntity): TableEntity {
    const mark = settled.get(before) ?? before;
    if (!isLiveMark(mark) || (due && !due.has(mark.id))) return mark;
    const key = pseudonymKeyOf(mark);
    const entry = book.entries.get(key) ?? newEntry(mark, key);
    if (entry.action !== mark.action) book.entries.set(key, { ...entry, action: mark.action });
    const { subjectId, identityPolicy } = entry;
    const replacement = replacementOf(mark, entry, amounts);
    const isInStep = mark.replacement === replacement && mark.subjectId === subjectId;
    return isInStep ? mark : changedMark(mark, { replacement, subjectId, identityPolicy });
  }
  const inStep: TableEntity[] = [];
  for (let at = from; at < draft.entities.length; at++) {
    inStep.push(keptInStep(draft.entities[at]));
    yield;
  }
  const pseudonymEntries = [...book.entries.values()];
  entryBooks.set(pseudonymEntries, book);
  const isSame = inStep.every((mark, index) => mark === draft.entities[from + index]);
  const entities = isSame ? draft.entities : [...draft.entities.slice(0, from), ...inStep];
  return { ...draft, entities, pseudonymEntries, nextImageNumber };
}

/** Where the first of them stands. A run adds its marks at the end, so that it is looked for from there. */
function startOf(marks: readonly TableEntity[], ids: ReadonlySet<string>): number {
  let at = marks.length;
  for (let left = ids.size; left > 0 && at > 0; at--) if (ids.has(marks[at - 1].id)) left -= 1;
  return at;
}

function marksInMode(draft: ExcelReviewDraft): TableEntity[] {
  return draft.entities.map((mark) => {
    const action = defaultExcelMarkAction(draft, mark.type, mark.target);
    return action === mark.action ? mark : changedMark(mark, { action });
  });
}

/** For marks that are again as they once were: the mode may be another one by now. */
export function withMarksInMode(draft: ExcelReviewDraft): ExcelReviewDraft {
  return draft.exportMode === 'selective_pseudonym' ? draft : { ...draft, entities: marksInMode(draft) };
}

/** In the mixed mode the marks keep their own actions, unless `replans` gives each that of its type. */
export function applyExcelExportMode(
  draft: ExcelReviewDraft,
  mode: ExportMode,
  amounts: AmountDisplay,
  replans = false,
): ExcelReviewDraft {
  const next = { ...draft, ...excelModeSettings(mode) };
  if (mode !== 'selective_pseudonym' || replans) next.entities = marksInMode(next);
  if (mode === 'default_pseudonym') {
    next.pseudonymEntries = draft.pseudonymEntries.map((entry) => ({
      ...entry,
      currentValue: entry.autoValue,
      locked: false,
    }));
  }
  return syncExcelPseudonymEntries(next, amounts);
}
