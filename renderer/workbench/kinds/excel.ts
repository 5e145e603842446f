import { amountDisplayOf } from '#renderer/review/model/amounts/render-amount.ts';
import { normalizeTypeActions } from '#renderer/review/policy/mask-actions.ts';
import { applyExcelExportMode } from '#renderer/views/sheet-review/draft/pseudonym-sync.ts';
import {
  createExcelReviewDraft,
  excelModeSettings,
} from '#renderer/views/sheet-review/draft/review-draft.ts';
import { selectedExcelEntities } from '#shared/tables/table-entities.ts';
import { EXCEL_AUDIT } from './audit/sheets.ts';
import type { TableKind } from './document-kind.ts';
import { restoreExcelDocument, storeExcelDocument } from './stored/excel.ts';
import { recogniseTable } from './tables/recognise-table.ts';
import { buildTablePlan } from './tables/table-plan.ts';

export const EXCEL: TableKind = {
  label: '表格（XLSX / CSV）',
  extensions: ['.xlsx', '.csv'],
  icon: 'fileText',
  recognise: recogniseTable,
  plan: buildTablePlan,

  emptyDraft: ({ excelDocument }, { profile, mode }) => ({
    ...createExcelReviewDraft(excelDocument?.book),
    ...excelModeSettings(mode),
    pseudonymTypeActions: normalizeTypeActions(profile?.pseudonymTypeActions),
  }),
  withExportMode: (draft, { profile, mode }) => applyExcelExportMode(draft, mode, amountDisplayOf(profile)),
  listed: ({ entities }) =>
    selectedExcelEntities(entities).map(({ id, type, text, replacement, start, end }) => ({
      id,
      type,
      // A picture has no text.
      text: text || replacement,
      startOffset: start,
      endOffset: end,
      score: 1,
      meta: {},
    })),

  audit: EXCEL_AUDIT,

  showsSourceBytes: false,
  viewProps: (item) => ({ reviewDocument: item.excelDocument }),

  toStored: storeExcelDocument,
  fromStored: (document, _readSource, item) => restoreExcelDocument(document, item),
};
