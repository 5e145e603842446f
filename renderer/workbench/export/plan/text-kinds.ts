// What the export of a Word file and of a Markdown file differ in.
import type { DesensitizationApplyRequest } from '#bridge/contract/export.ts';
import type { ReviewEntity } from '#renderer/review/model/review-entity.ts';
import type { ReviewedText } from '#renderer/views/document-review/findings/reviewed-text.ts';
import type { BatchItem, ReviewDraft } from '#renderer/workbench/documents/batch-item.ts';

export interface KindExport {
  /** The text that the view shows. */
  reviewedText(item: BatchItem): ReviewedText;
  /** The findings of a draft, with their offsets in that text. */
  findings(draft: ReviewDraft): readonly ReviewEntity[];
  requestFields(item: BatchItem, draft: ReviewDraft): Partial<DesensitizationApplyRequest>;
}

export const WORD_EXPORT: KindExport = {
  reviewedText: (item) => ({ text: item.documentText, markdown: null, pictures: item.ocrImageInfos }),
  findings: (draft) => draft.entities,
  requestFields: (
    { tempDocxPath },
    { removeHeaderFooter, removeImages, removeComments, commentHandlingMode },
  ) => ({
    ...(tempDocxPath && { _tempDocxPath: tempDocxPath }),
    removeHeaderFooter,
    removeImages,
    removeComments,
    commentHandlingMode,
  }),
};

export const MARKDOWN_EXPORT: KindExport = {
  reviewedText: (item) => ({ text: item.markdownSource, markdown: item.markdownSourceSidecar, pictures: [] }),
  findings: (draft) =>
    draft.entities.map((entity) => ({
      ...entity,
      startOffset: entity.sourceStart ?? entity.startOffset,
      endOffset: entity.sourceEnd ?? entity.endOffset,
      meta: { ...entity.meta, markdownScanStart: entity.startOffset, markdownScanEnd: entity.endOffset },
    })),
  requestFields: ({ markdownSourceSidecar }, draft) => ({
    markdownScanTextSha256: markdownSourceSidecar?.scanTextSha256,
    markdownBlockerDecisions: 'blockerDecisions' in draft ? draft.blockerDecisions : [],
  }),
};
