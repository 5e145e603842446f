// A mask may hold the very text that it hides, or make it anew with its neighbours. What then still stands there is
// masked for good.

import { groupBy } from '#shared/group-by.ts';
import { countPatternOccurrences, findPatternMatches } from '#shared/literal-finder.ts';
import type { CanonicalSidecarUnit } from '#shared/pdf/canonical-sidecar.ts';
import type { OperationAnchor, ReplacedSpans, SanitizationLedgerEntry } from '../records/sanitization.ts';
import { pseudonymBlanker } from '../review/pseudonyms.ts';
import { GUARD_MASK, type ReviewedOperation } from '../review/reviewed-operations.ts';
import { collapsedCharIndex, inputSpanOf, normalizeAnchoredSensitiveText } from '../text-forms.ts';
import { replacementEntry } from './ledger.ts';
import { groupOverlappingOccurrences } from './occurrence-groups.ts';
import { type OperationOccurrence, orderUnits } from './resolution-context.ts';
import { countDisjointSourceSpans } from './source-spans.ts';
import { applyUnitEdits, type EditedDocument, replacementEdits } from './unit-edits.ts';
import { projectCanonicalUnits, projectionRangeToAnchors } from './unit-search.ts';

/**
 * Measured on the normalised text. A single character would turn up in too many unrelated words.
 */
const MIN_LENGTH = 2;
const MAX_PASSES = 3;

export interface ScrubRules {
  /** The units' texts before anything was masked. */
  sourceText: string;
  operations: readonly ReviewedOperation[];
  /** Normalised texts of which no place may stay. */
  forcedTexts: ReadonlySet<string>;
  orderOf(unitId: string): number;
}

export interface ScrubbedDocument extends EditedDocument {
  entries: SanitizationLedgerEntry[];
}

export function scrubResidualOriginals(masked: EditedDocument, rules: ScrubRules): ScrubbedDocument {
  // Built once from the unmasked source, so that each pass compares with the same counts.
  const residuesIn = residueFinder(rules);
  const entries: SanitizationLedgerEntry[] = [];
  let edited = masked;
  for (let pass = 0; pass < MAX_PASSES; pass++) {
    const units = orderUnits(edited.document.units);
    // Residues that overlap get one guard mask between them. No groups means that nothing is left
    // to mask, and the passes end early.
    const groups = groupOverlappingOccurrences(residuesIn(units, edited.replaced), rules.orderOf);
    if (groups.length === 0) break;
    const texts = new Map(units.map(({ unitId, text }) => [unitId, text]));
    const found = groups.map((group): SanitizationLedgerEntry => {
      const covered = group.anchors.map(({ unitId, unitStart, unitEnd }) =>
        texts.get(unitId)?.slice(unitStart, unitEnd),
      );
      // These fields come after the spread and add to the entry's ids, status and anchors. The
      // anchors and the changed text refer to the units as they stood at the start of this pass,
      // which may already hold masks, and not to the source.
      return {
        ...replacementEntry(group, GUARD_MASK),
        reason: 'safe-flat-replacement-residual-scrubbed',
        overRedacted: true,
        replacementChanged: true,
        changedText: covered.join(''),
      };
    });
    entries.push(...found);
    // The spans replaced so far are handed on, because the next pass looks for residues that touch
    // them.
    edited = applyUnitEdits(edited.document, replacementEdits(found), edited.replaced);
  }
  return { ...edited, entries };
}

type ResidueFinder = (
  units: readonly CanonicalSidecarUnit[],
  replaced: ReplacedSpans,
) => OperationOccurrence[];

function residueFinder({ sourceText, operations, forcedTexts }: ScrubRules): ResidueFinder {
  // Drawn regions are left out, as they mask a place and not a certain text. Operations whose
  // originals are equal once normalised share one key, and so one allowance.
  const byText = groupBy(
    operations.filter(({ manualGeometricAnchor }) => !manualGeometricAnchor),
    ({ original }) => normalizeAnchoredSensitiveText(original),
  );
  const texts = [...byText.keys()].filter(({ length }) => length >= MIN_LENGTH);
  const before = countPatternOccurrences(normalizeAnchoredSensitiveText(sourceText), texts);
  const withoutPseudonyms = pseudonymBlanker(operations, normalizeAnchoredSensitiveText);
  /** What the user has seen and left. */
  const allowedOf = (text: string) =>
    Math.max(0, (before.get(text) ?? 0) - countDisjointSourceSpans(byText.get(text) ?? []));

  return (units, replaced) => {
    const projection = projectCanonicalUnits(units, collapsedCharIndex);
    const touchesReplaced = ({ unitId, unitStart, unitEnd }: OperationAnchor) =>
      !!replaced.get(unitId)?.some(({ start, end }) => unitStart < end && start < unitEnd);
    // Pseudonyms are blanked first, so that a text inside one isn't taken for a residue. The
    // places found are then used as positions in the projection's view, so blanking must keep the
    // length of the text.
    return [...findPatternMatches(withoutPseudonyms(projection.view.text), texts)].flatMap(
      ([text, places]) => {
        // A text that stood 5 times in the source, with 3 separate spans under review, may stay
        // twice. With 2 places left nothing happens; with 3, all of them are looked at, since the
        // count can't tell which one is too many.
        if (places.length <= allowedOf(text)) return [];
        return places.flatMap((place) => {
          const range = inputSpanOf(projection.view, place);
          const anchors = projectionRangeToAnchors(projection, range, 'document-text');
          // Unless the text is forced, only a place that overlaps a replaced span is masked: it
          // was made or left by a mask. One that merely borders on a mask is kept.
          if (!forcedTexts.has(text) && !anchors.some(touchesReplaced)) return [];
          // Each operation with this text gets an occurrence at the same anchors. Grouping joins
          // them again, so that the one ledger entry names them all.
          return (byText.get(text) ?? []).map((operation) => ({ operation, anchors, overRedacted: true }));
        });
      },
    );
  };
}
