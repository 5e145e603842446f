// The way of a picture under MORVEK_MARKDOWN_LEGACY_ROUTER=1: its text is rendered as it was reviewed, and masked in the
// Markdown. The masks have to be placed in a text that no longer is the reviewed one.

import { setImmediate as nextTurn } from 'node:timers/promises';
import { throwIfAborted } from '#shared/abort-error.ts';
import type { CanonicalDocumentSidecar } from '#shared/pdf/canonical-sidecar.ts';
import { evaluateMarkdownSafety } from '../checks/safety-gate.ts';
import { scoreMarkdownStructure } from '../checks/structure-score.ts';
import { assessMarkdownFormat } from '../exporter/format-status.ts';
import { readLayout } from '../exporter/masked-document.ts';
import {
  expectedNonBlankPagesFor,
  type PassedCandidate,
  type RouteResult,
  recordGateEvaluation,
  sourceHasText,
  Trials,
} from '../exporter/trials.ts';
import type { MarkdownExportRequest, MarkdownSafetyGateStats } from '../records/export-request.ts';
import type { MarkdownRenderCandidate, MarkdownRenderer } from '../records/render-candidate.ts';
import { markdownFailureReport, markdownSuccessReport } from '../reports.ts';
import { buildReviewedOperations, type ReviewedOperation } from '../review/reviewed-operations.ts';
import { applyReviewedState } from './applied-state.ts';
import { LegacyMarkdownRenderer } from './renderer.ts';

/** The gate wants to see the same text each time. */
const RUNS = 3;

/**
 * The masked text. The Markdown inside candidate is still unmasked.
 */
interface AppliedCandidate extends PassedCandidate {
  markdown: string;
}

/** A picture with the lines that were read from it. */
type PictureRequest = MarkdownExportRequest & { canonicalDocument: CanonicalDocumentSidecar };

/**
 * Tries every renderer that accepts the request, with the legacy one last, and doesn't stop at the
 * first that passes. A renderer that throws is noted as a failure and the next has its turn.
 * resultOf then picks from what the trials hold.
 */
export async function exportWithLegacyRouter(
  request: PictureRequest,
  renderers: readonly MarkdownRenderer[],
  stats: MarkdownSafetyGateStats,
): Promise<RouteResult> {
  const trials = new Trials<AppliedCandidate>();
  // Built once, so that all candidates are masked by the same operations.
  const operations = buildReviewedOperations(request.matches, request.originalText);
  for (const [order, renderer] of [...renderers, new LegacyMarkdownRenderer()].entries()) {
    // Gives the event loop a turn before each renderer. Without it an abort might not arrive
    // between two renderers that work synchronously.
    await nextTurn();
    throwIfAborted(request.signal);
    if (!renderer.canRender(request)) continue;
    try {
      const candidate = await renderer.render(request);
      const evaluated = evaluateAppliedCandidate(request, operations, candidate);
      recordGateEvaluation(stats, evaluated.safety);
      trials.judge({ ...evaluated, order });
    } catch (error) {
      // An abort during rendering ends up here as well. It has to leave the function and not be
      // recorded as a failure of the renderer.
      throwIfAborted(request.signal);
      trials.failWith(renderer.kind, error);
    }
  }
  return resultOf(request, trials);
}

/**
 * Masks the candidate and has it judged. Structure is scored on the unmasked candidate against the
 * canonical document, and its unitCoverage goes on to the gate, so the score must come first.
 */
function evaluateAppliedCandidate(
  request: PictureRequest,
  operations: ReviewedOperation[],
  candidate: MarkdownRenderCandidate,
): Omit<AppliedCandidate, 'order'> {
  const { canonicalDocument, originalText, approvedConflicts, exemptedOriginals } = request;
  const { markdown, pageSpans } = candidate;
  // The same inputs are applied RUNS times and the gate gets all the results. The first supplies
  // the Markdown that is returned.
  const appliedResults = Array.from({ length: RUNS }, () =>
    applyReviewedState(markdown, operations, originalText, pageSpans, approvedConflicts),
  );
  const structure = scoreMarkdownStructure(candidate, canonicalDocument, readLayout(canonicalDocument));
  // Where the document has units, the gate is given a minimum coverage of 1, that is, all of them.
  // Without units there is nothing to cover and no minimum is set.
  const safety = evaluateMarkdownSafety({
    candidate,
    appliedResults,
    expectedNonBlankPages: expectedNonBlankPagesFor(request, canonicalDocument),
    sourceText: originalText,
    contentCoverage: structure.unitCoverage,
    minimumContentCoverage: canonicalDocument.units.length > 0 ? 1 : undefined,
    requirePageSpans: true,
    exemptedOriginals,
  });
  return { candidate, structure, safety, markdown: appliedResults[0].markdown };
}

/**
 * Failures of other renderers are returned with a success too. Without a best candidate, the
 * report also takes into account whether the source had text at all.
 */
function resultOf(request: MarkdownExportRequest, trials: Trials<AppliedCandidate>): RouteResult {
  const { failures: candidateFailures } = trials;
  const best = trials.best();
  if (!best) {
    const report = markdownFailureReport(candidateFailures, { sourceHasText: sourceHasText(request) });
    return { success: false, error: report.message, candidateFailures, report };
  }
  const { candidate, structure, safety, markdown } = best;
  return {
    success: true,
    renderer: candidate.renderer,
    markdown,
    safety,
    candidateFailures,
    conversionDurationMs: candidate.durationMs,
    peakMemoryBytes: candidate.peakMemoryBytes,
    report: markdownSuccessReport(assessMarkdownFormat(candidate, structure)),
  };
}
