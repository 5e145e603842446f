// Masks the document first and renders the masked one, so that no renderer ever sees a reviewed text. A candidate that
// the gate rejects leads to more cautious masks, and in the end to pages of plain text.

import { throwIfAborted } from '#shared/abort-error.ts';
import type {
  MarkdownExportRequest,
  MarkdownSafetyGateStats,
  MarkdownSanitizationSummary,
} from '../records/export-request.ts';
import { isConverted } from '../records/render-candidate.ts';
import type { CanonicalSanitization } from '../records/sanitization.ts';
import { markdownFailureReport, markdownSuccessReport } from '../reports.ts';
import {
  type AnchoredCandidate,
  type AnchorFirstRenderers,
  type AnchorFirstRun,
  maskConservatively,
  tryAnchoredRenderers,
} from './anchor-first-run.ts';
import { operationIndexesOf, startDiagnostics } from './diagnostics.ts';
import { chooseFlatBasis, exportFlatPages } from './flat-pages.ts';
import { assessMarkdownFormat } from './format-status.ts';
import {
  incompleteSanitizationErrors,
  type MaskedDocument,
  residualOriginals,
  summarizeSanitization,
  unresolvedOperationIds,
} from './masked-document.ts';
import { type RouteResult, sourceHasText, Trials } from './trials.ts';

/**
 * One pass with nothing forced, one with scrubbed texts, one with blocked texts added.
 */
const CONSERVATIVE_PASSES = 3;

export async function exportAnchorFirst(
  request: MarkdownExportRequest,
  first: MaskedDocument,
  renderers: AnchorFirstRenderers,
  stats: MarkdownSafetyGateStats,
): Promise<RouteResult> {
  request.onStage?.('render');
  const run = startRun(request, renderers, stats, first);
  // Incomplete masks are never rendered here; their errors are noted as a failure of the canonical
  // renderer instead, so that the final report can name them.
  if (first.sanitization.complete) await tryAnchoredRenderers(run, first, 0);
  else run.trials.fail('canonical-v2', incompleteSanitizationErrors(first.sanitization));

  // The masks that come back also serve the choice of a basis for the flat pages, even if no
  // candidate made from them passed.
  const conservative = allowsConservativeMasks(run) ? await tryConservativeMasks(run) : undefined;
  const best = run.trials.best();
  if (best) return successResult(run, best, 'anchor-first');

  const { passed, sanitization } = await exportFlatPages(run, chooseFlatBasis(run, conservative));
  if (passed) return successResult(run, passed, 'safe-flat');
  // Nothing had passed before the flat pages, so a candidate found here was added to the trials
  // while they were being made.
  const late = run.trials.best();
  return late ? successResult(run, late, 'anchor-first') : failureResult(run, sanitization);
}

/**
 * The run is one shared object: trials, tried and the forced sets start empty and are filled in
 * place by the steps that follow, so a copy of it would lose what they learn.
 */
function startRun(
  request: MarkdownExportRequest,
  renderers: AnchorFirstRenderers,
  stats: MarkdownSafetyGateStats,
  first: MaskedDocument,
): AnchorFirstRun {
  const operationIndexes = operationIndexesOf(first.sanitization);
  return {
    request,
    renderers,
    stats,
    trials: new Trials(),
    first,
    tried: new Set(),
    diagnostics: startDiagnostics(first.sanitization, operationIndexes),
    operationIndexes,
    forced: { scrub: new Set(), block: new Set() },
  };
}

function allowsConservativeMasks({ request, trials, first }: AnchorFirstRun): boolean {
  // A failure of some other renderer alone is no reason for wider masks. Besides that, the source
  // must be a PDF, the request must allow masks that cover more than was reviewed, and nothing may
  // have passed yet.
  const hasFailed = trials.failures.some(({ renderer }) => renderer === 'canonical-v2');
  return (
    request.sourceKind.endsWith('-pdf') &&
    request.allowExpandedRedaction &&
    trials.passed.length === 0 &&
    (!first.sanitization.complete || hasFailed)
  );
}

