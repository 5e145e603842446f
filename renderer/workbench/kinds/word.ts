import { normalizeCommentHandlingMode } from '#renderer/review/policy/export-policy.ts';
import {
  reconciledEntities,
  withAppendedFindings,
} from '#renderer/views/document-review/findings/entity-list.ts';
import {
  getRenderableEntities,
  withoutCovered,
} from '#renderer/views/document-review/findings/renderable.ts';
import type { TextReviewDraft } from '#renderer/views/document-review/review-contract.ts';
import { textDocumentAudit } from './audit/text-documents.ts';
import type { DocumentKind } from './document-kind.ts';
import { emptyTextDraft } from './draft-defaults.ts';
import { WORD_EXPORT, WORD_TEXT_EXPORT } from './export/text-kinds.ts';
import { WORD_READER } from './readers/word-reader.ts';
import { hasComments, restoreWordDocument, storeWordDocument } from './stored/word.ts';

export const WORD: DocumentKind<TextReviewDraft> = {
  label: 'Word/WPS 文档',
  extensions: ['.docx', '.doc', '.wps'],
  icon: 'fileText',
  detection: WORD_READER,
  export: WORD_EXPORT,
  copies: { markdown: WORD_TEXT_EXPORT },
  findsVisualTypes: false,

  emptyDraft(_item, defaults) {
    const settings = defaults.profile?.docx;
    const commentHandlingMode = normalizeCommentHandlingMode(settings?.commentHandlingMode);
    return {
      ...emptyTextDraft(defaults),
      removeHeaderFooter: settings?.removeHeaderFooter ?? true,
      removeImages: settings?.removeImages ?? false,
      removeComments: commentHandlingMode === 'remove',
      commentHandlingMode,
    };
  },

  withFindings({ documentText, ocrImageInfos, detectStatus }, draft, findings, isFinal) {
    const text = { text: documentText, markdown: null, pictures: ocrImageInfos };
    const isDetection = isFinal || detectStatus === 'streaming';
    const entities = isDetection
      ? reconciledEntities(findings, draft.entities, text, isFinal)
      : withAppendedFindings(draft.entities, findings, text).entities;
    return { ...draft, entities: [...entities] };
  },

  listed: ({ entities }, item) => withoutCovered(entities, WORD_EXPORT.reviewedText(item)),

  countMarks: (listed, item) => getRenderableEntities(listed, WORD_EXPORT.reviewedText(item)).entities.length,

  audit: textDocumentAudit({
    kind: WORD_EXPORT,
    source: 'docx_text',
    entitiesOf: (_item, { entities }) => entities,
    withEntities: (draft, entities) => ({ ...draft, entities: [...entities] }),
  }),

  showsSourceBytes: true,
  viewProps: (item) => ({
    documentText: item.documentText,
    docxBuffer: item.originalBuffer,
    hasHeaderFooter: item.hasHeaderFooter,
    hasComments: hasComments(item),
    ocrImageInfos: item.ocrImageInfos,
    docxImageCandidates: item.docxImageScan.candidates,
    docxStructuredInput: item.docxStructuredInput,
  }),

  toStored: storeWordDocument,
  fromStored: async (document, _readSource, item) => restoreWordDocument(document, item),
};
