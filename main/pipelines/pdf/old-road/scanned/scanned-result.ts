// The pages of a scanned PDF as one document.
import { fromPdfOcrPages } from '#main/canonical/sidecar/from-pdf-ocr.ts';
import {
  dropAddressMatchesWithIdFieldKeywords,
  finalizeOutputMatches,
  trimPhoneMatchesToNumber,
} from '#main/engine/finishing/match-finalisation.ts';
import { withMasks } from '#main/engine/finishing/match-masks.ts';
import { applyDesensitization } from '#main/engine/finishing/text-masking.ts';
import { emptyScores } from '#main/engine/routing/document-type-router.ts';
import { buildMaterialRoute } from '#main/engine/routing/material-route.ts';
import { translateDocumentEntityReplacesSpans } from '#main/entities/document-occurrences.ts';
import { Pseudonymizer } from '#main/office/pseudonyms/pseudonymizer.ts';
import type { PdfResult } from '#main/pipelines/document-results.ts';
import { dedupTextMatchesInsideSignature } from '#main/pipelines/pictures/visual-marks.ts';
import { persistCanonicalDocumentSidecar } from '#main/pipelines/sidecar-debug.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { withoutSpace } from '#shared/without-space.ts';
import { mergeAdjacentOrgFragments } from './org-fragments.ts';
import { splitAll } from './page-loop.ts';
import type { ScannedPage, ScannedRun } from './scanned-run.ts';

const PAGE_BREAK = '\n\n';

export async function describeDocument(
  run: ScannedRun,
  pages: readonly ScannedPage[],
  fileType: 'mixed' | 'scanned_pdf',
): Promise<Partial<PdfResult> & Pick<PdfResult, 'matches'>> {
  const { fileName, options, learned } = run;
  const originalText = pages.map(({ text }) => text).join(PAGE_BREAK);
  const maskedTexts = pages.map(({ text, matches }) => applyDesensitization(text, withMasks(matches, text)));
  const similarities = pages.flatMap((page, at) =>
    page.matches.length > 0 ? similarity(page.text, maskedTexts[at]) : [],
  );
  const records = pages.flatMap(({ record }) => record ?? []);
  const canonicalDocument =
    records.length > 0 ? fromPdfOcrPages({ fileName, fileType, pages: records }) : undefined;
  const { type, confidence } = learned.selection?.detection ?? { type: 'other' as const, confidence: 0 };
  const marks = pages.flatMap(({ visualMatches }) => visualMatches);
  const inText = mergeAdjacentOrgFragments(splitAll(matchesInDocument(pages), originalText), originalText);
  const all = [...(options.enablePseudonymization ? new Pseudonymizer().apply(inText) : inText), ...marks];
  return {
    matches: finalizeOutputMatches(
      dedupTextMatchesInsideSignature(trimPhoneMatchesToNumber(dropAddressMatchesWithIdFieldKeywords(all))),
    ),
    originalText: originalText || undefined,
    desensitizedText: maskedTexts.join(PAGE_BREAK).trim() || undefined,
    pages_total: pages.length,
    pages_processed: pages.length,
    signature_seal_count: marks.length,
    ...(similarities.length > 0 && {
      ocr_similarity: similarities.reduce((a, b) => a + b) / similarities.length,
    }),
    pdfOcrOutcome: {
      targetPageNumbers: run.targetPages,
      completedPageNumbers: records.map(({ pageNumber }) => pageNumber),
      failures: pages.flatMap(({ pageNumber, record }) =>
        record ? [] : { pageNumber, reason: 'recognition' as const },
      ),
    },
    canonicalDocument,
    canonicalDocumentDebug: await persistCanonicalDocumentSidecar(canonicalDocument, run.bufferHash),
    route: buildMaterialRoute(
      { type, confidence, scores: emptyScores({ [type]: 1 }) },
      { fileName, overrideDocType: options.overrideDocType, hint: learned.routeHint },
    ),
  };
}

function matchesInDocument(pages: readonly ScannedPage[]): PIIMatch[] {
  let next = 0;
  return pages.flatMap(({ text, matches }) => {
    const offset = next;
    next += text.length + PAGE_BREAK.length;
    return matches.map((match) => ({
      ...translateDocumentEntityReplacesSpans(match, offset),
      position: { start: match.position.start + offset, end: match.position.end + offset },
    }));
  });
}

/** The share of distinct characters that both texts have. */
function similarity(first: string, second: string): number {
  const [a, b] = [first, second].map((text) => new Set(withoutSpace(text)));
  const all = new Set([...a, ...b]).size;
  return all === 0 ? 1 : (a.size + b.size - all) / all;
}
