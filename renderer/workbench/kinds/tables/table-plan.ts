// What the export of a spreadsheet will write, fixed at the moment at which the user confirms it.
import type { TableExportRequest } from '#bridge/contract/excel.ts';
import { isAmountFigure } from '#renderer/project/pseudonyms/project-pseudonyms.ts';
import { amountDisplayOf } from '#renderer/review/model/amounts/render-amount.ts';
import {
  assertNoPseudonymMigrationNeeded,
  hasLegacyConflict,
} from '#renderer/review/model/pseudonyms/entry-merge.ts';
import { pseudonymKeyOf } from '#renderer/views/sheet-review/draft/marks.ts';
import { writtenMark } from '#renderer/views/sheet-review/draft/pseudonym-sync.ts';
import {
  type BatchItem,
  defaultPseudonymTableName,
  sheetDraftOf,
} from '#renderer/workbench/documents/batch-item.ts';
import { exportModeFromDraft } from '#renderer/workbench/documents/export-modes.ts';
import { resolveItemProfile } from '#renderer/workbench/job/profile-in-force.ts';
import type { NamePartTest } from '#shared/entities/name-parts.ts';
import type { MaskedMatch } from '#shared/entities/pii-match.ts';
import { reviewedPlanWork } from '#shared/entities/reviewed-plan.ts';
import { codedError } from '#shared/errors.ts';
import { type LongWork, SHORT_STEPS } from '#shared/long-work.ts';
import { tablePseudonymMatches } from '#shared/tables/pseudonym-matches.ts';
import { selectedExcelEntities, type TableEntity } from '#shared/tables/table-entities.ts';
import type { TableOutputFormat } from '#shared/tables/workbook.ts';
import { type ExportPlan, reviewOf } from '../export/export-plan.ts';
import type { ExportMatch } from '../export/reviewed-matches.ts';
import { outputFormatsOf } from './output-format.ts';

export interface TablePlan extends Omit<ExportPlan, 'request'> {
  formats: TableOutputFormat[];
  tableRequest: TableExportRequest;
}

const matchOf = ({
  id,
  type,
  text,
  replacement,
  start,
  end,
  action,
  subjectId,
}: TableEntity): ExportMatch => ({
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
});

/** A range may stand for several sums, and a restore would put one of them wherever it stands. */
function withFigureAsMask(mark: TableEntity): TableEntity {
  const isFigure = mark.action === 'pseudonym' && isAmountFigure(pseudonymKeyOf(mark), mark.replacement);
  return isFigure ? { ...mark, action: 'full_star' } : mark;
}

export function* tablePlanWork(item: BatchItem, isNamePart: NamePartTest): LongWork<TablePlan> {
  const review = reviewOf(item);
  const draft = sheetDraftOf(item);
  const { excelDocument } = item;
  if (!draft || !excelDocument)
    throw codedError('TABLE_SESSION_CLOSED', '表格会话已结束，请先保存审查进度，再重新打开');
  const showsFigures = amountDisplayOf(resolveItemProfile(item)).tierMode === 'semantic';
  const selected = selectedExcelEntities(draft.entities);
  const entities: TableEntity[] = [];
  const matches: ExportMatch[] = [];
  const pseudonyms: MaskedMatch[] = [];
  for (let at = 0; at < selected.length; at += SHORT_STEPS) {
    const next = selected
      .slice(at, at + SHORT_STEPS)
      .map((mark) => writtenMark(showsFigures ? withFigureAsMask(mark) : mark, isNamePart));
    entities.push(...next);
    matches.push(...next.map(matchOf));
    pseudonyms.push(...tablePseudonymMatches(next));
    yield;
  }
  const conflicts = draft.pseudonymEntries.filter(hasLegacyConflict);
  if (conflicts.length > 0) {
    const keys = new Set(entities.filter(({ action }) => action === 'pseudonym').map(pseudonymKeyOf));
    assertNoPseudonymMigrationNeeded(conflicts.filter(({ key }) => keys.has(key)));
  }
  return {
    mode: exportModeFromDraft(draft),
    paintsMasks: false,
    matches,
    unlocated: [],
    review,
    formats: outputFormatsOf(item),
    tableRequest: {
      sessionId: excelDocument.sessionId,
      // Nobody has to be warned of what he left readable.
      entities: [...entities, ...draft.entities.filter(({ deleted }) => deleted)],
      reviewedPseudonymPlan: yield* reviewedPlanWork(pseudonyms, false),
      formulaConsent: draft.formulaConsent,
      csvUtf8: item.excelCsvUtf8,
      tableName: item.pseudonymTableName.trim() || defaultPseudonymTableName(item.file.name),
    },
  };
}
