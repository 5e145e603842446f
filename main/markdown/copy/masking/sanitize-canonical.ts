// Masks every reviewed text in a document before any Markdown is made of it, so that no renderer ever sees one.

import type { CanonicalSidecarUnit } from '#shared/pdf/canonical-sidecar.ts';
import type { MarkdownExportRequest } from '../records/export-request.ts';
import type {
  CanonicalSanitization,
  SanitizationLedgerEntry,
  SanitizationOptions,
} from '../records/sanitization.ts';
import { buildReviewedOperations, type ReviewedOperation } from '../review/reviewed-operations.ts';
import { compactCompareText, normalizeAnchoredSensitiveText } from '../text-forms.ts';
import { restUnderBoxes } from './covered-rest.ts';
import { groupReplacementValue, type MaskRules } from './group-mask.ts';
import { buildLedger, replacementEntry, unplacedEntry, visualEntries } from './ledger.ts';
import { groupOverlappingOccurrences, type OccurrenceGroup } from './occurrence-groups.ts';
import { scrubResidualOriginals } from './residual-scrub.ts';
import {
  buildResolutionContext,
  type OperationOccurrence,
  orderUnits,
  type ResolutionContext,
} from './resolution-context.ts';
import { resolveReviewedOperation } from './resolve-operation.ts';
import { findTornTexts } from './torn-texts.ts';
import { splitAtCells } from './unit-cells.ts';
import { applyUnitEdits, replacementEdits } from './unit-edits.ts';
import { type DocumentSource, workingDocument } from './working-document.ts';

/**
 * The two switches may be left out and then count as off.
 */
export type SanitizationInput = DocumentSource &
  Pick<MarkdownExportRequest, 'matches'> &
  Partial<Pick<MarkdownExportRequest, 'allowExpandedRedaction' | 'fullStar'>>;

/** A text that has no certain place stays, and the result says so: it is then not complete. */
export function sanitizeCanonicalForMarkdown(
  input: SanitizationInput,
  { conservative = false, forceBlockOriginals = [], forceScrubOriginals = [] }: SanitizationOptions = {},
): CanonicalSanitization {
  const startedAt = performance.now();
  const { matches, allowExpandedRedaction = false, fullStar = false } = input;
  const document = workingDocument(input);
  // The index in this array is the order of reading, and orderOf gives it for a unit's id. Places
  // and groups are led back to their units by it, so the array must not be reordered later.
  const units = orderUnits(document.units);
  const order = new Map(units.map(({ unitId }, index) => [unitId, index]));
  const orderOf = (unitId: string) => order.get(unitId) ?? units.length;

  // An empty source text also falls back on the document's own, against which the offsets are then
  // read.
  const reviewedText = input.originalText || document.text;
  const reviewed = buildReviewedOperations(matches, reviewedText);
  // Masking all equal places takes both the option and the user's leave to mask more than was
  // reviewed.
  const isConservative = conservative && allowExpandedRedaction;
  const context = buildResolutionContext(units, reviewedText, reviewed, isConservative);
  const { occurrences, operations, unplaced } = placeOperations(reviewed, context);

  const torn = allowExpandedRedaction ? findTornTexts(units, operations) : [];
  const blockedForms = formsOf(forceBlockOriginals, compactCompareText);
  // The rest under the boxes is worked out from all places known so far, torn texts included.
  // Splitting at cells comes after that, so that these additions are split too.
  const known = [...occurrences, ...torn];
  const places = [...known, ...restUnderBoxes(known, context)].flatMap((place) =>
    splitAtCells(place, (id) => units[orderOf(id)]),
  );
  // Grouping has to come before masking: overlapping places become one replacement, and no edit
  // cuts into another.
  const masked = groupOverlappingOccurrences(places, orderOf).map((group) =>
    maskGroup(group, units, { orderOf, blockedForms, fullStar }),
  );
  const edited = applyUnitEdits(document, replacementEdits(masked));
  // The unmasked text in reading order. It can differ from the reviewed text that the offsets
  // refer to.
  const sourceText = units.map(({ text }) => text).join('\n');
  // The texts to block are scrubbed as well, but in another form than the one used for choosing
  // masks above.
  const forced = formsOf([...forceBlockOriginals, ...forceScrubOriginals], normalizeAnchoredSensitiveText);
  const scrubbed = allowExpandedRedaction
    ? scrubResidualOriginals(edited, { sourceText, operations, forcedTexts: forced, orderOf })
    : { ...edited, entries: [] };

  // The masked groups serve twice, as edits above and as ledger entries here.
  const entries = [...masked, ...scrubbed.entries, ...unplaced, ...visualEntries(matches)];
  const ledger = buildLedger(operations.length, entries, performance.now() - startedAt);
  // Texts that are not present and regions without text don't stand in the way of completeness.
  // The ledger must also account for as many operations as were placed or reported.
  const isResolved = entries.every(({ status }) => status !== 'unresolved');
  return {
    document: scrubbed.document,
    replaced: scrubbed.replaced,
    sourceText,
    sourceTexts: new Map(units.map(({ unitId, text }) => [unitId, text])),
    operations,
    ledger,
    complete: isResolved && ledger.accountedOperationCount === operations.length,
  };
}

