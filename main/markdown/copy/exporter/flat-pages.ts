// The last resort: pages of plain text, which nothing in the document can turn into headings, links or tables.

import { throwIfAborted } from '#shared/abort-error.ts';
import type { MarkdownExportRequest, MarkdownGateError } from '../records/export-request.ts';
import type { MarkdownRenderCandidate } from '../records/render-candidate.ts';
import type { CanonicalSanitization } from '../records/sanitization.ts';
import {
  type AnchoredCandidate,
  type AnchorFirstRun,
  evaluate,
  maskConservatively,
  throwIfCancelled,
  tryAnchoredRenderers,
} from './anchor-first-run.ts';
import {
  incompleteSanitizationErrors,
  type MaskedDocument,
  maskDocument,
  renderRequestFor,
  residualOriginals,
} from './masked-document.ts';
import { buildReviewedPdfTextDocument } from './reviewed-pdf-text.ts';
import type { Evaluation } from './trials.ts';

/** What is masked, for which request, and how. */
interface FlatBasis {
  request: MarkdownExportRequest;
  masked: MaskedDocument;
  /** The masks are as cautious as they can be without naming texts. */
  isEscalated: boolean;
}

interface FlatOutcome {
  /** None when a renderer with more form got through after all, and when nothing did. */
  passed?: AnchoredCandidate;
  sanitization: CanonicalSanitization;
}

const ATTEMPTS = 3;
/** After all candidates of the stages before. */
const FIRST_ORDER = 10;
const LAYOUT_GIVEN_UP = 'visual-layout-reconstruction';
/** What simpler pages can mend. */
const LAYOUT_FAULTS = ['original-residual', 'content-coverage', 'page-coverage'];

/** The most cautious masks so far, if they found every reviewed text. */
export function chooseFlatBasis(
  { request, first }: AnchorFirstRun,
  conservative: MaskedDocument | undefined,
): FlatBasis {
  const isFirstGood = first.sanitization.complete || !request.allowExpandedRedaction;
  const masked = conservative ?? (isFirstGood ? first : maskDocument(request, { conservative: true }));
  const basis = { request, masked, isEscalated: !first.sanitization.complete };
  return masked.sanitization.complete ? basis : (simplerBasis(request) ?? basis);
}

/** The reviewed text as it stands, for a document whose parts don't lead to the reviewed places. */
function simplerBasis(request: MarkdownExportRequest): FlatBasis | undefined {
  let canonicalDocument: MarkdownExportRequest['canonicalDocument'];
  if (request.sourceKind === 'docx') {
    if (!request.originalText.trim()) return undefined;
  } else {
    canonicalDocument = buildReviewedPdfTextDocument(request);
    if (!canonicalDocument) return undefined;
  }
  const simpler = { ...request, canonicalDocument };
  const masked = maskDocument(simpler);
  return masked.sanitization.complete ? { request: simpler, masked, isEscalated: false } : undefined;
}

export async function exportFlatPages(run: AnchorFirstRun, basis: FlatBasis): Promise<FlatOutcome> {
  const { request, forced, trials } = run;
  // The text of a Word file has lost the paragraphs that the other renderers go by.
  const hasForm = request.sourceKind !== 'docx' || basis.request === request;
  let { masked, isEscalated } = basis;
  let hasForced = false;
  for (let attempt = 0; attempt < ATTEMPTS; attempt += 1) {
    await throwIfCancelled(run);
    if (hasForm) await tryAnchoredRenderers(run, masked, FIRST_ORDER + attempt);
    if (trials.passed.length > 0) break;
    const { passed, errors } = await tryFlatRenderer(run, masked);
    if (passed) return { passed, sanitization: masked.sanitization };
    if (!request.allowExpandedRedaction) break;
    if (isEscalated) {
      const cameBack = residualOriginals(masked.sanitization, errors);
      if (hasForced || cameBack.length === 0) break;
      hasForced = true;
      for (const original of cameBack) forced.block.add(original);
    }
    isEscalated = true;
    masked = maskConservatively(basis.request, forced);
  }
  return { sanitization: masked.sanitization };
}

async function tryFlatRenderer(
  run: AnchorFirstRun,
  masked: MaskedDocument,
): Promise<{ passed?: AnchoredCandidate; errors: MarkdownGateError[] }> {
  const { trials } = run;
  const { sanitization } = masked;
  try {
    const evaluation = await renderFlat(run, masked);
    const { passed, errors: found } = evaluation.safety;
    if (sanitization.complete && passed)
      return { passed: { ...evaluation, order: 0, sanitization }, errors: [] };
    const errors = sanitization.complete ? found : incompleteSanitizationErrors(sanitization);
    trials.fail('safe-flat', errors);
    return { errors };
  } catch (error) {
    throwIfAborted(run.request.signal);
    trials.failWith('safe-flat', error);
    return { errors: [] };
  }
}

/** With the lines as the eye reads them; where that fails or harms the text, the bare units. */
async function renderFlat(run: AnchorFirstRun, masked: MaskedDocument): Promise<Evaluation> {
  const { safeFlat } = run.renderers;
  const request = renderRequestFor(run.request, masked);
  const judge = (candidate: MarkdownRenderCandidate) =>
    evaluate(run, masked, candidate, 'safe-flat-over-redacted');
  const judgeUnits = async (errors: MarkdownGateError[]) => {
    run.trials.fail('safe-flat', errors, LAYOUT_GIVEN_UP);
    return judge(await safeFlat.renderReviewedUnits(request));
  };
  let candidate: MarkdownRenderCandidate;
  try {
    candidate = await safeFlat.render(request);
  } catch {
    return judgeUnits([]);
  }
  const evaluation = judge(candidate);
  const { errors } = evaluation.safety;
  const isMendable = masked.sanitization.complete && errors.some(({ code }) => LAYOUT_FAULTS.includes(code));
  return isMendable ? judgeUnits(errors) : evaluation;
}
