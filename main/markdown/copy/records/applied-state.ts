// What became of the reviewed texts where the masks are put into finished Markdown.
import type { TextSpan } from '#shared/entities/pii-match.ts';
import type { ReviewedOperation } from '../review/reviewed-operations.ts';

export interface AppliedMarkdownEdit extends TextSpan {
  /** The first of those that it serves. */
  operationId: string;
  operationIds: string[];
  replacement: string;
}

export interface OperationIssue {
  operationId: string;
  original: string;
  reason: string;
  candidateCount?: number;
}

export interface ReviewedStateResult {
  markdown: string;
  operations: readonly ReviewedOperation[];
  applied: AppliedMarkdownEdit[];
  missing: OperationIssue[];
  ambiguous: OperationIssue[];
  /** Two texts that stood apart in the source would fall on one place. */
  conflicts: OperationIssue[];
}