/**
 * Blank forms are dropped, since an empty one is contained in every text.
 */
function formsOf(texts: readonly string[], toForm: (text: string) => string): Set<string> {
  return new Set(texts.map(toForm).filter((form) => form.trim() !== ''));
}

interface PlacedOperations {
  occurrences: OperationOccurrence[];
  /** Without the drawn regions that cover no text. */
  operations: ReviewedOperation[];
  unplaced: SanitizationLedgerEntry[];
}

/**
 * Resolves the operations one by one. One without a place still joins the operations, along with
 * an entry that says why, so the ledger's count can come out even.
 */
function placeOperations(
  reviewed: readonly ReviewedOperation[],
  context: ResolutionContext,
): PlacedOperations {
  const placed: PlacedOperations = { occurrences: [], operations: [], unplaced: [] };
  const leaveOut = (
    { operationId }: ReviewedOperation,
    ...why: [SanitizationLedgerEntry['status'], string]
  ) => placed.unplaced.push(unplacedEntry(operationId, ...why));
  for (const operation of reviewed) {
    const { occurrences = [], reason, notPresent, visualOnly } = resolveReviewedOperation(operation, context);
    // Skipped before it is counted: a region without text has nothing to account for.
    if (visualOnly) {
      leaveOut(operation, 'visual-only', 'manual-region-no-machine-text');
      continue;
    }
    placed.operations.push(operation);
    for (const occurrence of occurrences) placed.occurrences.push(occurrence);
    if (notPresent) leaveOut(operation, 'not-present', 'reviewed-text-not-emitted-by-canonical-source');
    else if (reason) leaveOut(operation, 'unresolved', reason);
  }
  return placed;
}

/**
 * Makes one replacement for a whole group. The covered pieces are read from the unmasked units, so
 * the anchors' offsets still hold.
 */
function maskGroup(
  group: OccurrenceGroup,
  units: readonly CanonicalSidecarUnit[],
  rules: MaskRules,
): SanitizationLedgerEntry {
  const covered = group.anchors.map(({ unitId, unitStart, unitEnd }) =>
    units[rules.orderOf(unitId)].text.slice(unitStart, unitEnd),
  );
  const { value, isGuarded, resolvedOccurrences } = groupReplacementValue(group, covered, rules);
  // Spreading counts whole characters: 𠮷三 has three UTF-16 units but gets two stars. The stars
  // stand in when there is no value, or when full stars are asked for. A guarded value is kept
  // even then.
  const stars = '*'.repeat([...covered.join('')].length);
  return {
    ...replacementEntry(group, rules.fullStar && !isGuarded ? stars : (value ?? stars)),
    overRedacted: isGuarded || group.occurrences.some(({ overRedacted }) => overRedacted),
    replacementChanged: isGuarded,
    resolvedOccurrences,
  };
}
