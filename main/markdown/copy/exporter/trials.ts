// What one export has tried so far: the candidates that passed the gate, what was wrong with the others, and the best
// of those as a draft.

import { canonicalUnitPageNumber } from '#main/canonical/sidecar/canonical-pages.ts';
import { codeOf, messageOf } from '#shared/errors.ts';
import type { CanonicalDocumentSidecar } from '#shared/pdf/canonical-sidecar.ts';
import type { MarkdownStructureScore } from '../checks/structure-score.ts';
import type {
  MarkdownCandidateFailure,
  MarkdownExportRequest,
  MarkdownExportResult,
  MarkdownGateError,
  MarkdownRendererKind,
  MarkdownSafetyGateStats,
  MarkdownSafetyResult,
} from '../records/export-request.ts';
import {
  isConverted,
  type MarkdownPageSpan,
  type MarkdownRenderCandidate,
} from '../records/render-candidate.ts';

/** A route's result, with what the finishing needs and nobody else. */
export interface RouteResult extends Omit<MarkdownExportResult, 'durationMs'> {
  pageSpans?: MarkdownPageSpan[];
  /** Whose Markdown it has. It has been read already. */
  candidate?: MarkdownRenderCandidate;
}

export interface Evaluation {
  candidate: MarkdownRenderCandidate;
  structure: MarkdownStructureScore;
  safety: MarkdownSafetyResult;
}

/** Of several with the same structure, the one with the lower order wins. */
export interface PassedCandidate extends Evaluation {
  order: number;
}

export class Trials<Passed extends PassedCandidate = PassedCandidate> {
  readonly failures: MarkdownCandidateFailure[] = [];
  readonly passed: Passed[] = [];

  fail(renderer: MarkdownRendererKind, errors: MarkdownGateError[], reason?: string): void {
    this.failures.push({ renderer, errors, ...(reason !== undefined && { reason }) });
  }

  failWith(renderer: MarkdownRendererKind, error: unknown): void {
    this.fail(renderer, [], codeOf(error) ?? messageOf(error));
  }

  /** Into the pool, or among the failures. */
  judge(candidate: Passed): void {
    const { passed, errors } = candidate.safety;
    if (passed) this.passed.push(candidate);
    else this.fail(candidate.candidate.renderer, errors);
  }

  /**
   * A converted Word file before all others, whatever the score: that counts what the units of the document show, which
   * for a Word file are loose paragraphs, and so likes best the candidate that writes its tables as such.
   */
  best(): Passed | undefined {
    const [best] = [...this.passed].sort(
      (a, b) =>
        Number(isConverted(b.candidate)) - Number(isConverted(a.candidate)) ||
        b.structure.score - a.structure.score ||
        a.order - b.order,
    );
    return best;
  }
}

export function recordGateEvaluation(
  stats: MarkdownSafetyGateStats,
  { passed, errors }: MarkdownSafetyResult,
): void {
  stats.evaluations += 1;
  if (passed) return;
  stats.blocked += 1;
  for (const { code } of errors) stats.blockedByCode[code] = (stats.blockedByCode[code] ?? 0) + 1;
}

/** A Word file's pages are known to nobody but the word processor. */
export function expectedNonBlankPagesFor(
  { sourceKind }: MarkdownExportRequest,
  document: CanonicalDocumentSidecar,
): number[] {
  if (sourceKind === 'docx') return [];
  const pages = document.units.flatMap((unit) => (unit.text.trim() ? canonicalUnitPageNumber(unit) : []));
  return [...new Set(pages)].sort((a, b) => a - b);
}

export function sourceHasText({ originalText, canonicalDocument }: MarkdownExportRequest): boolean {
  const texts = [originalText, ...(canonicalDocument?.units ?? []).map(({ text }) => text)];
  return texts.some((text) => text.trim() !== '');
}
