// The last resort: each page as plain text, without any structure that could go wrong.
import { canonicalPageNumbers } from '#main/canonical/sidecar/canonical-pages.ts';
import type { MarkdownExportRequest } from '#main/markdown/copy/records/export-request.ts';
import type {
  MarkdownPageSpan,
  MarkdownRenderCandidate,
  MarkdownRenderer,
} from '#main/markdown/copy/records/render-candidate.ts';
import { codeBlock } from '#main/markdown/markdown-escapes.ts';
import { escapeSafeFlatText } from './flat-text.ts';
import { choosePageTexts, sensitiveOriginalsFor } from './page-text-choice.ts';
import { pageUnitTexts, sourcePageTexts } from './source-page-texts.ts';
import { visualPageTexts } from './visual-page-texts.ts';

interface PageMarkdown {
  pageNumber: number;
  markdown: string;
}

/**
 * Stands between pages in the file and belongs to no span, so the offsets have to step over it.
 */
const GAP = '\n\n';

/**
 * The three methods differ only in how they get the text of a page. `writeCandidate` does the rest
 * for all of them: removing blank pages, ordering, offsets and the fallback for a document without
 * units.
 */
export class SafeFlatMarkdownRenderer implements MarkdownRenderer {
  readonly kind = 'safe-flat';

  canRender({ canonicalDocument, originalText }: MarkdownExportRequest): boolean {
    return Boolean(canonicalDocument?.units.length) || originalText.trim() !== '';
  }

  /** Lines are joined as the layout of their page shows them, where that is safe. */
  render(request: MarkdownExportRequest): MarkdownRenderCandidate {
    return writeCandidate(request, 'safe-flat-compatible-output', (document) =>
      flatPages(document, request, visualPageTexts(document)),
    );
  }

  /** Line by line, as the text was reviewed. For callers outside the application. */
  renderSourceLayout(request: MarkdownExportRequest): MarkdownRenderCandidate {
    // No layout texts are passed, so `visual` is empty on every page and the choice falls on the
    // reviewed text.
    return writeCandidate(request, 'safe-flat-source-layout', (document) => flatPages(document, request));
  }

  /** Unit by unit, each page in a block of code. */
  renderReviewedUnits(request: MarkdownExportRequest): MarkdownRenderCandidate {
    // An empty text stays empty and isn't wrapped, as a fence around nothing would keep a blank
    // page in the file.
    return writeCandidate(request, 'safe-flat-reviewed-units', (document) =>
      [...pageUnitTexts(document)].map(([pageNumber, text]) => ({
        pageNumber,
        markdown: text && codeBlock(text).trimEnd(),
      })),
    );
  }
}

type CanonicalDocument = NonNullable<MarkdownExportRequest['canonicalDocument']>;

/**
 * Gathers for each page its layout text and its reviewed text, lets `choosePageTexts` pick, and
 * escapes only the winner. The choice has to see the plain texts, because escapes would hide
 * originals from the count.
 */
function flatPages(
  document: CanonicalDocument,
  { originalText, matches }: MarkdownExportRequest,
  visualTexts?: ReadonlyMap<number, string>,
): PageMarkdown[] {
  const sourceTexts = sourcePageTexts(document, originalText);
  const unitTexts = pageUnitTexts(document);
  // A page that couldn't be found in the reviewed text falls back to the text of its own units.
  const pages = canonicalPageNumbers(document).map((pageNumber) => ({
    pageNumber,
    visual: visualTexts?.get(pageNumber) ?? '',
    source: sourceTexts.get(pageNumber) ?? unitTexts.get(pageNumber) ?? '',
  }));
  return choosePageTexts(pages, sensitiveOriginalsFor(matches)).map(({ pageNumber, text }) => ({
    pageNumber,
    markdown: escapeSafeFlatText(text).trim(),
  }));
}

function writeCandidate(
  { canonicalDocument, originalText, sourceKind }: MarkdownExportRequest,
  warning: string,
  writePages: (document: CanonicalDocument) => PageMarkdown[],
): MarkdownRenderCandidate {
  const startedAt = performance.now();
  // A document without units is treated like none at all: the original text then becomes page 1.
  const document = canonicalDocument?.units.length ? canonicalDocument : undefined;
  const pages = document
    ? writePages(document)
    : [{ pageNumber: 1, markdown: escapeSafeFlatText(originalText).trim() }];
  // NULs go before the lengths are measured, otherwise the spans would be off. A page of nothing
  // else is dropped with the blank ones.
  const written = pages
    // Readers of Markdown refuse a file with a NUL.
    .map(({ pageNumber, markdown }) => ({ pageNumber, markdown: markdown.replaceAll('\0', '') }))
    .filter(({ markdown }) => markdown !== '')
    .sort((a, b) => a.pageNumber - b.pageNumber);
  const pageSpans: MarkdownPageSpan[] = [];
  // Pages of 4 and 3 characters get the spans 0 to 4 and 6 to 9; the two between are the gap. Ends
  // are exclusive, so `slice(start, end)` gives back the page.
  let start = 0;
  for (const { pageNumber, markdown } of written) {
    const end = start + markdown.length;
    pageSpans.push({ pageNumber, start, end });
    start = end + GAP.length;
  }
  const nonBlankPageNumbers = written.map(({ pageNumber }) => pageNumber);
  // With a document, `pageNumbers` also lists pages that came out blank; `nonBlankPageNumbers` has
  // just those with a span.
  return {
    renderer: 'safe-flat',
    sourceKind,
    markdown: written.map(({ markdown }) => markdown).join(GAP),
    pageNumbers: document ? canonicalPageNumbers(document) : nonBlankPageNumbers,
    nonBlankPageNumbers,
    pageSpans,
    warnings: [document ? warning : 'safe-flat-compatible-output'],
    durationMs: performance.now() - startedAt,
  };
}
