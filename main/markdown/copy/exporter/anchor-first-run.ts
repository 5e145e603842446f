// One anchor-first export: what it shares between its stages, and how a masked document becomes candidates.

import { setImmediate as nextTurn } from 'node:timers/promises';
import { throwIfAborted } from '#shared/abort-error.ts';
import { evaluateMarkdownSafety } from '../checks/safety-gate.ts';
import { scoreMarkdownStructure } from '../checks/structure-score.ts';
import type {
  MarkdownExportDiagnostics,
  MarkdownExportRequest,
  MarkdownSafetyGateStats,
} from '../records/export-request.ts';
import {
  isConverted,
  type MarkdownRenderCandidate,
  type MarkdownRenderer,
} from '../records/render-candidate.ts';
import type { CanonicalSanitization } from '../records/sanitization.ts';
import type { CanonicalMarkdownRenderer } from '../renderers/canonical/canonical-renderer.ts';
import type { SafeFlatMarkdownRenderer } from '../renderers/safe-flat/safe-flat-renderer.ts';
import { describeCandidate } from './diagnostics.ts';
import { suspectBlockIds } from './literal-blocks.ts';
import { type MaskedDocument, maskDocument, renderRequestFor } from './masked-document.ts';
import {
  type Evaluation,
  expectedNonBlankPagesFor,
  type PassedCandidate,
  recordGateEvaluation,
  type Trials,
} from './trials.ts';

export interface AnchorFirstRenderers {
  canonicalV2: CanonicalMarkdownRenderer;
  safeFlat: SafeFlatMarkdownRenderer;
  /** For the masked copy of a Word file. */
  additional: readonly MarkdownRenderer[];
}

export interface AnchoredCandidate extends PassedCandidate {
  sanitization: CanonicalSanitization;
}

export interface AnchorFirstRun {
  request: MarkdownExportRequest;
  renderers: AnchorFirstRenderers;
  stats: MarkdownSafetyGateStats;
  trials: Trials<AnchoredCandidate>;
  /** The document with the masks as they were reviewed. */
  first: MaskedDocument;
  tried: Set<MaskedDocument>;
  diagnostics: MarkdownExportDiagnostics;
  /** The places of the reviewed texts in the list of the first masking. */
  operationIndexes: ReadonlyMap<string, number>;
  /** The best of what was rejected. */
  draft?: Evaluation;
  forced: ForcedOriginals;
}

/** Texts that came back in a rejected candidate: masked wherever they stand, and at last by a mask of their own. */
interface ForcedOriginals {
  scrub: Set<string>;
  block: Set<string>;
}

export function maskConservatively(
  request: MarkdownExportRequest,
  { scrub, block }: ForcedOriginals,
): MaskedDocument {
  return maskDocument(request, {
    conservative: true,
    forceScrubOriginals: [...scrub],
    forceBlockOriginals: [...block],
  });
}

export async function throwIfCancelled({ request }: AnchorFirstRun): Promise<void> {
  // The word of a cancellation comes in between two turns.
  await nextTurn();
  throwIfAborted(request.signal);
}

export async function tryAnchoredRenderers(
  run: AnchorFirstRun,
  masked: MaskedDocument,
  orderBase: number,
): Promise<void> {
  const { trials, tried } = run;
  const { sanitization } = masked;
  if (!sanitization.complete || tried.has(masked)) return;
  tried.add(masked);
  const { request, renderers } = anchoredRenderersFor(run, masked);
  for (const [position, renderer] of renderers.entries()) {
    await throwIfCancelled(run);
    try {
      const candidate = await renderer.render(request);
      const evaluation =
        renderer === run.renderers.canonicalV2
          ? await withLiteralRetry(run, masked, request, evaluate(run, masked, candidate))
          : evaluate(run, masked, candidate);
      trials.judge({ ...evaluation, order: orderBase + position, sanitization });
      // Nothing would be preferred to it.
      if (isConverted(candidate) && evaluation.safety.passed) return;
    } catch (error) {
      throwIfAborted(run.request.signal);
      trials.failWith(renderer.kind, error);
    }
  }
}

