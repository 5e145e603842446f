// A new draft, its export mode, and what that mode makes of a mark.
import { DEFAULT_TABLE_ENTITY_TYPES } from '#renderer/review/model/units/table-operation.ts';
import { isTextType } from '#shared/entities/entity-type.ts';
import type { ExportMode, PseudonymTypeAction } from '#shared/profiles/desensitization-profile.ts';
import { selectedExcelEntities, type TableEntity } from '#shared/tables/table-entities.ts';
import type { TableBook } from '#shared/tables/workbook.ts';
import type { ExcelReviewDraft as StoredDraft } from '#shared/workspace/drafts.ts';
import type { ExcelReviewDraft } from '../sheet-review-contract.ts';

type BookFacts = Pick<TableBook, 'sheets' | 'csvDelimiter'>;

export function createExcelReviewDraft(book?: BookFacts | null): ExcelReviewDraft {
  return {
    schemaVersion: 1,
    kind: 'excel',
    ...(book?.csvDelimiter && { csvDelimiter: book.csvDelimiter }),
    entities: [],
    enabledTypes: DEFAULT_TABLE_ENTITY_TYPES.filter(isTextType),
    activeSheetId: book?.sheets[0]?.id ?? '',
    formulaConsent: false,
    nextImageNumber: 1,
    pseudonymEntries: [],
    ...excelModeSettings('custom_pseudonym'),
    pseudonymTypeActions: {},
    hasVisitedPreview: false,
    isPreviewMode: false,
    maskStyle: 'black',
    selectedEntityId: null,
  };
}

/** A review file need not hold more than the marks and their entries. */
export function completeExcelReviewDraft(stored: StoredDraft, book?: BookFacts | null): ExcelReviewDraft {
  return { ...createExcelReviewDraft(book), ...stored, ...excelModeSettings(exportModeOf(stored)) };
}

export function excelModeSettings(
  exportMode: ExportMode,
): Pick<ExcelReviewDraft, 'exportMode' | 'enablePseudonymization' | 'pseudonymStyle'> {
  const otherStyle = exportMode === 'default_pseudonym' ? 'default' : 'custom';
  return {
    exportMode,
    enablePseudonymization: exportMode.includes('pseudonym'),
    pseudonymStyle: exportMode === 'selective_pseudonym' ? 'selective' : otherStyle,
  };
}

export function exportModeOf(
  draft: Pick<StoredDraft, 'exportMode' | 'entities' | 'pseudonymStyle'>,
): ExportMode {
  if (draft.exportMode) return draft.exportMode;
  const actions = new Set(selectedExcelEntities(draft.entities).map(({ action }) => action));
  if (actions.size > 1) return 'selective_pseudonym';
  if (actions.has('full_star')) return 'full_star';
  if (actions.has('partial_star')) return 'default_star';
  return draft.pseudonymStyle === 'selective' ? 'selective_pseudonym' : 'custom_pseudonym';
}

/** A cell knows three actions: an amount goes through its pseudonym entry, and a picture has no part to keep. */
export function cellActionOf(
  action: PseudonymTypeAction,
  target: TableEntity['target'],
): TableEntity['action'] {
  if (action === 'partial_star') return target === 'image' ? 'full_star' : action;
  return action === 'mask' || action === 'full_star' ? 'full_star' : 'pseudonym';
}

export function defaultExcelMarkAction(
  { exportMode, pseudonymTypeActions }: ExcelReviewDraft,
  type: string,
  target: TableEntity['target'],
): TableEntity['action'] {
  if (exportMode === 'selective_pseudonym')
    return cellActionOf(pseudonymTypeActions[type] ?? 'pseudonym', target);
  if (exportMode === 'default_star') return cellActionOf('partial_star', target);
  return exportMode === 'full_star' ? 'full_star' : 'pseudonym';
}

/** What a long change has made of a draft. By the time that it is done the page may show the draft otherwise. */
export function fieldsBetween(before: ExcelReviewDraft, next: ExcelReviewDraft): Partial<ExcelReviewDraft> {
  const names = Object.keys(next) as (keyof ExcelReviewDraft)[];
  return Object.fromEntries(
    names.filter((name) => next[name] !== before[name]).map((name) => [name, next[name]]),
  );
}
