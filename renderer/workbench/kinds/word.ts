import { normalizeCommentHandlingMode } from '#renderer/review/policy/export-policy.ts';
import {
  reconciledEntities,
  withAppendedFindings,
} from '#renderer/views/document-review/findings/entity-list.ts';
import { withoutCovered } from '#renderer/views/document-review/findings/renderable.ts';
import type { TextReviewDraft } from '#renderer/views/document-review/review-contract.ts';
import { traditionalNoteOf } from '../documents/unchecked-parts.ts';
import { textDocumentAudit } from './audit/text-documents.ts';
import type { DocumentKind } from './document-kind.ts';
import { emptyTextDraft } from './draft-defaults.ts';
import { MARKDOWN_COPY } from './export/markdown-copy.ts';
import { WORD_EXPORT, WORD_TEXT_EXPORT } from './export/text-kinds.ts';
import { WORD_READER } from './readers/word-reader.ts';
import { hasComments, restoreWordDocument, storeWordDocument } from './stored/word.ts';
import { textKind } from './text-kind.ts';

export const WORD: DocumentKind<TextReviewDraft> = {
  ...textKind(WORD_EXPORT),
  label: 'Word/WPS 文档',
  extensions: ['.docx', '.doc', '.wps'],
  icon: 'fileText',
  detection: WORD_READER,
  modeScope: 'docx',
  copies: { markdown: WORD_TEXT_EXPORT },
  asMarkdown: MARKDOWN_COPY,

  uncheckedNote: traditionalNoteOf,
  unreadPictures({ docxImageScan: { recognized, count }, reviewDraft }) {
    const removesImages = reviewDraft && 'removeImages' in reviewDraft && reviewDraft.removeImages;
    return recognized || removesImages ? 0 : count;
  },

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

  audit: textDocumentAudit({
    kind: WORD_EXPORT,
    source: 'docx_text',
    unreadable: () => '',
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
