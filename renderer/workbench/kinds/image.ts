import type { PageReviewDraft } from '#renderer/review/pages/page-review-contract.ts';
import { isBeingDetected } from '../documents/batch-item.ts';
import { IMAGE_AUDIT } from './audit/page-documents.ts';
import type { DocumentKind } from './document-kind.ts';
import { IMAGE_EXPORT, IMAGE_TEXT_EXPORT } from './export/page-kinds.ts';
import {
  emptyPageDraft,
  listedPageEntities,
  pageRecognitionState,
  pageViewProps,
  withPageFindings,
} from './pages/page-kind.ts';
import { IMAGE_READER } from './readers/image-reader.ts';
import { restoreImageDocument, storeImageDocument } from './stored/pages.ts';

export const IMAGE: DocumentKind<PageReviewDraft> = {
  label: '图片',
  extensions: ['.jpg', '.jpeg', '.png'],
  icon: 'image',
  detection: IMAGE_READER,
  export: IMAGE_EXPORT,
  copies: { markdown: IMAGE_TEXT_EXPORT },
  findsVisualTypes: true,
  recognitionState: (item) => pageRecognitionState(item, 'image'),

  emptyDraft: (_item, defaults) => emptyPageDraft('image', defaults),
  withFindings: withPageFindings,
  listed: listedPageEntities,
  audit: IMAGE_AUDIT,

  showsSourceBytes: true,
  viewProps: (item) => ({
    ...pageViewProps(item),
    imageBuffer: item.originalBuffer,
    uncheckedVisualTypes: isBeingDetected(item) ? [] : item.pages.uncheckedVisualTypes,
  }),

  toStored: storeImageDocument,
  fromStored: async (document, _readSource, item) => restoreImageDocument(document, item),
};
