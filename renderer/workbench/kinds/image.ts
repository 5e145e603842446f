import type { PageReviewDraft } from '#renderer/review/pages/page-review-contract.ts';
import { isBeingDetected } from '../documents/batch-item.ts';
import { IMAGE_AUDIT } from './audit/page-documents.ts';
import type { DocumentKind } from './document-kind.ts';
import { IMAGE_EXPORT, IMAGE_TEXT_EXPORT } from './export/page-kinds.ts';
import { emptyPageDraft, PAGE_KIND, pageRecognitionState, pageViewProps } from './pages/page-kind.ts';
import { IMAGE_READER } from './readers/image-reader.ts';
import { restoreImageDocument, storeImageDocument } from './stored/pages.ts';

export const IMAGE: DocumentKind<PageReviewDraft> = {
  ...PAGE_KIND,
  label: '图片',
  extensions: ['.jpg', '.jpeg', '.png'],
  icon: 'image',
  // A picture among the files of a case is evidence, also when it could not be read.
  usualRoute: 'screenshot',
  detection: IMAGE_READER,
  export: IMAGE_EXPORT,
  copies: { markdown: IMAGE_TEXT_EXPORT },
  recognitionState: (item) => pageRecognitionState(item, 'image'),

  emptyDraft: (_item, defaults) => emptyPageDraft('image', defaults),
  audit: IMAGE_AUDIT,

  viewProps: (item) => ({
    ...pageViewProps(item),
    imageBuffer: item.originalBuffer,
    uncheckedVisualTypes: isBeingDetected(item) ? [] : item.pages.uncheckedVisualTypes,
  }),

  toStored: storeImageDocument,
  fromStored: async (document, _readSource, item) => restoreImageDocument(document, item),
};
