// Makes the Markdown copy of a reviewed document. Nothing leaves that the gate has not passed, and what leaves is read
// once more the way every Markdown file of the application is.

import { MarkdownSourceWriter, type MarkdownWriteResult } from '#main/markdown/markdown-source-writer.ts';
import { environment } from '#platform/environment.ts';
import { throwIfAborted } from '#shared/abort-error.ts';
import { readMarkdown } from '../checks/verification-text.ts';
import { splitUnitsAtColumns } from '../layout/column-units.ts';
import { withReadingPlaces } from '../layout/reading-places.ts';
import { exportWithLegacyRouter } from '../old-road/old-road.ts';
import type {
  MarkdownExportRequest,
  MarkdownExportResult,
  MarkdownSafetyGateStats,
} from '../records/export-request.ts';
import type { MarkdownRenderer } from '../records/render-candidate.ts';
import { CanonicalMarkdownRenderer } from '../renderers/canonical/canonical-renderer.ts';
import { SafeFlatMarkdownRenderer } from '../renderers/safe-flat/safe-flat-renderer.ts';
import { markdownFailureReport, markdownSuccessReport } from '../reports.ts';
import { normalizeReviewedMatchCoordinates } from '../review/match-coordinates.ts';
import { hasLostMore } from '../source-pages/copied-units.ts';
import { projectDocxSourcePages } from '../source-pages/docx-pages.ts';
import { addSourcePageMarkers } from '../source-pages/page-markers.ts';
import { ruledCellsOf } from '../source-pages/ruled-cells.ts';
import { exportAnchorFirst } from './anchor-first-route.ts';
import { type MaskedDocument, maskDocument, readLayout, withoutCroppedLines } from './masked-document.ts';
import type { RouteResult } from './trials.ts';

/**
 * Both exporter routes receive these renderers, and the order of the list is kept when they are
 * handed on.
 */
interface MarkdownExporterOptions {
  /** Tried before our own, on Word files. */
  additionalRenderers?: readonly MarkdownRenderer[];
}

export class MarkdownExporter {
  /**
   * One instance of each renderer serves every export of this object, so calls that overlap share
   * them.
   */
  readonly canonicalV2 = new CanonicalMarkdownRenderer();
  readonly safeFlat = new SafeFlatMarkdownRenderer();
  readonly additionalRenderers: readonly MarkdownRenderer[];

  constructor({ additionalRenderers = [] }: MarkdownExporterOptions = {}) {
    this.additionalRenderers = additionalRenderers;
  }

  /**
   * Wraps the real work with timing and counting. The page spans and the candidate serve only the
   * finishing, so they are taken off the result here and don't reach the caller.
   */
  async export(request: MarkdownExportRequest): Promise<MarkdownExportResult> {
    const startedAt = Date.now();
    // The route that runs changes this object in place, so it is put into the result only after
    // the export has ended. The mode is a starting value that #takeRoute overwrites for the legacy
    // route.
    const stats: MarkdownSafetyGateStats = {
      mode: 'anchor-first',
      evaluations: 0,
      blocked: 0,
      blockedByCode: {},
    };
    const {
      pageSpans: _spans,
      candidate: _candidate,
      ...result
    } = await this.#exportInternal(request, stats);
    return { ...result, durationMs: Date.now() - startedAt, safetyGateStats: stats };
  }

