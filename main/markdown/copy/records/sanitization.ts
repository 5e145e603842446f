// The masked copy of a document's text, and the account of every reviewed text in it.
import type { TextSpan } from '#shared/entities/pii-match.ts';
import type { CanonicalDocumentSidecar } from '#shared/pdf/canonical-sidecar.ts';
import type { ReviewedOperation } from '../review/reviewed-operations.ts';

export type AnchorResolution = 'source-offset' | 'bbox' | 'page-text' | 'document-text';

/** A stretch of one unit that a reviewed text covers. */
export interface OperationAnchor {
  unitId: string;
  pageNumber: number;
  unitStart: number;
  unitEnd: number;
  sourceStart?: number;
  sourceEnd?: number;
  resolution: AnchorResolution;
}

export interface SanitizationLedgerEntry {
  operationIds: string[];
  status: 'applied' | 'merged-overlap' | 'not-present' | 'visual-only' | 'unresolved';
  anchors: OperationAnchor[];
  reason?: string;
  /** More may be masked than was reviewed. */
  overRedacted?: boolean;
  /** The guard mask stands in place of the reviewed ones. */
  replacementChanged?: boolean;
  replacementText?: string;
  resolvedOccurrences?: { operationId: string; count: number }[];
  changedText?: string;
}

export interface SanitizationLedger {
  operationCount: number;
  accountedOperationCount: number;
  appliedOperationCount: number;
  overRedactedOperationCount: number;
  entries: SanitizationLedgerEntry[];
  durationMs: number;
}

/** By unit id, the stretches that hold a replacement; an empty one where a text was taken out. */
export type ReplacedSpans = ReadonlyMap<string, readonly TextSpan[]>;

export interface CanonicalSanitization {
  document: CanonicalDocumentSidecar;
  replaced: ReplacedSpans;
  /** The units' texts before anything was replaced. */
  sourceText: string;
  /** By unit id. */
  sourceTexts: ReadonlyMap<string, string>;
  operations: ReviewedOperation[];
  ledger: SanitizationLedger;
  /** Whether every operation has its place. */
  complete: boolean;
}

export interface SanitizationOptions {
  /** Takes every equal place of a text that can't be told apart. */
  conservative?: boolean;
  forceBlockOriginals?: readonly string[];
  forceScrubOriginals?: readonly string[];
}
