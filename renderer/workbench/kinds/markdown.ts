import type { ReviewEntity } from '#renderer/review/model/review-entity.ts';
import { entitiesFrom, withAppendedFindings } from '#renderer/views/document-review/findings/entity-list.ts';
import { oneForEachMark } from '#renderer/views/document-review/findings/link-marks.ts';
import { serializeMarkdownEntity } from '#renderer/views/document-review/findings/markdown-entity.ts';
import { withoutCovered } from '#renderer/views/document-review/findings/renderable.ts';
import type {
  MarkdownReviewDraft,
  TextReviewDraft,
} from '#renderer/views/document-review/review-contract.ts';
import { isDecidedEntity } from '#shared/workspace/finding-origin.ts';
import type { ReviewDraft } from '../documents/batch-item.ts';
import { textDocumentAudit } from './audit/text-documents.ts';
import type { DocumentKind } from './document-kind.ts';
import { emptyTextDraft } from './draft-defaults.ts';
import { MARKDOWN_EXPORT } from './export/text-kinds.ts';
import { MARKDOWN_READER } from './readers/markdown-reader.ts';
import { buildMarkdownWorkspaceDocument, restoreMarkdownDocument } from './stored/markdown.ts';
import { textKind } from './text-kind.ts';

const isMarkdownDraft = (draft: ReviewDraft): draft is MarkdownReviewDraft => 'blockerDecisions' in draft;

function withEntities(draft: TextReviewDraft, entities: readonly ReviewEntity[]): TextReviewDraft {
  const entries = new Map(draft.pseudonymEntries.map((entry) => [entry.key, entry]));
  return { ...draft, entities: entities.map((entity) => serializeMarkdownEntity(entity, draft, entries)) };
}

export const MARKDOWN: DocumentKind<TextReviewDraft> = {
  ...textKind(MARKDOWN_EXPORT),
  label: 'Markdown 文档',
  extensions: ['.md', '.markdown'],
  icon: 'fileText',
  detection: MARKDOWN_READER,
  modeScope: 'markdown',
  copies: {},
  asMarkdown: null,

  uncheckedNote: () => '',
  // It leaves without them.
  unreadPictures: () => 0,

  emptyDraft({ markdownSourceSidecar, pseudonymTableName }, defaults): MarkdownReviewDraft {
    const draft = emptyTextDraft(defaults);
    return {
      ...draft,
      schemaVersion: 2,
      kind: 'markdown',
      entities: [],
      // What cannot be checked is removed, whether or not the document is ever looked at.
      blockerDecisions: (markdownSourceSidecar?.blockers ?? []).map(({ id }) => ({
        blockerId: id,
        action: 'remove',
      })),
      pseudonymTableName,
      viewport: { ...draft.viewport, firstVisibleLine: 1 },
    };
  },

  withFindings({ markdownSource, markdownSourceSidecar }, draft, findings, isFinal) {
    const text = { text: markdownSource, markdown: markdownSourceSidecar, pictures: [] };
    const kept = entitiesFrom(isFinal ? draft.entities.filter(isDecidedEntity) : draft.entities, text);
    return withEntities(draft, withAppendedFindings(kept, findings, text).entities);
  },

  listed: (draft, item) =>
    oneForEachMark(withoutCovered(MARKDOWN_EXPORT.findings(draft), MARKDOWN_EXPORT.reviewedText(item))),

  audit: textDocumentAudit({
    kind: MARKDOWN_EXPORT,
    source: 'markdown_text',
    unreadable: ({ markdownSourceSidecar }) =>
      markdownSourceSidecar ? '' : 'Markdown源码不可用，无法完成全文检查',
    entitiesOf: (item, { entities }) => entitiesFrom(entities, MARKDOWN_EXPORT.reviewedText(item)),
    withEntities,
  }),

  showsSourceBytes: false,
  viewProps: (item) => ({
    documentKind: 'markdown',
    documentText: item.markdownSource,
    markdownSourceSidecar: item.markdownSourceSidecar,
  }),

  toStored: (item, draft, progress) =>
    isMarkdownDraft(draft) ? buildMarkdownWorkspaceDocument(item, draft, progress) : null,
  fromStored: restoreMarkdownDocument,
};
