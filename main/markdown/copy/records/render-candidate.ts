// What every renderer of a Markdown copy takes and gives.

import type { MarkdownExportRequest, MarkdownRendererKind, MarkdownSourceKind } from './export-request.ts';
import type { StructureBlockKind } from './structure-layout.ts';

export interface MarkdownPageSpan {
  pageNumber: number;
  start: number;
  end: number;
  /** The page goes on with a paragraph of the one before. */
  continuation?: boolean;
}

export interface RenderedBlock {
  blockId: string;
  kind: StructureBlockKind;
  pageNumber: number;
  unitIds: string[];
  start: number;
  end: number;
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

export interface MarkdownRenderer {
  readonly kind: MarkdownRendererKind;
  canRender(request: MarkdownExportRequest): boolean;
  render(
    request: MarkdownExportRequest,
    literalBlockIds?: ReadonlySet<string>,
  ): Promise<MarkdownRenderCandidate> | MarkdownRenderCandidate;
}
