/*
 * Wraps renderLegacyLayout as a renderer, adding page numbers and the time taken to its Markdown
 * and page spans.
 */
import { documentPageNumbers } from '../layout/page-metrics.ts';
import type { MarkdownExportRequest } from '../records/export-request.ts';
import type { MarkdownRenderCandidate, MarkdownRenderer } from '../records/render-candidate.ts';
import { renderLegacyLayout } from './layout.ts';

/** The earlier way, which knows lines and gaps but no kinds of blocks. */
export class LegacyMarkdownRenderer implements MarkdownRenderer {
  readonly kind = 'legacy';

  /**
   * Accepts any request, so a list that ends with this renderer has at least one to try.
   */
  canRender(_request: MarkdownExportRequest): boolean {
    return true;
  }

  render({ canonicalDocument, originalText, sourceKind }: MarkdownExportRequest): MarkdownRenderCandidate {
    const startedAt = performance.now();
    const layout = renderLegacyLayout(canonicalDocument, originalText);
    // Taken from the document, not from the layout, which leaves out blank pages. With no numbers,
    // page 1 stands in, as in the plain-text layout.
    const pageNumbers = documentPageNumbers(canonicalDocument);
    return {
      renderer: this.kind,
      sourceKind,
      ...layout,
      pageNumbers: pageNumbers.length > 0 ? pageNumbers : [1],
      warnings: [],
      durationMs: performance.now() - startedAt,
    };
  }
}
