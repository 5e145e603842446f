// One finding under review, as every view holds it. Entities are values: a change makes a new one, so that
// what was worked out from an entity may be remembered for as long as the entity lives.

import type { OcrTextCorrection, PIIMatchMeta, TextSpan } from '#shared/entities/pii-match.ts';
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

/** What detection says about a finding, and what the review adds to that for as long as it lasts. */
export interface ReviewEntityMeta extends PIIMatchMeta {
  // Decisions
  reviewState?: EntityReviewState;
  hiddenByType?: boolean;
  hiddenTypeWasUserAdded?: boolean;
  /** Of an addition: what recognition has found at its very place since. It stays when the addition is taken back. */
  found?: ReviewEntity;
  normalizedText?: string;

  // Place
  /** Why it is an `invalidOccurrence`. */
  invalidReason?: string;
  ocrLineText?: string;
  /** Its boxes are those of the page's text. */
  textLayerBbox?: boolean;
  textLayerRefined?: boolean;
  regionAmountPrecise?: boolean;
  /** Of a region that was drawn once for many pages. */
  samePositionBatchId?: string;
  samePositionSourcePageNumber?: number;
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
