// One finding under review, as every view holds it. Entities are values: a change makes a new one, so that
// what was worked out from an entity may be remembered for as long as the entity lives.

import type { PIIMatchMeta, TextSpan } from '#shared/entities/pii-match.ts';
import type { PageBox } from '#shared/geometry/boxes.ts';
import type { ReviewState } from '#shared/workspace/drafts.ts';

export const REVIEW_STATUSES = ['pending', 'confirmed', 'rejected', 'user-added'] as const;
export type ReviewStatus = (typeof REVIEW_STATUSES)[number];

export interface EntityReviewState {
  /** The entity that the record was written for. */
  entityId?: string;
  status: ReviewStatus;
  /** "user" for everything that the user did. */
  operationSource?: string;
  editedText?: string;
  editedType?: string;
  /** The reason of the last change. */
  note?: string;
}

export interface OcrTextCorrection {
  recognizedText: string;
  correctedText: string;
  /** The type before the first correction. */
  originalType: string;
  correctedType: string;
  source: 'manual-draw' | 'highlight-context-menu';
  /** ISO 8601; empty when unknown. */
  correctedAt: string;
}

/** What detection says about a finding, and what the review adds to that. */
export interface ReviewEntityMeta extends PIIMatchMeta {
  // Decisions
  reviewState?: EntityReviewState;
  /** "occurrence": the decision holds for this place only. */
  reviewDecisionScope?: string;
  hiddenByType?: boolean;
  hiddenTypeWasUserAdded?: boolean;
  reviewTypeAdded?: boolean;
  /** Of an addition: what recognition has found at its very place since. It stays when the addition is taken back. */
  found?: ReviewEntity;
  ocrTextCorrection?: OcrTextCorrection;
  recognizedText?: string;
  normalizedText?: string;
  canonicalKey?: string;
  restoreOriginal?: string;
  textHash?: string;

  // Word
  /** Where the finding stood when it was first taken into review. */
  docxRecognitionOccurrenceKey?: string;
  invalidOccurrence?: boolean;
  noteId?: number;
  noteOccurrenceIndex?: number;
  imagePath?: string;
  imageBbox?: PageBox;
  imageDisplayRatioBbox?: PageBox;
  imageWidth?: number;
  imageHeight?: number;
  imageDomId?: string;
  imageDomIndex?: number;
  imageAnnotationSource?: string;
  manualRegionOnly?: boolean;
  manualRegionId?: string;
  ocrOccurrenceIndex?: number;
  invalidReason?: string;

  // Markdown
  markdownSourceStart?: number;
  markdownSourceEnd?: number;
  markdownScanStart?: number;
  markdownScanEnd?: number;
  markdownSourceExact?: boolean;

  // PDF and pictures
  shape?: string;
  /** Its boxes before the user first dragged one, in page units. */
  movedFrom?: PageBox[];
  textSource?: string;
  textAnchorStatus?: string;
}

export interface ReviewEntity {
  id: string;
  /** An `EntityType` or a finer subtype of it. */
  type: string;
  text: string;
  /** Into the text that the view shows (for Markdown its source), end exclusive; -1 without a place in it. */
  startOffset: number;
  endOffset: number;
  meta: ReviewEntityMeta;

  masked?: string;
  /** 0 to 1. */
  score?: number;
  deleted?: boolean;
  confirmed?: boolean;
  region?: string;
  /** The pseudonym key of the full name that this text is short for. */
  canonicalKey?: string;
  /** Up to 48 characters on either side. */
  selectionContextBefore?: string;
  selectionContextAfter?: string;

  // As detection delivered them
  original?: string;
  position?: TextSpan;
  confidence?: number;
  context?: string;
  source?: string;

  // On pages
  pageNumber?: number;
  bbox?: PageBox;
  bboxes?: PageBox[];
  /** The parts of a finding that runs over several lines. */
  _splitBboxes?: PageBox[];

  // Stored reviews and picture boxes keep these beside `meta`
  reviewState?: ReviewState | EntityReviewState;
  userAdded?: boolean;
  hiddenByType?: boolean;
  reviewTypeAdded?: boolean;
  reviewDecisionScope?: string;
  ocrTextCorrection?: OcrTextCorrection;
  recognizedText?: string;
  sourceStart?: number;
  sourceEnd?: number;
  scanStart?: number;
  scanEnd?: number;
}

/** A finding on its way into review, from detection (`PIIMatch`) or from a stored draft. */
export type IncomingEntity = Partial<ReviewEntity> & { type: string };