  /**
   * Runs the steps in a fixed order: prepare, choose a route, add page markers, finish. The signal
   * is looked at after each of the two long waits, so an aborted export stops before the next step
   * begins.
   */
  async #exportInternal(given: MarkdownExportRequest, stats: MarkdownSafetyGateStats): Promise<RouteResult> {
    given.onStage?.('anchor');
    const { request, first } = await prepareBesideMasking(given);
    throwIfAborted(request.signal);
    const result = await this.#takeRoute(request, first, stats);
    // A failed route goes back as it is, with neither page markers nor the final writing, because
    // there is no Markdown to treat.
    if (!result.success) return result;
    throwIfAborted(request.signal);
    request.onStage?.('verify');
    // The markers go in first, so that the final writer also reads them and its hashes cover the
    // text with them.
    return finishResult(withPageMarkers(result, request));
  }

  /**
   * Picks the route. The legacy one needs three things at once: the setting, no wish to keep
   * source pages, and a canonical document. If one is lacking, the anchor-first route is taken.
   */
  #takeRoute(
    request: MarkdownExportRequest,
    first: MaskedDocument,
    stats: MarkdownSafetyGateStats,
  ): Promise<RouteResult> {
    const { canonicalV2, safeFlat, additionalRenderers: additional } = this;
    const { canonicalDocument, preserveSourcePages } = request;
    // Blanks around the value are ignored, so " 1 " switches it on, while "true" or an unset
    // variable doesn't.
    const isOldRoadWanted = environment.MORVEK_MARKDOWN_LEGACY_ROUTER?.trim() === '1';
    if (!isOldRoadWanted || preserveSourcePages || !canonicalDocument) {
      return exportAnchorFirst(request, first, { canonicalV2, safeFlat, additional }, stats);
    }
    stats.mode = 'legacy';
    // The copy carries the document that was just checked, so its type no longer allows undefined.
    const picture = { ...request, canonicalDocument };
    // The additional renderers stand before the canonical one here, and neither the flat renderer
    // nor the document masked beforehand is handed over.
    return exportWithLegacyRouter(picture, [...additional, canonicalV2], stats);
  }
}

interface Prepared {
  request: MarkdownExportRequest;
  first: MaskedDocument;
}

/** What the masked file lacks is left out of the text too, but that is hardly ever more than was known before. */
async function prepareBesideMasking({ maskedFile, ...given }: MarkdownExportRequest): Promise<Prepared> {
  // The text is prepared while the masking of the file may still be running, and only then is that
  // awaited. When the file has lost nothing new, this early work is kept and no second preparation
  // is needed.
  const early = await prepare(given);
  const masked = await maskedFile;
  // Without a masked file, the early preparation stands, and nothing else from the masking's
  // answer is taken over.
  if (!masked?.sanitizedSourceBuffer) return early;
  // Here the early result no longer fits the file, so everything is built again from the given
  // request with the masking's fields laid over it.
  if (hasLostMore(given, masked.sanitizedSourceBuffer)) return prepare({ ...given, ...masked });
  // The early masking didn't know the cropped pictures yet, so their lines are taken out
  // afterwards. In the branch above, maskDocument gets the pictures with the request.
  const first = withoutCroppedLines(early.first, masked.croppedPictures);
  return { request: { ...early.request, ...masked }, first };
}

async function prepare(given: MarkdownExportRequest): Promise<Prepared> {
  const request = await prepareRequest(given);
  return { request, first: maskDocument(request) };
}

async function prepareRequest(given: MarkdownExportRequest): Promise<MarkdownExportRequest> {
  // The projection comes first because the document, labels, matches and text used below are all
  // read from its answer, not from the given request.
  const projected = await projectDocxSourcePages({
    ...given,
    preserveSourcePages: given.sourceKind !== 'image',
  });
  const { sourceKind, sourcePageLabels, matches, originalText } = projected;
  // Lines are split at columns before the reading places are set, so that these are found for the
  // pieces. Without a document the whole expression stays undefined, and the ruled cells aren't
  // looked for.
  const canonicalDocument =
    projected.canonicalDocument &&
    withReadingPlaces(splitUnitsAtColumns(projected.canonicalDocument, await ruledCellsOf(projected)));
  // Layout and matches are both derived from the split document. Were the layout read before the
  // split, its blocks would name unit ids that the pieces no longer have. Matches of a Word file
  // keep their coordinates.
  return {
    ...projected,
    canonicalDocument,
    structureLayout: readLayout(canonicalDocument, sourcePageLabels),
    matches:
      sourceKind === 'docx'
        ? matches
        : normalizeReviewedMatchCoordinates(matches, originalText, canonicalDocument),
  };
}