/** Answers the last masks that were tried. */
async function tryConservativeMasks(run: AnchorFirstRun): Promise<MaskedDocument | undefined> {
  const { request, trials, forced } = run;
  let last: MaskedDocument | undefined;
  try {
    for (let pass = 0; pass < CONSERVATIVE_PASSES; pass += 1) {
      const masked = maskConservatively(request, forced);
      // Left before "last" is set, so the answer is the last complete masks, or undefined if the
      // first pass already fails to complete.
      if (!masked.sanitization.complete) break;
      last = masked;
      // The trials still hold failures of earlier rounds; this count cuts them off, so that only
      // texts that came back in this pass are forced in the next.
      const failureCount = trials.failures.length;
      await tryAnchoredRenderers(run, masked, pass + 1);
      if (trials.passed.length > 0 || pass + 1 === CONSERVATIVE_PASSES) break;
      const errors = trials.failures.slice(failureCount).flatMap((failure) => failure.errors);
      const cameBack = residualOriginals(masked.sanitization, errors);
      // With no text to add, the next pass would start from the same forced sets and make the same
      // masks.
      if (cameBack.length === 0) break;
      // The answer grows stricter: what comes back in pass 0 is scrubbed in pass 1, and what comes
      // back then is blocked in pass 2. Nothing is collected from pass 2, which has left the loop
      // by now.
      const set = pass === 0 ? forced.scrub : forced.block;
      for (const original of cameBack) set.add(original);
    }
  } catch (error) {
    // A cancelled export must end here. Any other error becomes a failure in the trials, so the
    // flat pages still get their turn.
    throwIfAborted(request.signal);
    trials.failWith('canonical-v2', error);
  }
  return last;
}

function successResult(
  { request, trials, diagnostics }: AnchorFirstRun,
  { candidate, structure, safety, sanitization }: AnchoredCandidate,
  mode: MarkdownSanitizationSummary['mode'],
): RouteResult {
  const { sourceContracts } = sanitization.document.extractionMeta;
  // The text of a Word file alone has lost its tables, and nothing then misses them.
  const isFormKnown =
    request.sourceKind !== 'docx' || isConverted(candidate) || !!request.sourcePageLabels?.length;
  return {
    success: true,
    renderer: candidate.renderer,
    markdown: candidate.markdown,
    candidate,
    // A document made from the bare text knows nothing of its pages.
    pageSpans: sourceContracts.includes('markdown-export-fallback') ? [] : candidate.pageSpans,
    safety,
    candidateFailures: trials.failures,
    conversionDurationMs: candidate.durationMs,
    peakMemoryBytes: candidate.peakMemoryBytes,
    sanitization: summarizeSanitization(sanitization, mode),
    diagnostics,
    report: markdownSuccessReport(assessMarkdownFormat(candidate, structure, isFormKnown)),
  };
}

function failureResult(run: AnchorFirstRun, sanitization: CanonicalSanitization): RouteResult {
  const { request, trials, diagnostics, draft } = run;
  // Only the errors of the last failure count as terminal; with no failures at all the list is
  // empty.
  const terminalErrors = trials.failures.at(-1)?.errors ?? [];
  const report = markdownFailureReport(trials.failures, {
    sourceHasText: sourceHasText(request),
    terminalErrors,
  });
  const unresolved = unresolvedOperationIds(sanitization);
  // An error without an operation id turns into an empty list, which flatMap drops.
  const named = terminalErrors.flatMap(({ operationId }) => operationId ?? []);
  // The texts to review are the unresolved ones and those named by the last errors, each once: a,
  // b and b, c give a, b, c. A draft and its distinct error codes are added only when the run has
  // kept one.
  return {
    success: false,
    error: report.message,
    candidateFailures: trials.failures,
    sanitization: summarizeSanitization(sanitization, 'safe-flat'),
    unresolvedOperationIds: unresolved,
    reviewOperationIds: [...new Set([...unresolved, ...named])],
    ...(draft && {
      draftMarkdown: draft.candidate.markdown,
      draftIssueCodes: [...new Set(draft.safety.errors.map(({ code }) => code))],
    }),
    diagnostics,
    report,
  };
}