function anchoredRenderersFor(
  run: AnchorFirstRun,
  masked: MaskedDocument,
): { request: MarkdownExportRequest; renderers: MarkdownRenderer[] } {
  const { canonicalV2, additional } = run.renderers;
  // Other masks than the first don't change the Word file, which was tried with those.
  const sourceBuffer = masked === run.first ? safeSourceOf(run) : undefined;
  const isForWord = sourceBuffer !== undefined && !run.request.sourcePageLabels?.length;
  const request = { ...renderRequestFor(run.request, masked), sourceBuffer };
  const renderers = isForWord ? [...additional, canonicalV2] : [canonicalV2];
  return { request, renderers: renderers.filter((renderer) => renderer.canRender(request)) };
}

/** A Word file that holds no reviewed text. */
function safeSourceOf({ request, first }: AnchorFirstRun): Uint8Array | undefined {
  if (request.sourceKind !== 'docx') return undefined;
  const isClean = first.sanitization.operations.length === 0;
  return request.sanitizedSourceBuffer ?? (isClean ? request.sourceBuffer : undefined);
}

/** Blocks in which something got lost or came back are written once more, as plain characters. */
async function withLiteralRetry(
  run: AnchorFirstRun,
  masked: MaskedDocument,
  request: MarkdownExportRequest,
  first: Evaluation,
): Promise<Evaluation> {
  if (first.safety.passed || !first.candidate.blocks) return first;
  const blockIds = suspectBlockIds(first, masked.sanitization);
  if (blockIds.size === 0) return first;
  run.trials.fail('canonical-v2', first.safety.errors);
  await throwIfCancelled(run);
  return evaluate(run, masked, await run.renderers.canonicalV2.render(request, blockIds));
}

export function evaluate(
  run: AnchorFirstRun,
  masked: MaskedDocument,
  rendered: MarkdownRenderCandidate,
  warning = 'anchor-over-redacted',
): Evaluation {
  const { overRedactedOperationCount } = masked.sanitization.ledger;
  const warnings =
    overRedactedOperationCount > 0
      ? [...rendered.warnings, `${warning}:${overRedactedOperationCount}`]
      : rendered.warnings;
  const evaluation = evaluateAnchoredCandidate(run.request, masked, { ...rendered, warnings });
  recordGateEvaluation(run.stats, evaluation.safety);
  run.diagnostics.candidates.push(describeCandidate(evaluation, masked.sanitization, run.operationIndexes));
  run.draft = betterDraft(run.draft, evaluation);
  return evaluation;
}

function evaluateAnchoredCandidate(
  request: MarkdownExportRequest,
  { sanitization, layout }: MaskedDocument,
  candidate: MarkdownRenderCandidate,
): Evaluation {
  const { document, replaced, ledger, operations, sourceText, sourceTexts } = sanitization;
  const otherMasks = isConverted(candidate) ? replaced : undefined;
  const structure = scoreMarkdownStructure(candidate, document, layout, otherMasks);
  const safety = evaluateMarkdownSafety({
    candidate,
    sanitization: ledger,
    operations,
    expectedNonBlankPages: expectedNonBlankPagesFor(request, document),
    sourceText,
    sourceAsTold: () => sourceAsTold(sourceTexts, layout, candidate),
    contentCoverage: structure.unitCoverage,
    minimumContentCoverage: document.units.length > 0 ? 1 : undefined,
    requirePageSpans: request.sourceKind !== 'docx',
    exemptedOriginals: request.exemptedOriginals,
  });
  return { candidate, structure, safety };
}

/** Without the margins of the pages, and cell by cell: so the lines of a text meet that others part in the source. */
function sourceAsTold(
  sourceTexts: ReadonlyMap<string, string>,
  layout: MaskedDocument['layout'],
  { omittedPageNumberUnitIds }: MarkdownRenderCandidate,
): string {
  const omitted = new Set(omittedPageNumberUnitIds);
  return layout
    .flatMap(({ unitIds, table }) => table?.cells.flatMap((cell) => cell.unitIds) ?? unitIds)
    .map((unitId) => (omitted.has(unitId) ? '' : sourceTexts.get(unitId)))
    .join('\n');
}

function betterDraft(draft: Evaluation | undefined, evaluation: Evaluation): Evaluation | undefined {
  if (!evaluation.candidate.markdown.trim()) return draft;
  if (!draft) return evaluation;
  const { unitCoverage, score } = evaluation.structure;
  const isBetter =
    unitCoverage > draft.structure.unitCoverage ||
    (unitCoverage === draft.structure.unitCoverage && score > draft.structure.score);
  return isBetter ? evaluation : draft;
}
