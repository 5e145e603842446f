// What every renderer of a Markdown copy takes and gives.

import type { MarkdownExportRequest, MarkdownRendererKind, MarkdownSourceKind } from './export-request.ts';
import type { StructureLayoutBlock } from './structure-layout.ts';

export interface MarkdownPageSpan {
  pageNumber: number;
  start: number;
  end: number;
  /** The page goes on with a paragraph of the one before. */
  continuation?: 'paragraph';
}

export interface RenderedBlock extends StructureLayoutBlock {
  start: number;
  end: number;
  /** Written literally, without its structure. */
  simplified?: true;
}

export interface MarkdownRenderCandidate {
  renderer: MarkdownRendererKind;
  sourceKind: MarkdownSourceKind;
  markdown: string;
  pageNumbers: number[];
  nonBlankPageNumbers: number[];
  pageSpans: MarkdownPageSpan[];
  /** A word, or a word, a colon and details. */
  warnings: string[];
  durationMs: number;
  peakMemoryBytes?: number;
  blocks?: RenderedBlock[];
  omittedPageNumberUnitIds?: string[];
  listMarkerReserializedUnitIds?: string[];
}

/**
 * Made of the masked Word file itself. Only the file knows all its tables, lists and clause numbers; but other hands put
 * the masks into it, and these may look otherwise.
 */
export const isConverted = ({ renderer }: MarkdownRenderCandidate): boolean => renderer === 'markitdown';

export interface MarkdownRenderer {
  readonly kind: MarkdownRendererKind;
  canRender(request: MarkdownExportRequest): boolean;
  render(
    request: MarkdownExportRequest,
    literalBlockIds?: ReadonlySet<string>,
  ): Promise<MarkdownRenderCandidate> | MarkdownRenderCandidate;
}
