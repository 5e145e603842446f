import type { PageReviewDraft, PdfReviewProps } from '#renderer/review/pages/page-review-contract.ts';
import { isBeingDetected, pageDraftOf } from '../documents/batch-item.ts';
import { unclearPagesOf, unreadPagesOf } from '../documents/page-reading.ts';
import { PDF_AUDIT } from './audit/page-documents.ts';
import type { DocumentKind } from './document-kind.ts';
import { PDF_EXPORT, PDF_TEXT_EXPORT } from './export/page-kinds.ts';
import { emptyPageDraft, PAGE_KIND, pageRecognitionState, pageViewProps } from './pages/page-kind.ts';
import { PDF_READER } from './readers/pdf-reader.ts';
import { restorePdfDocument, storePdfDocument } from './stored/pages.ts';

export const PDF: DocumentKind<PageReviewDraft> = {
  ...PAGE_KIND,
  label: 'PDF 文档',
  extensions: ['.pdf'],
  icon: 'file',
  usualRoute: 'general',
  detection: PDF_READER,
  export: PDF_EXPORT,
  copies: { docx: PDF_TEXT_EXPORT, markdown: PDF_TEXT_EXPORT },
  recognitionState: (item, isRetry) => pageRecognitionState(item, 'page', isRetry),

  emptyDraft: (_item, defaults) => emptyPageDraft('pdf', defaults),
  audit: PDF_AUDIT,

  viewProps(item) {
    const { pages, canonicalDocument } = item;
    const isRunning = isBeingDetected(item);
    const deleted = pageDraftOf(item)?.deletedPageNumbers;
    const unread = unreadPagesOf(pages);
    const readableCount = unreadPagesOf(pages, deleted).length - unclearPagesOf(pages, deleted).length;
    return {
      ...pageViewProps(item),
      pdfBuffer: item.originalBuffer,
      uncheckedVisualTypes: isRunning ? [] : pages.uncheckedVisualTypes,
      // Unless the back end names a class, it has decided page by page what to recognise.
      pdfType: pages.pdfType ?? 'hybrid',
      recognizedPageNumbers: pages.recognizedPages,
      regionSourceEvidence: canonicalDocument?.pdfRegionEvidence,
      sourceWarnings: canonicalDocument?.warnings,
      watermarks: pages.watermarks,
      streamProcessedPages: pages.stream.processed,
      streamTotalPages: pages.stream.total,
      streamKind: pages.stream.isSupplement ? 'supplement' : undefined,
      processingStage: item.streamStage,
      sealProgress: isRunning ? null : pages.sealProgress,
      pdfOcrControlState: readableCount === 0 ? null : isRunning ? 'running' : 'paused',
      pdfOcrProgress: {
        recognizedCount: pages.targetPages.length - unread.length,
        remainingCount: readableCount,
      },
      unreadPageNumbers: isRunning ? undefined : unread,
    } satisfies Partial<PdfReviewProps>;
  },

  toStored: storePdfDocument,
  fromStored: async (document, _readSource, item) => restorePdfDocument(document, item),
};
