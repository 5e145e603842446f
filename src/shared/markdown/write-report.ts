export interface MarkdownWriteIssue {
  code: string;
  message: string;
  operationId?: string;
}

export type MarkdownRemovedPart = 'image' | 'html' | 'address';

export interface MarkdownSourceWriteReport {
  passed: boolean;
  operationCount: number;
  appliedOperationCount: number;
  outputSha256: string;
  deterministicSha256: string[];
  issues: MarkdownWriteIssue[];
  format: 'preserved' | 'plain-text';
  /** Paragraphs, tables and pieces of code that lost their own format. */
  plainBlockCount?: number;
  removedAssetCount: number;
  /** What the output has no longer, and what no restore brings back. */
  removedParts?: MarkdownRemovedPart[];
}