/**
 * Pictures are left without markers. For other kinds the report of the marking is added under
 * sourcePages, beside what the route reported.
 */
function withPageMarkers(result: RouteResult, request: MarkdownExportRequest): RouteResult {
  if (request.sourceKind === 'image') return result;
  const { markdown, report } = addSourcePageMarkers(result.markdown ?? '', result.pageSpans ?? [], request);
  return { ...result, markdown, report: { ...result.report, sourcePages: report } };
}

/** Takes out what a copy must not carry, such as pictures, raw HTML and the targets of links. */
function finishResult(result: RouteResult): RouteResult {
  const { markdown = '', candidate } = result;
  // The candidate itself is handed over only while its Markdown is still exactly that of the
  // result. Once markers have changed the text, an earlier reading would describe other Markdown,
  // so the new text is read alone.
  const { parsed } = readMarkdown(candidate?.markdown === markdown ? candidate : { markdown });
  // The list of operations is empty because the replacing was done before the rendering; this pass
  // only writes out again what was parsed.
  const written = new MarkdownSourceWriter().write({ ...parsed, operations: [], reading: parsed });
  if (!written.success) return failedCheck(result, written);
  const { outputSha256, deterministicSha256, format, plainBlockCount = 0 } = written.report;
  // The hashes are replaced along with the Markdown, since the route's own belong to the text
  // before this writing. A result without safety data stays without it. A copy written wholly as
  // plain text counts as simplified even when it also has a number of plain blocks.
  return {
    ...result,
    markdown: written.source,
    safety: result.safety && { ...result.safety, outputSha256, deterministicSha256 },
    report:
      format === 'plain-text'
        ? simplified(result.report)
        : plainBlockCount > 0
          ? partlySimplified(result.report)
          : result.report,
  };
}

function partlySimplified(report: RouteResult['report']): RouteResult['report'] {
  // Only a format reported as preserved is lowered. A missing format or one that already has a
  // lower status is left alone, so this never makes a report better.
  if (report.format?.status !== 'preserved') return report;
  const { issues = [] } = report.format;
  return markdownSuccessReport({
    ...report.format,
    status: 'simplified',
    issues: [...issues, 'local-layout'],
  });
}

function simplified(report: RouteResult['report']): RouteResult['report'] {
  // Later fields win over the spread ones, so status, title and message of the route are replaced,
  // while the other details of its format stay.
  return {
    ...report,
    status: 'degraded',
    title: 'Markdown 已简化格式导出',
    message: '已按完整审查文本生成简化 Markdown，脱敏结果已核对。',
    format: { ...report.format, status: 'plain-text' },
  };
}

/**
 * Builds a new result from named fields instead of spreading the old one, so the Markdown that
 * failed the check doesn't travel along with the error.
 */
function failedCheck(result: RouteResult, { report: { issues } }: MarkdownWriteResult): RouteResult {
  // Three issues with the codes a, b and a give the two codes a and b.
  const codes = [...new Set(issues.map(({ code }) => code))];
  // Only this one code becomes a terminal error with a message; the others are still found in
  // finalizationIssueCodes below.
  const terminalErrors = codes
    .filter((code) => code === 'nondeterministic-output')
    .map((code) => ({ code, message: '最终结果未通过核对' }));
  const report = markdownFailureReport([], { terminalErrors });
  // The empty lists are defaults that the route's diagnostics may overwrite. The codes come last,
  // so those of this check win.
  return {
    success: false,
    error: report.message,
    report,
    candidateFailures: result.candidateFailures,
    diagnostics: {
      unresolvedOperationIndexes: [],
      unresolved: [],
      candidates: [],
      ...result.diagnostics,
      finalizationIssueCodes: codes,
    },
    sanitization: result.sanitization,
  };
}
