// What an accepted Markdown kept of its document's form.
import type { MarkdownFormatStatus } from '#bridge/contract/export.ts';
import type { MarkdownStructureScore } from '../checks/structure-score.ts';
import { isConverted, type MarkdownRenderCandidate } from '../records/render-candidate.ts';

/** They say nothing of the form. */
const OTHER_ISSUES = ['image-not-reviewed', 'legacy', 'safe-flat'];

/** A converted Word file has its own headings, lists and tables. What the score expects is a guess by its text. */
const OWN_FORM = { headingCoverage: 1, tableCoverage: 1, listCoverage: 1, penalties: [] };

/** @param isFormKnown Whether the document that was written could say what its tables and headings are. */
export function assessMarkdownFormat(
  candidate: MarkdownRenderCandidate,
  structure: MarkdownStructureScore,
  isFormKnown = true,
): MarkdownFormatStatus {
  const { renderer, warnings } = candidate;
  const form = isConverted(candidate) ? OWN_FORM : structure;
  const { headingCoverage, tableCoverage, listCoverage, penalties } = form;
  const warnsOf = (word: string) => warnings.some((warning) => warning.startsWith(`${word}:`));
  const isLocallySimplified = !isFormKnown || warnsOf('canonical-local-simplified');
  const found: Record<string, boolean> = {
    table: structure.expectedTableCount > 0 && tableCoverage < 1,
    'heading-list': headingCoverage < 1 || listCoverage < 1,
    'hard-wrap': penalties.some((penalty) => penalty.startsWith('hard-wrap-pairs:')),
    legacy: renderer === 'legacy',
    'safe-flat': renderer === 'safe-flat',
    'reading-order': warnsOf('canonical-reviewed-order'),
    'local-layout': isLocallySimplified,
    'image-not-reviewed': warnsOf('docx-images-not-reviewed'),
  };
  const issues = Object.keys(found).filter((issue) => found[issue]);

  const formIssueCount = issues.filter((issue) => !OTHER_ISSUES.includes(issue)).length;
  const isPlain = renderer === 'safe-flat' || (!isLocallySimplified && formIssueCount >= 2);
  const isSimplified = issues.some((issue) => issue !== 'image-not-reviewed');
  return {
    status: isPlain ? 'plain-text' : isSimplified ? 'simplified' : 'preserved',
    contentCoverage: structure.unitCoverage,
    headingCoverage,
    tableCoverage,
    listCoverage,
    issues,
  };
}
