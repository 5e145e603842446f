/*
 * Answers for spreadsheets what the other kinds answer for running text, mostly by handing on to
 * the sheet review and the table modules. The marks live in the sheet draft; `listed` reshapes
 * them for the common list, while `countMarks` counts them by the sheet view's own rules. A table
 * has no usual route and no text copies, and Markdown is one of its output formats instead.
 */
import { amountDisplayOf } from '#renderer/review/model/amounts/render-amount.ts';
import { normalizeTypeActions } from '#renderer/review/policy/mask-actions.ts';
import { markListsOf } from '#renderer/views/sheet-review/draft/cell-marks.ts';
import { listedMarks, marksBehindOthers } from '#renderer/views/sheet-review/draft/marks.ts';
import { applyExcelExportMode } from '#renderer/views/sheet-review/draft/pseudonym-sync.ts';
import {
  createExcelReviewDraft,
  excelModeSettings,
} from '#renderer/views/sheet-review/draft/review-draft.ts';
import { selectedExcelEntities } from '#shared/tables/table-entities.ts';
import { excelSourceFormat } from '#shared/tables/table-format.ts';
import { sheetDraftOf } from '../documents/batch-item.ts';
import { formatExcelRecognitionProgress } from '../documents/recognition-text.ts';
import { EXCEL_AUDIT } from './audit/sheets.ts';
import type { TableKind } from './document-kind.ts';
import { restoreExcelDocument, storeExcelDocument } from './stored/excel.ts';
import { excelOutputFormatOf, outputFormatsOf, setExcelOutputFormat } from './tables/output-format.ts';
import { recogniseTable } from './tables/recognise-table.ts';
import { tablePlanWork } from './tables/table-plan.ts';

export const EXCEL: TableKind = {
  label: '表格（XLSX / CSV）',
  extensions: ['.xlsx', '.csv'],
  icon: 'fileText',
  usualRoute: null,
  recognise: recogniseTable,
  plan: tablePlanWork,
  modeScope: 'docx',
  copies: {},
  asMarkdown: {
    isChosen: (item) => outputFormatsOf(item).includes('md'),
    // Sets the format anew only if the wish differs from what is so. A workbook without Markdown
    // that is asked for it gets 'both'; asked to drop it, it goes back to the format of its
    // source. One that gives Markdown alone keeps that when Markdown is wanted, rather than being
    // widened to 'both'.
    choose(item, isWanted) {
      const isSo = outputFormatsOf(item).includes('md') === isWanted;
      const other = isWanted ? 'both' : excelSourceFormat(item.file.name);
      setExcelOutputFormat(item, isSo ? excelOutputFormatOf(item) : other);
    },
  },

  uncheckedNote(item) {
    const draft = sheetDraftOf(item);
    return draft?.automaticDetectionIncomplete ? formatExcelRecognitionProgress(draft) : '';
  },
  // Nothing reads them. The result of an export says how many have left.
  unreadPictures: () => 0,

  // The order of the spreads counts: the mode's settings and the profile's actions replace what
  // the new draft starts with.
  emptyDraft: ({ excelDocument }, { profile, mode }) => ({
    ...createExcelReviewDraft(excelDocument?.book),
    ...excelModeSettings(mode),
    pseudonymTypeActions: normalizeTypeActions(profile?.pseudonymTypeActions),
  }),
  withExportMode: (draft, { profile, mode }) => applyExcelExportMode(draft, mode, amountDisplayOf(profile)),
  // Takes only the selected marks. Score and notes are fixed, because the list asks for them and a
  // mark brings none along here.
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

  // In a table every organisation is masked, and a mark on several cells is one.
  countMarks(item) {
    // Without a sheet draft the count is made on an empty list.
    const { live, besideValues } = markListsOf(sheetDraftOf(item)?.entities ?? []);
    return listedMarks(live, marksBehindOthers(live, besideValues)).length;
  },

  audit: EXCEL_AUDIT,

  showsSourceBytes: false,
  viewProps: (item) => ({ reviewDocument: item.excelDocument }),

  toStored: storeExcelDocument,
  fromStored: (document, _readSource, item) => restoreExcelDocument(document, item),
};
