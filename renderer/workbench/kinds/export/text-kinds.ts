// What the export of a Word file and of a Markdown file differ in.

import type { ApprovedConflict, DesensitizationApplyRequest } from '#bridge/contract/export.ts';
import type { UnlocatedEntity } from '#renderer/review/model/entities/pages/unlocated.ts';
import type { ReviewEntity } from '#renderer/review/model/review-entity.ts';
import {
  getRenderableEntities,
  withCoveredTexts,
} from '#renderer/views/document-review/findings/renderable.ts';
import type { ReviewedText } from '#renderer/views/document-review/findings/reviewed-text.ts';
import { unmarkedPlacesOf } from '#renderer/views/document-review/findings/unmarked-places.ts';
import type {
  MarkdownReviewDraft,
  TextReviewDraft,
} from '#renderer/views/document-review/review-contract.ts';
import type { BatchItem, FindingsDraft } from '#renderer/workbench/documents/batch-item.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { codedError } from '#shared/errors.ts';
import { sanitizeExportMeta } from './export-meta.ts';

export interface KindExport<Draft extends FindingsDraft = FindingsDraft> {
  /** Masks are painted over the pages, in place of stars in the text. */
  paintsMasks: boolean;
  /** One text has one replacement, wherever it stands. */
  replacesByText: boolean;
  /** The text that the view shows. */
  reviewedText(item: BatchItem): ReviewedText;
  /** The findings of a draft, with their offsets in that text. */
  findings(draft: Draft): readonly ReviewEntity[];
  /** Of the findings that are neither deleted nor exempted: those that are masked, and those that cannot be. */
  select(
    live: ReviewEntity[],
    reviewed: ReviewedText,
    draft: Draft,
  ): {
    masked: readonly ReviewEntity[];
    unlocated: UnlocatedEntity[];
    /** Masked findings that overlap, as the review showed them. */
    approvedConflicts?: ApprovedConflict[];
  };
  /** The match with all that says where it lies. */
  withPlace(match: PIIMatch, entity: ReviewEntity): PIIMatch;
  /** What the user leaves readable: findings that aren't masked, and places that a mask was moved away from. */
  keptMatches(unmasked: readonly ReviewEntity[], all: readonly ReviewEntity[]): PIIMatch[];
  requestFields(item: BatchItem, draft: Draft): Partial<DesensitizationApplyRequest>;
}

const NO_PICTURES: ReviewedText['pictures'] = [];
const reviewedTexts = new WeakMap<BatchItem, ReviewedText>();

/** The same one while nothing changes: what a search makes of it is remembered with it. */
function reviewedTextOf(
  item: BatchItem,
  text: string,
  markdown: ReviewedText['markdown'],
  pictures: ReviewedText['pictures'],
): ReviewedText {
  const known = reviewedTexts.get(item);
  if (known?.text === text && known.markdown === markdown && known.pictures === pictures) return known;
  const reviewed = { text, markdown, pictures };
  reviewedTexts.set(item, reviewed);
  return reviewed;
}

export function keptMatchOf(entity: ReviewEntity): PIIMatch {
  const { type, text, startOffset, endOffset } = entity;
  const position = { start: Math.max(0, startOffset), end: Math.max(0, endOffset) };
  return { type, original: text, masked: '', position, confidence: 1, meta: sanitizeExportMeta(entity) };
}

function selectInText(live: ReviewEntity[], reviewed: ReviewedText) {
  const masked = getRenderableEntities(live, reviewed).entities;
  if (masked.length === 0 && live.length > 0) {
    throw codedError('EXPORT_WOULD_MASK_NOTHING', '审查实体未形成可安全写回的导出操作，请返回审查后重试');
  }
  return { masked, unlocated: [] };
}

function selectInWord(live: ReviewEntity[], reviewed: ReviewedText) {
  const { masked, unlocated } = selectInText(live, reviewed);
  return { masked: withCoveredTexts(masked, live, reviewed), unlocated };
}

/** The places without a mark have to be named too. */
const selectEveryPlace: KindExport<TextReviewDraft>['select'] = (live, reviewed, { entities }) => {
  const { masked, unlocated } = selectInWord(live, reviewed);
  return { masked: [...masked, ...unmarkedPlacesOf(masked, entities, reviewed.text).echoes], unlocated };
};

export const WORD_EXPORT: KindExport<TextReviewDraft> = {
  paintsMasks: false,
  replacesByText: true,
  /** The file is masked by text, but its pseudonyms are put back place by place. */
  select: (live, reviewed, draft) =>
    draft.enablePseudonymization ? selectEveryPlace(live, reviewed, draft) : selectInWord(live, reviewed),
  reviewedText: (item) => reviewedTextOf(item, item.documentText, null, item.ocrImageInfos),
  findings: (draft) => draft.entities,
  withPlace: (match) => match,
  // Its writer is told the stretches of the text instead, see `replacesByText`.
  keptMatches: () => [],
  requestFields: (
    { ocrImageInfos },
    { removeHeaderFooter, removeImages, removeComments, commentHandlingMode },
  ) => ({
    ...(ocrImageInfos.length > 0 && { ocrImageInfos }),
    removeHeaderFooter,
    removeImages,
    removeComments,
    commentHandlingMode,
  }),
};

/** The copy is masked by place. */
export const WORD_TEXT_EXPORT: KindExport<TextReviewDraft> = {
  ...WORD_EXPORT,
  select: selectEveryPlace,
  keptMatches: (unmasked) => unmasked.map(keptMatchOf),
};

export const MARKDOWN_EXPORT: KindExport<TextReviewDraft> = {
  paintsMasks: false,
  replacesByText: false,
  select: selectInText,
  reviewedText: (item) => reviewedTextOf(item, item.markdownSource, item.markdownSourceSidecar, NO_PICTURES),
  findings: (draft) =>
    draft.entities.map((entity) => ({
      ...entity,
      startOffset: entity.sourceStart ?? entity.startOffset,
      endOffset: entity.sourceEnd ?? entity.endOffset,
      meta: { ...entity.meta, markdownScanStart: entity.startOffset, markdownScanEnd: entity.endOffset },
    })),
  withPlace: (match) => match,
  keptMatches: (unmasked) => unmasked.map(keptMatchOf),
  requestFields: ({ markdownSourceSidecar }, draft) => ({
    markdownScanTextSha256: markdownSourceSidecar?.scanTextSha256,
    markdownBlockerDecisions: (draft as Partial<MarkdownReviewDraft>).blockerDecisions ?? [],
  }),
};
