// What the export of a spreadsheet will write, fixed at the moment at which the user confirms it.
import type { TableExportRequest } from '#bridge/contract/excel.ts';
import { assertNoPseudonymMigrationNeeded } from '#renderer/review/model/pseudonyms/entry-merge.ts';
import { pseudonymKeyOf } from '#renderer/views/sheet-review/draft/marks.ts';
import { writtenMark } from '#renderer/views/sheet-review/draft/pseudonym-sync.ts';
import {
  type BatchItem,
  defaultPseudonymTableName,
  sheetDraftOf,
} from '#renderer/workbench/documents/batch-item.ts';
import { exportModeFromDraft } from '#renderer/workbench/documents/export-modes.ts';
import type { NamePartTest } from '#shared/entities/name-parts.ts';
import { buildReviewedPseudonymPlan } from '#shared/entities/reviewed-plan.ts';
import { codedError } from '#shared/errors.ts';
import { tablePseudonymMatches } from '#shared/tables/pseudonym-matches.ts';
import { selectedExcelEntities } from '#shared/tables/table-entities.ts';
import type { TableOutputFormat } from '#shared/tables/workbook.ts';
import { type ExportPlan, findingsSignature } from '../export/export-plan.ts';
import { outputFormatsOf } from './output-format.ts';

export interface TablePlan extends Omit<ExportPlan, 'request'> {
  formats: TableOutputFormat[];
  tableRequest: TableExportRequest;
}

export function buildTablePlan(item: BatchItem, isNamePart: NamePartTest): TablePlan {
  const draft = sheetDraftOf(item);
  if (!draft || !item.excelDocument)
    throw codedError('TABLE_SESSION_CLOSED', '表格会话已结束，请先保存审查进度，再重新打开');
  const entities = selectedExcelEntities(draft.entities).map((mark) => writtenMark(mark, isNamePart));
  const keys = new Set(entities.filter(({ action }) => action === 'pseudonym').map(pseudonymKeyOf));
  assertNoPseudonymMigrationNeeded(draft.pseudonymEntries.filter(({ key }) => keys.has(key)));
  return {
    mode: exportModeFromDraft(draft),
    paintsMasks: false,
    matches: entities.map(({ id, type, text, replacement, start, end, action, subjectId }) => ({
      id,
      type,
      original: text,
      masked: replacement,
      position: { start, end },
      confidence: 1,
      meta: {
        pseudonym: action === 'pseudonym',
        pseudonymToken: replacement,
        mixedAction: action,
        subjectId,
      },
    })),
    unlocated: [],
    signature: findingsSignature(item),
    formats: outputFormatsOf(item),
    tableRequest: {
      sessionId: item.excelDocument.sessionId,
      entities,
      reviewedPseudonymPlan: buildReviewedPseudonymPlan(tablePseudonymMatches(entities), false),
      formulaConsent: draft.formulaConsent,
      csvUtf8: item.excelCsvUtf8,
      tableName: item.pseudonymTableName.trim() || defaultPseudonymTableName(item.file.name),
    },
  };
}
