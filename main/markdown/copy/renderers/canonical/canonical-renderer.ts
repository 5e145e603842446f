/*
 * Turns the canonical document of an export request into a Markdown candidate. The check accepts a
 * request only if its document has at least one unit; rendering then passes the document, the
 * texts of the matches and the layout options to renderCanonicalMarkdown and spreads its result
 * into the candidate. Nothing is kept between calls, and the duration covers the whole rendering.
 */
import type { MarkdownExportRequest } from '#main/markdown/copy/records/export-request.ts';
import type {
  MarkdownRenderCandidate,
  MarkdownRenderer,
} from '#main/markdown/copy/records/render-candidate.ts';
import { trimmedTextOf } from '#shared/unknown-values.ts';
import { renderCanonicalMarkdown } from './canonical-markdown.ts';

/** Follows the structure of the pages: headings, fields, lists, paragraphs and tables. */
export class CanonicalMarkdownRenderer implements MarkdownRenderer {
  readonly kind = 'canonical-v2';

  canRender({ canonicalDocument }: MarkdownExportRequest): boolean {
    return canonicalDocument !== undefined && canonicalDocument.units.length > 0;
  }

  render(request: MarkdownExportRequest, literalBlockIds?: ReadonlySet<string>): MarkdownRenderCandidate {
    const startedAt = performance.now();
    const { canonicalDocument, structureLayout, preserveSourcePages, sourceKind, matches } = request;
    if (!canonicalDocument) throw new Error('没有可排版的文档内容，请重新识别该文件后再导出。');
    // The first of the three texts that isn't blank counts, so a match with only blank ones yields
    // an empty string, which the filter below drops.
    const reviewedTexts = matches.map(
      ({ meta, original, text }) =>
        trimmedTextOf(meta?.restoreOriginal) || trimmedTextOf(original) || trimmedTextOf(text),
    );
    return {
      renderer: this.kind,
      sourceKind,
      ...renderCanonicalMarkdown(
        canonicalDocument,
        reviewedTexts.filter((text) => text !== ''),
        { layout: structureLayout, literalBlockIds, preserveSourcePages },
      ),
      durationMs: performance.now() - startedAt,
    };
  }
}
