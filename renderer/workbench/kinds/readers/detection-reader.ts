import type {
  DesensitizationProgressEvent,
  DetectOnlyRequest,
  DetectOnlyResult,
  PageProcessedEvent,
} from '#bridge/contract/detection.ts';
import type { VisualType } from '#bridge/contract/visual-check.ts';
import type { BatchItem } from '#renderer/workbench/documents/batch-item.ts';
import type { PageReading } from '#renderer/workbench/documents/page-reading.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';

/**
 * How one kind of document takes in what the back end says about it. Each member writes the kind's own fields of
 * the record. Those for events answer the new findings once the document can be looked at, else null.
 */
export interface DetectionReader {
  /** The status line until the first event. */
  startMessage: string;
  /** The status line for a moment after the end. */
  doneMessage: string;
  /** Makes the record ready for a run, and answers what the request needs to go on where an earlier one ended. */
  begin(item: BatchItem, request: DetectOnlyRequest): Partial<DetectOnlyRequest>;
  takeProgress(item: BatchItem, event: DesensitizationProgressEvent): PIIMatch[] | null;
  takePage(item: BatchItem, event: PageProcessedEvent): PIIMatch[] | null;
  /** Answers the final findings. Throws when the result is of no use to the review. */
  takeResult(item: BatchItem, result: DetectOnlyResult, request: DetectOnlyRequest): PIIMatch[];
  /** After a run has failed: true when what it brought can be reviewed, and the rest be read later. */
  keepsPartialResult(item: BatchItem): boolean;
  /** After a run that brought nothing but the sight of the pages: how they stand. null: there is none to mask by hand. */
  unread(item: BatchItem): PageReading | null;
}

/** A text is read in one go: a run that has failed leaves nothing to go on from. */
export const IN_ONE_GO: Pick<DetectionReader, 'begin' | 'keepsPartialResult' | 'unread'> = {
  begin: () => ({}),
  keepsPartialResult: () => false,
  unread: () => null,
};

const MARK_CHECKS: Readonly<Record<string, VisualType>> = {
  visual_seal: 'seal',
  signature: 'signature',
  visual_face: 'face',
  visual_qr_code: 'qr',
};

/** None of them has looked at any page when a run begins, and it may end half-way. */
export const marksToCheck = (enabledRules: readonly string[]): VisualType[] =>
  Object.entries(MARK_CHECKS).flatMap(([rule, type]) => (enabledRules.includes(rule) ? type : []));

export function keepResultText(
  item: BatchItem,
  { originalText, canonicalDocument, matches }: DetectOnlyResult,
): PIIMatch[] {
  item.documentText = originalText ?? '';
  item.canonicalDocument = canonicalDocument ?? null;
  return matches;
}
