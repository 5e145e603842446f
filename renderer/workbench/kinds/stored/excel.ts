import { runExcelOperation, successOf } from '#renderer/review/tables/run-operation.ts';
import { pelno } from '#renderer/shell/back-end.ts';
import {
  cancelRecognitionProgress,
  reopenForTexts,
} from '#renderer/views/sheet-review/draft/recognition-updates.ts';
import { completeExcelReviewDraft } from '#renderer/views/sheet-review/draft/review-draft.ts';
import type { ExcelReviewDraft } from '#renderer/views/sheet-review/sheet-review-contract.ts';
import type { BatchItem } from '#renderer/workbench/documents/batch-item.ts';
import { userTextOf } from '#renderer/workbench/documents/failure-texts.ts';
import { excelOutputFormatOf } from '#renderer/workbench/kinds/tables/output-format.ts';
import { loadExcelDocument } from '#renderer/workbench/kinds/tables/table-session.ts';
import { marksOnPlainNumbers } from '#shared/tables/earlier-marks.ts';
import { excelSourceFormat } from '#shared/tables/table-format.ts';
import type { RecognitionProgress, WorkspaceDocument } from '#shared/workspace/documents.ts';
import { storedHead } from './common.ts';

export function storeExcelDocument(
  item: BatchItem,
  draft: ExcelReviewDraft,
  progress: RecognitionProgress,
): WorkspaceDocument {
  const { exportMode: mode, automaticDetectionIncomplete } = draft;
  const outputFormat = excelOutputFormatOf(item);
  return {
    ...storedHead(item),
    fileKind: 'excel',
    sourceEntry: `documents/${item.id}/source.${excelSourceFormat(item.file.name)}`,
    detection: {
      entities: [],
      bboxes: [],
      recognitionProgress: automaticDetectionIncomplete ? { ...progress, status: 'incomplete' } : progress,
    },
    review: cancelRecognitionProgress(draft),
    exportState: {
      kind: 'excel',
      mode,
      outputFormat,
      csvUtf8: item.excelCsvUtf8,
      pseudonym: mode.includes('pseudonym'),
      fullMask: mode === 'full_star',
      exportMarkdown: outputFormat === 'md' || outputFormat === 'both',
      pseudonymTableName: item.pseudonymTableName,
    },
  };
}

/** A table that cannot be opened keeps its marks for another try, and keeps no other document from being opened. */
export async function restoreExcelDocument(
  document: WorkspaceDocument,
  item: BatchItem,
): Promise<Partial<BatchItem>> {
  if (document.fileKind !== 'excel') throw new Error('Excel 审查进度应在表格审查视图中打开');
  const { review, exportState } = document;
  const settings: Partial<BatchItem> = {
    excelOutputFormat: exportState.outputFormat ?? (exportState.exportMarkdown ? 'both' : null),
    excelCsvUtf8: exportState.csvUtf8 === true,
  };
  const wasNeverRead =
    item.detectStatus !== 'ready' && !review.recognitionProgress && review.entities.length === 0;
  if (wasNeverRead) return settings;

  const draftOf = (entities = review.entities) => {
    const book = item.excelDocument?.book;
    const draft = completeExcelReviewDraft({ ...review, entities }, book);
    return cancelRecognitionProgress(reopenForTexts(draft, book));
  };
  try {
    const { sessionId, book } = await loadExcelDocument(item, review.csvDelimiter);
    const entities = await marksOnPlainNumbers(review.entities, book, async (refs) => {
      if (!book.paged) return book;
      const request = { sessionId, query: { refs } };
      return successOf(await runExcelOperation(pelno().excel, 'readCells', request)).book;
    });
    return { ...settings, reviewDraft: draftOf(entities), detectStatus: 'ready', streamMessage: '' };
  } catch (error) {
    return {
      ...settings,
      reviewDraft: draftOf(),
      detectStatus: 'error',
      detectError: userTextOf(error, '表格导入未完成'),
    };
  }
}
